/**
 * Pages look whether they may use something before they ask for it. Chromium 156 tells an embedded page "prompt" whatever the
 * user has decided, so what is allowed already is said by us.
 */
import type { PageChannels } from './channels.ts';
import type { Page } from './page.ts';

const CHANNEL = 'quib:permission-state';

/** For the page's own world, and for the world of our scripts. */
export const STATE_PAGE_SCRIPT = `(${tellGranted})();`;
export const STATE_HOST_SCRIPT = `(${relay})(${JSON.stringify(CHANNEL)});`;

export function servePermissionStates(channels: PageChannels): void {
  channels.handle(CHANNEL, 'guest', ({ contents, frame }, name) => (contents as Page).session.permissions.isGranted(String(name), frame.origin));
}

// biome-ignore-start lint/suspicious/noExplicitAny: page globals are unknown here
function tellGranted(): void {
  const page = globalThis as any;
  const { document, CustomEvent, Permissions } = page;
  if (!Permissions) return;
  const engine = Permissions.prototype.query;
  let last = 0;
  const isGranted = (name: string) => new Promise<boolean>((resolve) => {
    const answer = `quib-permission-${++last}`;
    document.addEventListener(answer, ({ detail }: any) => resolve(detail === 'granted'), { once: true });
    page.setTimeout(resolve, 1000, false); // a page that leaves is not answered
    document.dispatchEvent(new CustomEvent('quib-permission', { detail: JSON.stringify([answer, name]) }));
  });
  Permissions.prototype.query = async function query(descriptor: any) {
    const status = await engine.call(this, descriptor);
    if (status.state === 'prompt' && (await isGranted(descriptor.name))) Object.defineProperty(status, 'state', { value: 'granted' });
    return status;
  };
}

function relay(channel: string): void {
  const { document, CustomEvent, quibHost } = globalThis as any;
  document.addEventListener('quib-permission', async ({ detail }: any) => {
    const [answer, name] = JSON.parse(detail);
    const isGranted = await quibHost.invoke(channel, name).catch(() => false);
    document.dispatchEvent(new CustomEvent(answer, { detail: isGranted ? 'granted' : '' }));
  });
}
// biome-ignore-end lint/suspicious/noExplicitAny: see above
