/** The one search engine of all windows, chosen here or in the account of the default identity. */
import { postJson } from '../base/http.ts';
import { ulog } from '../base/ulog.ts';
import { type CommandAnswer, perShell, type Shell, tell } from '../shell/index.ts';
import { readAuthToken } from './auth-cookies.ts';
import { SearchEnginePreference } from './search-engine.ts';

export const searchEngine = perShell(({ userData, settings, windows }) => {
  const preference = new SearchEnginePreference(userData, settings);
  preference.onChange((searchQueryUrl) => {
    for (const window of windows.all()) tell(window, 'vantle:state', { ui: { searchQueryUrl } });
  });
  return preference;
});

/** Accepts only the exact address prefixes that the settings offer. */
export function chooseSearchEngine(shell: Shell, wished: unknown): CommandAnswer<'set-search-engine'> {
  const queryUrl = shell.settings.searchEngines.find(({ prefix }) => prefix === wished)?.prefix;
  if (!queryUrl) {
    ulog(
      'chrome',
      'refused set-search-engine for an engine that is not offered',
      { event: 'vantle-search-engine-refused' },
      'warn',
    );
    return { ok: false, reason: 'unsupported-engine' };
  }
  searchEngine.of(shell).setPrefix(queryUrl);
  void writeSearchEngineToAccount(shell, queryUrl);
  return { ok: true };
}

/** True when the account now stores the engine. This is always the default identity's account. */
export async function writeSearchEngineToAccount(shell: Shell, queryUrl: string): Promise<boolean> {
  const { settings, platform } = shell;
  const engine = searchEngine.of(shell);
  try {
    const engineId = engine.engineIdFor(queryUrl);
    const token = engineId && (await readAuthToken(platform.sessions.default.cookies, settings));
    if (!token) return false;
    const { ok } = await postJson(
      `${settings.serviceOrigin}/api/userUpdate`,
      { input: { searchEngine: engineId } },
      { token, timeoutMs: 6000 },
    );
    if (ok) engine.markAccountSynced();
    return ok;
  } catch {
    return false;
  }
}
