/** What an extension has stored, for one account: one area in a file, one that ends with the program. */
import { join } from 'node:path';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { STORAGE_FILE } from './registry.ts';

type Items = Map<string, unknown>;
export type StorageChanges = Record<string, { oldValue?: unknown; newValue?: unknown }>;

export class StorageArea {
  readonly #read: () => Items;
  readonly #write: (items: Items) => void;

  constructor(read: () => Items, write: (items: Items) => void) {
    this.#read = read;
    this.#write = write;
  }

  get(keys: unknown): Record<string, unknown> {
    const items = this.#read();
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
    return this.remove([...this.#read().keys()]);
  }

  #change(change: (items: Items, changes: Map<string, StorageChanges[string]>) => void): StorageChanges {
    const items = this.#read();
    const changes = new Map<string, StorageChanges[string]>();
    change(items, changes);
    if (changes.size > 0) this.#write(items);
    return Object.fromEntries(changes);
  }
}

export function localArea(root: string, bundleId: string): StorageArea {
  const file = join(root, bundleId, STORAGE_FILE);
  const read = () =>
    readJson(file, (value) =>
      typeof value === 'object' && value !== null && !Array.isArray(value) ? new Map(Object.entries(value)) : null,
    );
  return new StorageArea(
    () => read() ?? new Map(),
    (items) => writeJsonAtomic(file, Object.fromEntries(items)),
  );
}

export function sessionArea(): StorageArea {
  let items: Items = new Map();
  return new StorageArea(
    () => new Map(items),
    (next) => {
      items = next;
    },
  );
}
