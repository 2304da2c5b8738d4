/** Who answers when a session's pages ask for something that only the user can grant. Without an answer, everything is refused. */
import { PERMISSION_STATE } from '../../shared/page-questions.ts';
import type { SitePermState } from '../../shared/records.ts';
import type { PermissionName, PermissionRequest } from '../session.ts';
import type { PageChannels } from './channels.ts';
import type { Page } from './page.ts';

type Answer = (request: PermissionRequest) => Promise<boolean> | boolean;

/** The engine's names for what it asks its elements. The last ones are asked for by scripts of ours. */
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

/** The engine has one name for both, and each by its own. */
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

/** Permissions that the app itself must hold before a page in it can be given them. */
export const APP_PERMISSIONS = [
  'geolocation',
  'camera',
  'microphone',
  'clipboard-read',
  'clipboard-write',
  'window-management',
];

/** What every page may have without a question, and what the engine would else refuse to embedded ones. */
export const FREE_PERMISSIONS = ['screen-wake-lock', 'persistent-storage'];

export function servePermissionStates(channels: PageChannels): void {
  channels.handle(PERMISSION_STATE, { pages: 'all' }, ({ contents, frame }, name) =>
    (contents as Page).session.permissions.stateOf(String(name), frame.origin),
  );
}

export class SessionPermissions {
  answer: Answer | null = null;
  check: ((permission: PermissionName, origin: string) => SitePermState) | null = null;

  /** A site's permission; null for those that are not decided here. */
  stateOf(name: string, origin: string): SitePermState | null {
    const permission = STATES[name];
    return permission === undefined || !this.check ? null : this.check(permission, origin);
  }

  async asked(page: Page, { permission: name, url }: { permission: string; url: string }): Promise<boolean> {
    if (name === 'download') return true; // judged when it begins, with all that is known of it then
    if (name === 'filesystem') return true; // the site's own storage, which shows nobody's files
    const permission = NAMES[name];
    if (!permission || !this.answer) return false;
    const origin = URL.parse(url)?.origin ?? '';
    try {
      return await this.answer({
        contents: page,
        permission,
        requestingUrl: url,
        mainFrame: origin === URL.parse(page.url)?.origin,
        // The engine does not say which of the two the page wants, and gives both.
        mediaTypes: permission === 'media' ? ['audio', 'video'] : [],
      });
    } catch (error) {
      console.warn('[permissions] refused after a failure:', error);
      return false;
    }
  }
}
