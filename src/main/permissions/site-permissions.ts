/** What the user decided about a site's permissions: one small file for each identity. */
import type { SitePermState, SitePerms } from '../../shared/records.ts';
import type { Settings } from '../../shared/settings.ts';
import { isTrustedOrigin } from '../../shared/settings.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { accountSitePermissionsPath } from '../identities/index.ts';
import { perShell } from '../shell/index.ts';

export const TRACKED_PERMS = [
  'media',
  'geolocation',
  'notifications',
  'midi',
  'pointerLock',
  'display-capture',
  'clipboard-read',
  'local-network',
  'popups',
  'automatic-downloads',
] as const;
export type TrackedPermission = (typeof TRACKED_PERMS)[number];

type Stored = Map<string, Map<TrackedPermission, 'allow' | 'block'>>;

export const sitePermissions = perShell(({ userData, settings }) => new SitePermissions(userData, settings));

/** Keyed by account id (an identity's `accountId`): private windows use their account's decisions and add none. */
export class SitePermissions {
  readonly #userData: string;
  readonly #settings: Settings;
  readonly #accounts = new Map<string, Stored>();
  readonly #listeners: ((accountId: string) => void)[] = [];

  constructor(userData: string, settings: Settings) {
    this.#userData = userData;
    this.#settings = settings;
  }

  /** Called with the id of each account whose decisions change. */
  onChanged(listener: (accountId: string) => void): void {
    this.#listeners.push(listener);
  }

  get(origin: string, perm: TrackedPermission, accountId: string): SitePermState {
    const stored = this.#load(accountId).get(origin)?.get(perm);
    return stored ?? (perm === 'notifications' && isTrustedOrigin(origin, this.#settings) ? 'allow' : 'ask');
  }

  set(origin: string, perm: TrackedPermission, state: SitePermState, accountId: string): void {
    if (!origin) return;
    const sites = this.#load(accountId);
    const site = sites.get(origin) ?? new Map();
    if (state === 'ask') site.delete(perm);
    else site.set(perm, state);
    if (site.size > 0) sites.set(origin, site);
    else sites.delete(origin);
    this.#save(accountId);
  }

  /** Forgets the decisions about one site, or all. */
  reset(origin: string, accountId: string): void {
    if (origin) this.#load(accountId).delete(origin);
    else this.#load(accountId).clear();
    this.#save(accountId);
  }

  effective(origin: string, accountId: string): SitePerms {
    return { origin, perms: TRACKED_PERMS.map((perm) => ({ perm, state: this.get(origin, perm, accountId) })) };
  }

  list(accountId: string): SitePerms[] {
    return [...this.#load(accountId)]
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .map(([origin, perms]) => ({ origin, perms: [...perms].map(([perm, state]) => ({ perm, state })) }));
  }

  release(accountId: string): void {
    this.#accounts.delete(accountId);
  }

  #load(accountId: string): Stored {
    let stored = this.#accounts.get(accountId);
    if (!stored) {
      stored = readJson(accountSitePermissionsPath(this.#userData, accountId), readStored) ?? new Map();
      this.#accounts.set(accountId, stored);
    }
    return stored;
  }

  #save(accountId: string): void {
    const entries = [...this.#load(accountId)].map(([origin, perms]) => [origin, Object.fromEntries(perms)]);
    writeJsonAtomic(accountSitePermissionsPath(this.#userData, accountId), Object.fromEntries(entries));
    for (const tell of this.#listeners) tell(accountId);
  }
}

/** The kind under which decisions about this permission are stored, or null if they never are. */
export function normalizePerm(name: unknown): TrackedPermission | null {
  const kind = name === 'midiSysex' ? 'midi' : name;
  return TRACKED_PERMS.find((perm) => perm === kind) ?? null;
}

function readStored(value: unknown): Stored | null {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return null;
  const sites = Object.entries(value).map(([origin, perms]) => {
    const valid = Object.entries((perms ?? {}) as object).filter(
      ([perm, state]) => normalizePerm(perm) === perm && (state === 'allow' || state === 'block'),
    );
    return [origin, new Map(valid)] as const;
  });
  return new Map(sites.filter(([, perms]) => perms.size > 0)) as Stored;
}
