/** What an extension has stored, for one account: one area in a file, one that ends with the program. */
import { join } from 'node:path';
import { createFileWriter, readJson } from '../base/files.ts';
import { STORAGE_FILE } from './registry.ts';

type Items = Map<string, unknown>;
export type StorageChanges = Record<string, { oldValue?: unknown; newValue?: unknown }>;

/** Data is cached in this process: some extensions store many megabytes and read a little of it on every page. */
export class StorageArea {
  readonly #read: () => Items;
  readonly #changed: () => void;
  #known: Items | undefined;

  constructor(read: () => Items = () => new Map(), changed = () => {}) {
    this.#read = read;
    this.#changed = changed;
  }

  get items(): Items {
    return (this.#known ??= this.#read());
  }

  get(keys: unknown): Record<string, unknown> {
    const { items } = this;
    if (!Array.isArray(keys)) return Object.fromEntries(items);
    return Object.fromEntries(keys.filter((key) => items.has(key)).map((key) => [key, items.get(key)]));
  }

  set(given: unknown): StorageChanges {
    return this.#change((items, changes) => {
      for (const [key, newValue] of Object.entries(given ?? {})) {
        const isKnown = items.has(key);
        const oldValue = items.get(key);
        if (isKnown && JSON.stringify(oldValue) === JSON.stringify(newValue)) continue;
        changes.set(key, isKnown ? { oldValue, newValue } : { newValue });
        items.set(key, newValue);
      }
    });
  }

  remove(keys: unknown): StorageChanges {
    return this.#change((items, changes) => {
      for (const key of Array.isArray(keys) ? keys : []) {
        if (items.has(key)) changes.set(key, { oldValue: items.get(key) });
        items.delete(key);
      }
    });
  }

  clear(): StorageChanges {
    return this.remove([...this.items.keys()]);
  }

  #change(change: (items: Items, changes: Map<string, StorageChanges[string]>) => void): StorageChanges {
    const changes = new Map<string, StorageChanges[string]>();
    change(this.items, changes);
    if (changes.size > 0) this.#changed();
    return Object.fromEntries(changes);
  }
}

/** A storage area backed by a file. `end` writes pending data. */
export function localArea(root: string, bundleId: string): { area: StorageArea; end(): void } {
  const file = join(root, bundleId, STORAGE_FILE);
  const read = () =>
    readJson(file, (value) =>
      typeof value === 'object' && value !== null && !Array.isArray(value) ? new Map(Object.entries(value)) : null,
    );
  const writer = createFileWriter(file, () => Object.fromEntries(area.items));
  const area = new StorageArea(
    () => read() ?? new Map(),
    () => writer.schedule(),
  );
  return { area, end: () => writer.close() };
}
