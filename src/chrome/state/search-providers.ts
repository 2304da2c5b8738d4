/*
 * Derives the search engines from the settings and decides which one is in use. `searchProviders`
 * builds the list on its first call and keeps it; lookups by query URL or ID go through it. A
 * choice is sent to the host and put into the store, from where `useSearchQueryUrl` resolves it
 * again.
 */
import { host } from '#host';
import { importableSearchEngines } from '../../shared/importable-search-engine.ts';
import { settings } from './boot-record.ts';
import { useStore } from './store-context.ts';
import type { Dispatch } from './types.ts';

export type SearchProvider = { id: string; name: string; queryUrl: string; url(text: string): string };

let providers: SearchProvider[] | undefined;

export function searchProviders(): SearchProvider[] {
  return (providers ??= importableSearchEngines(settings()).map((engine) => ({
    ...engine,
    // The text goes at the end of the prefix, encoded: "a&b" becomes "a%26b" and can't start a new
    // parameter.
    url: (text) => engine.queryUrl + encodeURIComponent(text),
  })));
}

export const providerForQueryUrl = (queryUrl: string | null | undefined): SearchProvider | null =>
  searchProviders().find((provider) => provider.queryUrl === queryUrl) ?? null;
export const providerForId = (id: string | null | undefined): SearchProvider | null =>
  searchProviders().find((provider) => provider.id === id) ?? null;

/** Only a known engine's prefix is accepted, wherever it comes from. */
export function resolveSearchQueryUrl({
  pushed,
  accountEngineId,
}: {
  pushed: (string | undefined)[];
  accountEngineId?: string;
}): string {
  // The first known address in `pushed` wins, then the account's engine, then the first in the
  // list.
  const chosen =
    pushed.map(providerForQueryUrl).find((provider) => provider !== null) ?? providerForId(accountEngineId);
  return (chosen ?? searchProviders()[0])?.queryUrl ?? '';
}

export function chooseSearchEngine(dispatch: Dispatch, queryUrl: string): void {
  host.tell('set-search-engine', { queryUrl });
  dispatch({ ui: { searchQueryUrl: queryUrl } });
}

export function useSearchQueryUrl(): string {
  return useStore(({ ui }) =>
    resolveSearchQueryUrl({ pushed: [ui.searchQueryUrl], accountEngineId: ui.account?.searchEngineId }),
  );
}
