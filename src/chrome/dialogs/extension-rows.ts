/** What extensions are and may do, in words for people who are no developers. */
import type { ExtensionListState } from '../../shared/records.ts';

const EVERYWHERE = 'Read and change data on every site you visit';
const MOST_NAMED = 3;

const PERMISSIONS: Record<string, string> = {
  activeTab: 'Use the page at hand',
  alarms: 'Do things at set times',
  scripting: 'Change how pages look',
  storage: 'Keep its own data',
  tabs: 'See and open tabs',
};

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
    return {
      id,
      name,
      version,
      enabled,
      sourceLabel: SOURCES[origin] ?? (URL.parse(origin)?.hostname || origin),
      permissions: (manifest?.permissions ?? []).map((permission) => PERMISSIONS[permission] ?? permission),
      hostSummary: describeHosts([...(manifest?.host_permissions ?? []), ...(manifest?.content_matches ?? [])]),
      reachesTabs: manifest?.reachesTabs ?? false,
      removable: origin !== 'builtin-mobile' && origin !== 'profile-local',
    };
  });
}

const SOURCES: Record<string, string> = {
  dev: 'Loaded unpacked (development)',
  'builtin-mobile': 'Built into the mobile browser',
  'profile-local': 'Installed locally · enabled only in this profile',
};
