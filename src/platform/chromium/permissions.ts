/** Who answers when a session's pages ask for something that only the user can grant. Without an answer, everything is refused. */
import { PERMISSION_STATE } from '../../shared/page-questions.ts';
import { fromEngineAddress } from '../../shared/own-address.ts';
import type { SitePermState } from '../../shared/records.ts';
import type { PermissionName, PermissionRequest } from '../session.ts';
import type { PageChannels } from './channels.ts';
import type { Page } from './page.ts';

type Answer = (request: PermissionRequest) => Promise<boolean> | boolean;

/** The engine's names for the permissions it requests through its elements. The last ones are requested by our scripts. */
const NAMES: Record<string, PermissionName> = {
  media: 'media',
  geolocation: 'geolocation',
  fullscreen: 'fullscreen',
  clipboardReadWrite: 'clipboard-read',
  clipboardSanitizedWrite: 'clipboard-sanitized-write',
  midi: 'midi',
  pointerLock: 'pointerLock',
  localNetwork: 'local-network',
};

/** The engine has one name for both, and a separate name for each. */
const LOCAL_NETWORK = ['local-network-access', 'local-network', 'loopback-network'];

/** Our permissions by the names that pages use in `permissions.query`. */
const STATES: Record<string, PermissionName> = {
  geolocation: 'geolocation',
  camera: 'media',
  microphone: 'media',
  midi: 'midi',
  'clipboard-read': 'clipboard-read',
  'clipboard-write': 'clipboard-sanitized-write',
  'pointer-lock': 'pointerLock',
  'display-capture': 'display-capture',
  ...Object.fromEntries(LOCAL_NETWORK.map((name) => [name, 'local-network'])),
};

/** Permissions that the app itself needs before its embedded pages can get them. */
export const APP_PERMISSIONS = [
  'geolocation',
  'camera',
  'microphone',
  'clipboard-read',
  'clipboard-write',
  'window-management',
];

/** Allowed for every page without asking; the engine would otherwise refuse them to embedded pages. */
export const FREE_PERMISSIONS = ['screen-wake-lock', 'persistent-storage'];

export function servePermissionStates(channels: PageChannels): void {
  channels.handle(PERMISSION_STATE, { pages: 'all' }, ({ contents, frame }, name) =>
    (contents as Page).session.permissions.stateOf(String(name), frame.origin),
  );
}

export class SessionPermissions {
  answer: Answer | null = null;
  check: ((permission: PermissionName, origin: string) => SitePermState) | null = null;

  /** A site's permission; null for permissions that are not decided here. */
  stateOf(name: string, origin: string): SitePermState | null {
    const permission = STATES[name];
    return permission === undefined || !this.check ? null : this.check(permission, origin);
  }

  async asked(page: Page, { permission: name, url: address }: { permission: string; url: string }): Promise<boolean> {
    if (name === 'download') return true; // decided when it starts, with everything known by then
    if (name === 'filesystem') return true; // the site's own storage, which exposes nobody's files
    const permission = NAMES[name];
    if (!permission || !this.answer) return false;
    const file = fromEngineAddress(address);
    const url = file.startsWith('file:') ? file : address;
    const origin = URL.parse(url)?.origin ?? '';
    try {
      return await this.answer({
        contents: page,
        permission,
        requestingUrl: url,
        mainFrame: origin === URL.parse(page.url)?.origin,
        // The engine does not say which of the two the page wants, and grants both.
        mediaTypes: permission === 'media' ? ['audio', 'video'] : [],
        gone: page.goneWith(origin),
      });
    } catch (error) {
      console.warn('[permissions] denied because of an error:', error);
      return false;
    }
  }
}
