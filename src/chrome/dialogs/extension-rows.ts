/** What extensions are and what they can do, in words for people who are not developers. */
import type { ExtensionListState } from '../../shared/records.ts';

const EVERYWHERE = 'Read and change data on every site you visit';
const MOST_NAMED = 3;

const PERMISSIONS: Record<string, string> = {
  alarms: 'Run tasks at set times',
  storage: 'Store its own data',
  unlimitedStorage: 'Store its own data',
};
/**
 * Permissions that are not listed separately. What they allow depends on whether the extension has a background page, and is explained
 * there.
 */
const OF_BACKGROUND = ['activeTab', 'scripting', 'tabs'];

export function describeHosts(patterns: readonly string[]): string {
  if (patterns.length === 0) return 'No site access';
  const hosts = new Set(patterns.map((pattern) => /^(?:\*|https?):\/\/(?:\*\.)?([^/]+)\//.exec(pattern)?.[1] ?? '*'));
  if (hosts.has('*')) return EVERYWHERE;
  const names = [...hosts];
  const others = names.length - MOST_NAMED;
  const named = others > 0 ? names.slice(0, MOST_NAMED) : names.slice(0, -1);
  const last = others > 0 ? `${others} other site${others === 1 ? '' : 's'}` : names.at(-1)!;
  return `Read and change data on ${named.length > 0 ? `${named.join(', ')} and ` : ''}${last}`;
}

export function extensionRows({ installed, manifests }: ExtensionListState) {
  return installed.map(({ id, name, version, enabled, origin }) => {
    const manifest = manifests[id];
    const wishes = (manifest?.permissions ?? []).filter((wish) => !OF_BACKGROUND.includes(wish));
    return {
      id,
      name,
      version,
      enabled,
      sourceLabel: SOURCES[origin] ?? (URL.parse(origin)?.hostname || origin),
      permissions: [...new Set(wishes.flatMap((wish) => PERMISSIONS[wish] ?? []))],
      refused: wishes.filter((wish) => !(wish in PERMISSIONS)).map(inWords),
      hostSummary: describeHosts([...(manifest?.host_permissions ?? []), ...(manifest?.content_matches ?? [])]),
      reachesTabs: manifest?.reachesTabs ?? false,
      removable: origin !== 'builtin-mobile' && origin !== 'profile-local',
    };
  });
}

/** "contextMenus" becomes "context menus". */
const inWords = (name: string): string => name.replace(/(?<=[a-z])(?=[A-Z])/g, ' ').toLowerCase();

const SOURCES: Record<string, string> = {
  dev: 'Loaded unpacked (development)',
  'builtin-mobile': 'Built into the mobile browser',
  'profile-local': 'Installed locally · enabled only in this profile',
};
