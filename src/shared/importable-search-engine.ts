import type { Settings } from './settings.ts';

export type ImportableSearchEngine = { id: string; name: string; queryUrl: string };

/** The engines that an imported setting may select. */
export function importableSearchEngines({ searchEngines }: Settings): ImportableSearchEngine[] {
  const names: Record<string, string> = { 'quib-search': 'Quib Search', brave: 'Brave Search' };
  return searchEngines.map(({ id, name, prefix }) => ({ id, name: names[id] ?? name, queryUrl: prefix }));
}

/** Accepted only if all three fields match a known engine. */
export function importableSearchEngine(value: unknown, settings: Settings): ImportableSearchEngine | null {
  const given = (value ?? {}) as Partial<ImportableSearchEngine>;
  const same = ({ id, name, queryUrl }: ImportableSearchEngine) =>
    id === given.id && name === given.name && queryUrl === given.queryUrl;
  return importableSearchEngines(settings).find(same) ?? null;
}
