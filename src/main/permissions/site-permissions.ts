/** What the user decided about a site's permissions: one small file for each identity. */
import { join } from 'node:path';
import type { SitePerms, SitePermState } from '../../shared/records.ts';
import type { Settings } from '../../shared/settings.ts';
import { isTrustedOrigin } from '../../shared/settings.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { accountSitePermissionsPath, DEFAULT_LOCAL_ID } from '../identities/index.ts';
import { perShell, type ShellWindowContext } from '../shell/index.ts';

export const TRACKED_PERMS = [
  'media',
  'geolocation',
  'notifications',
  'midi',
  'pointerLock',
  'display-capture',
  'clipboard-read',
  'popups',
  'automatic-downloads',
] as const;
export type TrackedPermission = (typeof TRACKED_PERMS)[number];
/** Path of an identity's file; null for the default identity. */
export type SitePermissionScope = string | null;

type Stored = Map<string, Map<TrackedPermission, 'allow' | 'block'>>;

export const sitePermissions = perShell(({ userData, settings }) => new SitePermissions(userData, settings));

/** A private window goes by what the account decided that it was opened from, and adds nothing. */
export function scopeOf({ shell, privateState, profileState }: ShellWindowContext): SitePermissionScope {
  const account = privateState ? privateState.accountId : profileState?.id;
  return account && account !== DEFAULT_LOCAL_ID ? accountSitePermissionsPath(shell.userData, account) : null;
}

export class SitePermissions {
  readonly #defaultFile: string;
  readonly #settings: Settings;
  readonly #scopes = new Map<string, Stored>();

  constructor(userData: string, settings: Settings) {
    this.#defaultFile = join(userData, 'site-permissions.json');
    this.#settings = settings;
  }

  get(origin: string, perm: TrackedPermission, scope: SitePermissionScope): SitePermState {
    const stored = this.#load(scope).get(origin)?.get(perm);
    return stored ?? (perm === 'notifications' && isTrustedOrigin(origin, this.#settings) ? 'allow' : 'ask');
  }

  set(origin: string, perm: TrackedPermission, state: SitePermState, scope: SitePermissionScope): void {
    if (!origin) return;
    const sites = this.#load(scope);
    const site = sites.get(origin) ?? new Map();
    if (state === 'ask') site.delete(perm);
    else site.set(perm, state);
    if (site.size > 0) sites.set(origin, site);
    else sites.delete(origin);
    this.#save(scope);
  }

  /** Forgets one site's decisions, or all. */
  reset(origin: string, scope: SitePermissionScope): void {
    if (origin) this.#load(scope).delete(origin);
    else this.#load(scope).clear();
    this.#save(scope);
  }

  effective(origin: string, scope: SitePermissionScope): SitePerms {
    return { origin, perms: TRACKED_PERMS.map((perm) => ({ perm, state: this.get(origin, perm, scope) })) };
  }

  list(scope: SitePermissionScope): SitePerms[] {
    return [...this.#load(scope)]
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .map(([origin, perms]) => ({ origin, perms: [...perms].map(([perm, state]) => ({ perm, state })) }));
  }

  release(scope: SitePermissionScope): void {
    this.#scopes.delete(scope ?? this.#defaultFile);
  }

  #load(scope: SitePermissionScope): Stored {
    const file = scope ?? this.#defaultFile;
    let stored = this.#scopes.get(file);
    if (!stored) {
      stored = readJson(file, readStored) ?? new Map();
      this.#scopes.set(file, stored);
    }
    return stored;
  }

  #save(scope: SitePermissionScope): void {
    const entries = [...this.#load(scope)].map(([origin, perms]) => [origin, Object.fromEntries(perms)]);
    writeJsonAtomic(scope ?? this.#defaultFile, Object.fromEntries(entries));
  }
}

/** The kind under which a decision about this permission is kept, or null for one that is never kept. */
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
