/**
 * Pages look whether they may use something before they ask for it. Chromium 156 tells an embedded page "prompt" whatever the
 * user has decided, so what is allowed already is said by us.
 */

import { PERMISSION_STATE } from '../../shared/page-questions.ts';
import type { QuibHost } from '../../shared/quib-host.ts';

const ANSWER_MS = 1000;

export function tellGranted(host: QuibHost): void {
  if (!globalThis.Permissions) return; // not in plain http pages
  const engine = Permissions.prototype.query;
  const isGranted = (name: string) =>
    Promise.race([
      host.invoke(PERMISSION_STATE, name).catch(() => false),
      new Promise((resolve) => setTimeout(resolve, ANSWER_MS, false)),
    ]);
  Permissions.prototype.query = async function query(descriptor) {
    const status = await engine.call(this, descriptor);
    if (['notifications', 'push'].includes(descriptor.name)) {
      const permission = globalThis.Notification?.permission ?? 'denied';
      return Object.defineProperty(status, 'state', { value: permission === 'default' ? 'prompt' : permission });
    }
    if (status.state === 'prompt' && (await isGranted(descriptor.name)))
      Object.defineProperty(status, 'state', { value: 'granted' });
    return status;
  };
}
