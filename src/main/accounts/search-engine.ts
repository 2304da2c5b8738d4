/** The chosen search engine: kept in one file for all identities and in step with the signed-in account. */
import { join } from 'node:path';
import type { AccountMenu } from '../../shared/records.ts';
import type { Settings } from '../../shared/settings.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';

export type SearchEngineState = {
  queryUrl: string;
  /** Whether the user chose the engine; false for the default. */
  explicit: boolean;
  /** The account has stored this choice at least once. */
  accountSynced: boolean;
};

export type SearchEngineReconciliation =
  { action: 'none' } | { action: 'push'; engineId: string } | { action: 'adopt'; queryUrl: string };

export class SearchEnginePreference {
  readonly #settings: Settings;
  readonly #file: string;
  readonly #listeners = new Set<(queryUrl: string) => void>();
  #state: SearchEngineState | null = null;

  constructor(userData: string, settings: Settings) {
    this.#settings = settings;
    this.#file = join(userData, 'search-engine.json');
  }

  get prefix(): string {
    return this.#read().queryUrl;
  }

  get state(): SearchEngineState {
    return { ...this.#read() };
  }

  onChange(listener: (queryUrl: string) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  setPrefix(queryUrl: string, { fromAccount = false } = {}): void {
    if (!queryUrl) return;
    const before = this.#read();
    this.#write({ queryUrl, explicit: true, accountSynced: before.accountSynced || fromAccount });
    if (queryUrl === before.queryUrl) return;
    for (const listener of this.#listeners) {
      try {
        listener(queryUrl);
      } catch {
        /* a window that is going away */
      }
    }
  }

  markAccountSynced(): void {
    if (!this.#read().accountSynced) this.#write({ ...this.#read(), accountSynced: true });
  }

  engineIdFor(queryUrl: string): string | null {
    return this.#settings.searchEngines.find(({ prefix }) => prefix === queryUrl)?.id ?? null;
  }

  /** Adopts the account's engine, or reports that the local one must be pushed to the account. */
  syncFromAccount({ loggedIn, searchEngineId }: AccountMenu): SearchEngineReconciliation {
    if (!loggedIn || !searchEngineId) return { action: 'none' };
    const { searchEngines } = this.#settings;
    const todo = reconcileSearchEngine(this.#read(), searchEngineId, searchEngines);
    if (todo.action === 'adopt') this.setPrefix(todo.queryUrl, { fromAccount: true });
    if (todo.action === 'none' && searchEngines.find(({ id }) => id === searchEngineId)?.prefix === this.prefix)
      this.markAccountSynced();
    return todo;
  }

  #read(): SearchEngineState {
    this.#state ??= readJson(this.#file, (value) => {
      const { queryUrl, accountSynced } = value as Record<string, unknown>;
      const chosen = typeof queryUrl === 'string' && queryUrl ? queryUrl : this.#default();
      return { queryUrl: chosen, explicit: true, accountSynced: accountSynced === true };
    }) ?? { queryUrl: this.#default(), explicit: false, accountSynced: false };
    return this.#state;
  }

  #write(next: SearchEngineState): void {
    this.#state = next;
    const { queryUrl, accountSynced } = next;
    writeJsonAtomic(this.#file, { version: 2, queryUrl, accountSynced }, { indent: 2 });
  }

  #default(): string {
    return this.#settings.searchEngines[0]!.prefix;
  }
}

/** A first choice on this device wins over the account's default; after that, the account's choice wins. */
export function reconcileSearchEngine(
  local: SearchEngineState,
  accountEngineId: string,
  engines: Settings['searchEngines'],
): SearchEngineReconciliation {
  const queryUrl = engines.find(({ id }) => id === accountEngineId)?.prefix;
  if (!queryUrl || queryUrl === local.queryUrl) return { action: 'none' };
  const engineId = engines.find(({ prefix }) => prefix === local.queryUrl)?.id;
  if (!local.accountSynced && local.explicit && engineId && accountEngineId === engines[0]!.id)
    return { action: 'push', engineId };
  return { action: 'adopt', queryUrl };
}
