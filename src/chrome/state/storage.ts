/**
 * What the chrome page keeps between starts. All windows of the app share one localStorage, so each identity has its own keys there. A
 * private session has memory that its windows share and that ends with the last of them.
 */
import type { WindowIdentity } from '../../shared/records.ts';
import { bootRecord } from './boot-record.ts';

export interface PageStorage {
  /** A name unique to the identity, for anything else that its windows share. */
  readonly name: string;
  /** Whether the stored data outlives the windows. */
  readonly isLasting: boolean;
  /** Settles when all stored data has been read. Rejects if that will never happen: then the stored data must not be overwritten. */
  readonly loaded?: Promise<void>;
  /** Resolves when everything set so far has been written. */
  written?(): Promise<unknown>;
  keys(): string[];
  getItem(key: string): string | null;
  /** Throws if there is no room. */
  setItem(key: string, value: string): void;
  removeItem(key: string): void;
  /** Listens for changes made by other windows of the same identity. */
  onChange(listener: (key: string) => void): () => void;
}

let own: PageStorage | undefined;

export function pageStorage(): PageStorage {
  return (own ??= storageFor(bootRecord().identity));
}

export function storageFor({ privateSessionId, profileId }: WindowIdentity): PageStorage {
  if (privateSessionId) return memoryStorage(`quib-private-${privateSessionId}`);
  return diskStorage(profileId && profileId !== FIRST ? profilePrefix(profileId) : '');
}

/** Deletes everything that the page has stored for an account, when the account itself is deleted. */
export function forgetProfileStorage(profileId: string): void {
  const isItsOwn = (key: string) =>
    profileId === FIRST ? !key.startsWith(PROFILES) : key.startsWith(profilePrefix(profileId));
  for (const key of Object.keys(localStorage)) if (isItsOwn(key)) localStorage.removeItem(key);
}

export function readJson<T>(storage: PageStorage, key: string, valid: (value: unknown) => value is T): T | null {
  try {
    const value: unknown = JSON.parse(storage.getItem(key) ?? 'null');
    return valid(value) ? value : null;
  } catch {
    return null;
  }
}

/** What can't be stored remains available until the page closes. */
export function writeJson(storage: PageStorage, key: string, value: unknown): void {
  try {
    storage.setItem(key, JSON.stringify(value));
  } catch {}
}

const FIRST = 'default';
const PROFILES = 'profile:';
const profilePrefix = (profileId: string) => `${PROFILES}${profileId}:`;

function diskStorage(prefix: string): PageStorage {
  return {
    name: `quib-${prefix}`,
    isLasting: true,
    keys: () =>
      Object.keys(localStorage)
        .filter((key) => key.startsWith(prefix))
        .map((key) => key.slice(prefix.length)),
    getItem: (key) => localStorage.getItem(prefix + key),
    setItem: (key, value) => localStorage.setItem(prefix + key, value),
    removeItem: (key) => localStorage.removeItem(prefix + key),
    onChange(listener) {
      const hear = ({ key }: StorageEvent) => {
        if (key?.startsWith(prefix)) listener(key.slice(prefix.length));
      };
      addEventListener('storage', hear);
      return () => removeEventListener('storage', hear);
    },
  };
}

type Message = { hello: true } | { key: string; value: string | null } | { all: [string, string][] };

function memoryStorage(name: string): PageStorage {
  const values = new Map<string, string>();
  const listeners = new Set<(key: string) => void>();
  const siblings = new BroadcastChannel(name);
  const keep = (key: string, value: string | null) => {
    if (value === null) values.delete(key);
    else values.set(key, value);
  };
  siblings.onmessage = ({ data }: MessageEvent<Message>) => {
    if ('hello' in data) {
      if (values.size > 0) siblings.postMessage({ all: [...values] } satisfies Message);
      return;
    }
    // What this window has written since is newer than a sibling's response to its greeting.
    const changes = 'all' in data ? data.all.filter(([key]) => !values.has(key)) : [[data.key, data.value] as const];
    for (const [key, value] of changes) {
      keep(key, value);
      for (const listener of listeners) listener(key);
    }
  };
  siblings.postMessage({ hello: true } satisfies Message);
  const change = (key: string, value: string | null) => {
    keep(key, value);
    siblings.postMessage({ key, value } satisfies Message);
  };
  return {
    name: `${name}-`,
    isLasting: false,
    keys: () => [...values.keys()],
    getItem: (key) => values.get(key) ?? null,
    setItem: change,
    removeItem: (key) => change(key, null),
    onChange(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
