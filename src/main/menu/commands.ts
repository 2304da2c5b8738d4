/** What the main menu shows and changes: account, search engine, zoom, passkeys, default browser and media devices. */
import { setTimeout as delay } from 'node:timers/promises';
import type { CommandAnswer } from '../../shared/bridge/vantle-commands.ts';
import type { MenuInfo } from '../../shared/records.ts';
import { fetchAccountMenu, refreshAccount, writeSearchEngineToAccount } from '../accounts/account-menu.ts';
import { DEFAULT_LOCAL_ID } from '../identities/account-names.ts';
import { writeJsonAtomic } from '../base/files.ts';
import { ulog } from '../base/ulog.ts';
import { applyZoomToGuests, nextZoomStep, zoomPercent } from '../zoom/zoom-steps.ts';
import type { Shell, ShellWindowContext } from '../shell/context.ts';
import { loadMediaPrefs, mediaPrefsPath } from '../configuration/preferences.ts';
import { commandBlock } from '../shell/block.ts';
import { allowedSearchQueryUrl } from '../shell/gate.ts';

const DESKTOP_PATIENCE_MS = 150;

export const menuCommands = commandBlock({
  'menu-info': menuInfo,
  'refresh-account': ({ shell, localId }) => refreshAccount(shell, true, localId).then(() => ({ ok: true })),
  'set-search-engine': (context, { queryUrl }) => setSearchEngine(context, queryUrl),
  'zoom-step': ({ shell: { state, platform } }, { dir }) => {
    state.zoomStep = nextZoomStep(state.zoomStep, Number(dir ?? 0));
    applyZoomToGuests(platform.contents, state.zoomStep);
    return { zoomPct: zoomPercent(state.zoomStep) };
  },
  'passkey-list': listPasskeys,
  'passkey-delete': (context, { credentialId }) => deletePasskey(context, String(credentialId ?? '')),
  'make-default-browser': makeDefaultBrowser,
  'media-list': ({ shell }) => ({ devices: [], inUse: {}, prefs: loadMediaPrefs(shell.userData) }),
  'media-set-pref': ({ shell }, change) => setMediaPrefs(shell.userData, change),
});

/** The menu opens with the account known last; the answer of the service, when it differs, follows as a patch. */
async function menuInfo({ shell, localId, contentSession }: ShellWindowContext): Promise<MenuInfo> {
  const { state, searchEngine, version } = shell;
  const known = state.lastAccountValue.get(localId);
  if (known) void refreshAccount(shell, false, localId);
  const [isDefaultBrowser, account] = await Promise.all([
    askForDefaultBrowser(shell),
    known ?? fetchAccountMenu(shell, contentSession),
  ]);
  return {
    version,
    searchQueryUrl: searchEngine.prefix,
    zoomPct: zoomPercent(state.zoomStep),
    platform: process.platform,
    isDefaultBrowser,
    account,
  };
}

/** A desktop may take seconds to say. The menu does not wait so long: it shows the last answer, and the new one next time. */
async function askForDefaultBrowser({ state, platform }: Shell): Promise<boolean> {
  const asked = platform.system
    .isDefaultBrowser('http')
    .catch(() => false)
    .then((answer) => {
      state.isDefaultBrowser = answer;
    });
  await Promise.race([asked, delay(DESKTOP_PATIENCE_MS, undefined, { ref: false })]);
  return state.isDefaultBrowser;
}

function setSearchEngine({ shell }: ShellWindowContext, value: unknown): CommandAnswer<'set-search-engine'> {
  const queryUrl = allowedSearchQueryUrl(value, shell.settings);
  if (!queryUrl) {
    ulog(
      'chrome',
      'refused set-search-engine for an engine that is not offered',
      { event: 'vantle-search-engine-refused' },
      'warn',
    );
    return { ok: false, reason: 'unsupported-engine' };
  }
  shell.searchEngine.setPrefix(queryUrl);
  void writeSearchEngineToAccount(shell, queryUrl);
  return { ok: true };
}

async function listPasskeys({ shell }: ShellWindowContext): Promise<CommandAnswer<'passkey-list'>> {
  try {
    const passkeys = await shell.passkeys?.list(DEFAULT_LOCAL_ID);
    if (passkeys) return { passkeys, available: true, sync: true };
  } catch {
    /* the keyring is locked or missing */
  }
  return { passkeys: [], available: false };
}

async function deletePasskey(
  { shell, confirmHere }: ShellWindowContext,
  credentialId: string,
): Promise<CommandAnswer<'passkey-delete'>> {
  if (!credentialId) return { ok: true };
  const known = ((await shell.passkeys?.list(DEFAULT_LOCAL_ID).catch(() => [])) ?? []).find(
    (passkey) => passkey.credentialId === credentialId,
  );
  const subject = [known?.rpId, known?.userName].filter(Boolean).join(' — ');
  if (!(await confirmHere('passkey-delete', subject || undefined))) {
    ulog(
      'chrome',
      'passkey-delete declined at the native confirmation',
      { event: 'vantle-destructive-declined', command: 'passkey-delete' },
      'warn',
    );
    return { ok: false, reason: 'cancelled' };
  }
  try {
    if (!shell.passkeys) throw new Error('There is no passkey store.');
    await shell.passkeys.remove(DEFAULT_LOCAL_ID, credentialId);
    return { ok: true }; // also when it was gone already
  } catch {
    return { ok: false, reason: 'secure-storage-unavailable' };
  }
}

async function makeDefaultBrowser({
  shell: {
    platform: { system },
  },
}: ShellWindowContext): Promise<CommandAnswer<'make-default-browser'>> {
  const ask = (question: Promise<boolean>) => question.catch(() => false);
  const ok = (await ask(system.makeDefaultBrowser('http'))) && (await ask(system.makeDefaultBrowser('https')));
  return { ok, isDefault: await ask(system.isDefaultBrowser('http')) };
}

function setMediaPrefs(userData: string, change: Record<string, unknown>): Record<string, unknown> {
  const prefs = Object.fromEntries(
    Object.entries({ ...loadMediaPrefs(userData), ...change }).filter(([, deviceId]) => deviceId),
  );
  try {
    writeJsonAtomic(mediaPrefsPath(userData), prefs);
  } catch {
    /* the choice holds until the browser closes */
  }
  return prefs;
}
