/** The extensions that this installation knows, for all accounts: where each one is, and whether it is turned on. */
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, realpathSync, rmdirSync, rmSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import type { ExtensionFacts } from '../../shared/extensions.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { type ExtensionManifest, parseManifest } from './manifest.ts';

export type ExtensionRegistryEntry = {
  id: string;
  name: string;
  version: string;
  /** "dev" for a developer's own folder. */
  origin: string;
  enabled: boolean;
  installedAt: number;
  dir: string;
};
/** A valid extension, with the manifest as last read from its folder. */
export type Bundle = { entry: ExtensionRegistryEntry; manifest: ExtensionManifest };

/** In a folder named after the extension's id. */
export const STORAGE_FILE = 'storage-local.json';

export const isBundleId = (id: unknown): id is string => typeof id === 'string' && /^[a-p]{32}$/.test(id);

export class ExtensionRegistry {
  readonly root: string;
  readonly #file: string;
  #bundles = new Map<string, Bundle>();

  constructor(root: string) {
    this.root = root;
    this.#file = join(root, 'registry.json');
    const entries = readJson(this.#file, (value) => {
      const { entries } = value as { entries?: unknown };
      return Array.isArray(entries) ? entries : null;
    });
    for (const entry of entries?.filter(isEntry) ?? []) {
      const manifest = readManifest(entry.dir);
      if (manifest && !this.#bundles.has(entry.id)) this.#bundles.set(entry.id, { entry, manifest });
    }
    if (entries && entries.length !== this.#bundles.size) this.#write();
  }

  all(): Bundle[] {
    return [...this.#bundles.values()];
  }

  get(id: string): Bundle | null {
    return this.#bundles.get(id) ?? null;
  }

  /** Registers a developer's folder, or updates it after changes, and enables it. Throws if it contains no extension. */
  load(dir: string): Bundle {
    let manifest: ExtensionManifest;
    try {
      const parsed = parseManifest(JSON.parse(readFileSync(join(dir, 'manifest.json'), 'utf8')));
      if (!parsed.ok) throw new Error(`invalid manifest: ${parsed.error}`);
      ({ manifest } = parsed);
    } catch (error) {
      throw new Error(`cannot load unpacked bundle at ${dir}: ${error}`);
    }
    const { name, version } = manifest;
    const id = idFromBytes(`dev:${dir}`);
    const entry = { id, name, version, origin: 'dev', enabled: true, installedAt: Date.now(), dir };
    const bundle = { entry, manifest };
    this.#bundles.delete(id);
    this.#bundles.set(id, bundle);
    this.#write();
    return bundle;
  }

  setEnabled(id: string, enabled: boolean): void {
    const bundle = this.#bundles.get(id);
    if (!bundle || bundle.entry.enabled === enabled) return;
    bundle.entry.enabled = enabled;
    this.#write();
  }

  /** Keeps the extension's stored data and everything that is not ours to delete. */
  remove(id: string): void {
    const bundle = this.#bundles.get(id);
    if (!bundle) return;
    this.#bundles.delete(id);
    this.#write();
    const { dir, origin } = bundle.entry;
    if (origin === 'dev') return;
    try {
      this.#removeFiles(id, realpathSync(dir));
    } catch (error) {
      console.error('[ext] failed to remove bundle files:', error);
    }
  }

  /** Anything may have changed the list file, so it must not be able to name folders other than the extension's own. */
  #removeFiles(id: string, folder: string): void {
    const root = realpathSync(this.root);
    const [first = ''] = relative(root, folder).split(sep);
    const isInside = (inner: string, outer: string) => `${inner}${sep}`.startsWith(`${outer}${sep}`);
    const isShared = this.all().some(({ entry }) => {
      const other = realpathSync(entry.dir);
      return isInside(other, folder) || isInside(folder, other);
    });
    if (folder === root || !isInside(folder, root) || isShared || (isBundleId(first) && first !== id))
      throw new Error(`${folder} does not belong to this extension alone`);
    for (const name of readdirSync(folder))
      if (folder !== join(root, id) || name !== STORAGE_FILE) rmSync(join(folder, name), { recursive: true });
    if (readdirSync(folder).length === 0) rmdirSync(folder);
  }

  #write(): void {
    writeJsonAtomic(this.#file, { version: 1, entries: this.all().map(({ entry }) => entry) }, { indent: 2 });
  }
}

/** 32 letters from "a" to "p". */
export function idFromBytes(text: string): string {
  const digest = createHash('sha256').update(text).digest('hex').slice(0, 32);
  return digest.replace(/./g, (digit) => String.fromCharCode(97 + Number.parseInt(digit, 16)));
}

function readManifest(dir: string): ExtensionManifest | null {
  try {
    const parsed = parseManifest(JSON.parse(readFileSync(join(dir, 'manifest.json'), 'utf8')));
    return parsed.ok ? parsed.manifest : null;
  } catch {
    return null;
  }
}

function isEntry(value: unknown): value is ExtensionRegistryEntry {
  const { id, name, version, origin, enabled, dir } = (value ?? {}) as Record<string, unknown>;
  return (
    isBundleId(id) &&
    typeof enabled === 'boolean' &&
    [name, version, origin, dir].every((one) => typeof one === 'string')
  );
}

/** What an extension's own code may know about the extension. */
export const factsOf = ({ entry: { id }, manifest: { name, version, action } }: Bundle): ExtensionFacts => ({
  id,
  manifest: { name, version, hasPopup: Boolean(action?.default_popup) },
});
