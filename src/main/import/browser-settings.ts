/** The search engine that another browser uses. Only engines that this browser offers count; no address from outside is taken over. */
import { dirname, join } from 'node:path';
import type { ImportableSearchEngine } from '../../shared/importable-search-engine.ts';
import type { SettingsImportResult } from '../../shared/import-records.ts';
import { hasColumns, readSnapshot } from './snapshot.ts';

export const CHROMIUM_PREFERENCES_MAX_BYTES = 4 * 1024 * 1024;
const ENGINES_MAX_BYTES = 64 * 1024 * 1024;
const FIELD_LENGTH = 1000;

/** How to recognize each engine from a field of the settings. The first match wins. */
const TESTS: Record<string, (field: string, host: string) => boolean> = {
  'quib-search': (field, host) => field.includes(host) || /\bquib search\b/.test(field),
  duckduckgo: (field) => /duckduckgo|\bddg\b/.test(field),
  brave: (field, host) => field.includes(host) || /\bbrave search\b/.test(field),
  bing: (field) => /\bbing\b/.test(field),
  google: (field) => /google(:baseurl|\W|$)/.test(field),
};

/** `path` is the file that the text is from, if it is known to be a profile's Preferences. */
export async function parseChromiumSettingsImport(
  text: string,
  engines: ImportableSearchEngine[],
  path?: string,
): Promise<SettingsImportResult> {
  if (Buffer.byteLength(text) > CHROMIUM_PREFERENCES_MAX_BYTES) return { ok: false, reason: 'too-large' };
  let preferences: unknown;
  try {
    preferences = JSON.parse(text);
  } catch {
    return { ok: false, reason: 'invalid' };
  }
  if (typeof preferences !== 'object' || preferences === null || Array.isArray(preferences))
    return { ok: false, reason: 'invalid' };
  const { default_search_provider_data: data, default_search_provider: provider } = preferences as Record<string, any>;
  const chosen = [
    ...members(data?.template_url_data, 'url', 'keyword', 'short_name'),
    ...members(data, 'search_url', 'keyword', 'name'),
    ...members(provider, 'search_url', 'url', 'keyword', 'name'),
  ];
  const searchEngine = providerFromFields(chosen.length || !path ? chosen : await firstEngine(path), engines);
  return searchEngine
    ? { ok: true, format: 'chromium-preferences', settings: { searchEngine } }
    : { ok: false, reason: 'unsupported' };
}

/**
 * The search engine of a profile whose user never chose one. It is not in the Preferences: it is the first of the engines that the profile
 * started with.
 */
const firstEngine = (preferences: string): Promise<string[]> =>
  readSnapshot(join(dirname(preferences), 'Web Data'), { name: 'engines', most: ENGINES_MAX_BYTES }, (database) =>
    hasColumns(database, 'keywords', 'id', 'url', 'keyword', 'prepopulate_id')
      ? members(
          database.prepare('SELECT url, keyword FROM keywords WHERE prepopulate_id > 0 ORDER BY id LIMIT 1').get(),
          'url',
          'keyword',
        )
      : [],
  ).catch(() => []); // only the Preferences were copied

function providerFromFields(named: string[], engines: ImportableSearchEngine[]): ImportableSearchEngine | undefined {
  for (const [id, test] of Object.entries(TESTS)) {
    const engine = engines.find((one) => one.id === id);
    if (engine && named.some((field) => test(field.toLowerCase(), new URL(engine.queryUrl).host))) return engine;
  }
  return undefined;
}

const members = (container: any, ...names: string[]): string[] =>
  names
    .map((name) => container?.[name])
    .filter((value) => typeof value === 'string')
    .map((value) => value.slice(0, FIELD_LENGTH));
