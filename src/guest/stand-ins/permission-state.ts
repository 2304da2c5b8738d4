/**
 * Pages check whether they can use something before they ask for it. Chromium 156 tells an embedded page "prompt", whatever the user has
 * decided, and "denied" for features that it refuses to all of them and that we provide. So the main process says what is true.
 */

import { PERMISSION_STATE } from '../../shared/page-questions.ts';
import type { PageHost } from '../../shared/quib-host.ts';
import type { SitePermState } from '../../shared/records.ts';
import { standIn, standInValue } from '../stand-in.ts';

const ANSWER_MS = 1000;
/** Permissions that the engine denies to embedded pages. Screen sharing prompts every time. */
const OFFERED = [
  'midi',
  'pointer-lock',
  'display-capture',
  'local-network-access',
  'local-network',
  'loopback-network',
];
const STATES: Record<SitePermState, PermissionState> = { allow: 'granted', block: 'denied', ask: 'prompt' };

export function tellPermissions(host: PageHost): void {
  if (!globalThis.Permissions) return; // not in plain http pages
  const known = new WeakMap<PermissionStatus, PermissionState>();
  standInValue(
    PermissionStatus.prototype,
    'state',
    (engine) =>
      function () {
        return known.get(this) ?? engine.call(this);
      },
  );
  const decided = (name: string) =>
    Promise.race([
      host.invoke(PERMISSION_STATE, name).catch(() => null) as Promise<SitePermState | null>,
      new Promise<null>((resolve) => setTimeout(resolve, ANSWER_MS, null)),
    ]);
  const stateOf = async (name: string, told: PermissionState): Promise<PermissionState> => {
    if (name === 'notifications' || name === 'push') {
      const permission = globalThis.Notification?.permission ?? 'denied';
      return permission === 'default' ? 'prompt' : permission;
    }
    if (name === 'storage-access') return (await document.hasStorageAccess()) ? 'granted' : told;
    if (name === 'keyboard-lock' && top === window) return 'granted'; // see keyboard-lock.ts
    const isOffered = OFFERED.includes(name) && top === window;
    if (told !== 'prompt' && !isOffered) return told;
    const state = await decided(name);
    return state === null || (name === 'display-capture' && state === 'allow') ? 'prompt' : STATES[state];
  };
  standIn(
    Permissions.prototype,
    'query',
    (engine) =>
      async function (...given) {
        const status = await engine.apply(this, given);
        known.set(status, await stateOf(given[0].name, status.state));
        return status;
      },
  );
}
