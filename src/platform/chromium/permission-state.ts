/**
 * Pages look whether they may use something before they ask for it. Chromium 156 tells an embedded page "prompt" whatever the
 * user has decided, so what is allowed already is said by us.
 */
import type { PageChannels } from './channels.ts';
import type { Page } from './page.ts';
import { type Ask, questionScript, relayScript } from './page-questions.ts';

const CHANNEL = 'quib:permission-state';

/** For the page's own world, and for the world of our scripts. */
export const STATE_PAGE_SCRIPT = `(${tellGranted})(${questionScript(CHANNEL)});`;
export const STATE_HOST_SCRIPT = relayScript(CHANNEL);

export function servePermissionStates(channels: PageChannels): void {
  channels.handle(CHANNEL, 'guest', ({ contents, frame }, name) =>
    (contents as Page).session.permissions.isGranted(String(name), frame.origin),
  );
}

// biome-ignore-start lint/suspicious/noExplicitAny: page globals are unknown here
function tellGranted(ask: Ask): void {
  const page = globalThis as any;
  const { Permissions } = page;
  if (!Permissions) return;
  const engine = Permissions.prototype.query;
  const isGranted = (name: string) =>
    Promise.race([ask(name), new Promise((resolve) => page.setTimeout(resolve, 1000, false))]);
  Permissions.prototype.query = async function query(descriptor: any) {
    const status = await engine.call(this, descriptor);
    if (descriptor.name === 'notifications') {
      const { permission } = page.Notification ?? { permission: 'denied' };
      return Object.defineProperty(status, 'state', { value: permission === 'default' ? 'prompt' : permission });
    }
    if (status.state === 'prompt' && (await isGranted(descriptor.name)))
      Object.defineProperty(status, 'state', { value: 'granted' });
    return status;
  };
}
// biome-ignore-end lint/suspicious/noExplicitAny: see above
