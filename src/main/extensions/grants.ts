/**
 * The extensions that another account than the first has allowed. Each answer holds for what the extension may reach: when that changes,
 * the user is asked again.
 */
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import type { ExtensionManifest } from './manifest.ts';
import { type ExtensionRegistry, isBundleId } from './registry.ts';

type ExtensionGrant = { id: string; enabled: boolean; permissionFingerprint: string };
/**
 * Applies on reading and on writing, so neither a long file nor a long list of answers grows past
 * 256 entries on disk.
 */
const MOST_GRANTS = 256;

export class ProfileExtensionState {
  readonly #file: string;
  readonly #registry: ExtensionRegistry;
  readonly #grants = new Map<string, ExtensionGrant>();

  constructor(root: string, registry: ExtensionRegistry) {
    this.#file = join(root, 'extensions.json');
    this.#registry = registry;
    const grants = readJson(this.#file, (value) => {
      const { version, grants } = value as Record<string, unknown>;
      return version === 1 && Array.isArray(grants) ? grants : null;
    });
    // The cut comes before the filter, so an invalid entry still takes one of the 256 places. If
    // an id occurs twice, its first entry wins.
    for (const grant of grants?.slice(0, MOST_GRANTS).filter(isGrant) ?? [])
      if (!this.#grants.has(grant.id)) this.#grants.set(grant.id, grant);
  }

  /**
   * Compares the stored fingerprint with one computed from the present manifest on each call. A
   * manifest that gains a host therefore turns the extension off for this account, without any
   * write, until `setEnabled` stores a new answer.
   */
  isEnabled(id: string): boolean {
    const bundle = this.#registry.get(id);
    const grant = this.#grants.get(id);
    return (
      bundle?.entry.enabled === true &&
      grant?.enabled === true &&
      grant.permissionFingerprint === permissionFingerprint(bundle.manifest)
    );
  }

  /** Returns false for an extension that is disabled for everyone. */
  setEnabled(id: string, enabled: boolean): boolean {
    const bundle = this.#registry.get(id);
    if (!bundle?.entry.enabled) return false;
    // Replaces the whole earlier answer, so this is also how a changed reach gets accepted.
    this.#grants.set(id, { id, enabled, permissionFingerprint: permissionFingerprint(bundle.manifest) });
    const grants = [...this.#grants.values()].slice(0, MOST_GRANTS);
    writeJsonAtomic(this.#file, { version: 1, grants }, { secret: true });
    return true;
  }
}

/**
 * Sorting makes the order in the manifest irrelevant: ["tabs", "storage"] and ["storage", "tabs"]
 * give one hash. Name, version and script files are left out, so an update of only those keeps the
 * answer.
 */
export function permissionFingerprint({ permissions, host_permissions, content_scripts }: ExtensionManifest): string {
  const reach = {
    permissions: permissions.toSorted(),
    hostPermissions: host_permissions.toSorted(),
    contentMatches: content_scripts.flatMap(({ matches }) => matches).toSorted(),
  };
  // The property names and their order in `reach` are hashed too. Changing either would invalidate
  // the answers already on disk.
  return createHash('sha256').update(JSON.stringify(reach)).digest('hex');
}

function isGrant(value: unknown): value is ExtensionGrant {
  const { id, enabled, permissionFingerprint: print } = (value ?? {}) as Record<string, unknown>;
  // A SHA-256 digest in hex has 64 digits.
  return isBundleId(id) && typeof enabled === 'boolean' && typeof print === 'string' && /^[0-9a-f]{64}$/.test(print);
}
