/** What the main menu shows and changes: account, search engine, zoom, passkeys, default browser and media devices. */
import { fetchAccountMenu, refreshAccount, writeSearchEngineToAccount } from '../accounts/account-menu.ts';
import { DEFAULT_LOCAL_ID } from '../accounts/account-names.ts';
import { writeJsonAtomic } from '../app/files.ts';
import { ulog } from '../app/ulog.ts';
import { applyZoomToGuests, nextZoomStep, zoomPercent } from '../app/zoom-steps.ts';
import type { ShellWindowContext } from '../shell/context.ts';
import { loadMediaPrefs, mediaPrefsPath } from '../shell/preferences.ts';
import { type CommandBlock, fields } from './block.ts';
import { allowedSearchQueryUrl } from './gate.ts';

/**
 * The identity gate runs earlier and keeps back `menu-info` and `refresh-account` from private
 * windows, and the passkey commands from private and profile windows. That is why the passkey
 * helpers here can use `DEFAULT_LOCAL_ID` without checking the window.
 */
export const menuCommands: CommandBlock = (context, command, args) => {
  const { shell, localId } = context;
  const { state, platform, userData } = shell;
  switch (command) {
    case 'menu-info':
      return menuInfo(context);
    case 'refresh-account':
      return refreshAccount(shell, true, localId).then(() => ({ ok: true }));
    case 'set-search-engine':
      return setSearchEngine(context, fields(args).queryUrl);
    case 'zoom-step':
      // The step is shared by the whole shell, so it is stored first and then applied to the
      // guests. A missing `dir` counts as 0.
      state.zoomStep = nextZoomStep(state.zoomStep, Number(fields(args).dir ?? 0));
      applyZoomToGuests(platform.contents, state.zoomStep);
      return { zoomPct: zoomPercent(state.zoomStep) };
    case 'passkey-list':
      return listPasskeys(context);
    case 'passkey-delete':
      return deletePasskey(context, String(fields(args).credentialId ?? ''));
    case 'make-default-browser':
      return makeDefaultBrowser(context);
    case 'media-list':
      return { devices: state.mediaDevices, inUse: state.mediaInUse, prefs: loadMediaPrefs(userData) };
    case 'media-set-pref':
      return setMediaPrefs(userData, fields(args));
    default:
      return undefined;
  }
};

/** The menu opens with the account known last; the answer of the service, when it differs, follows as a patch. */
async function menuInfo({ shell, localId, contentSession }: ShellWindowContext): Promise<unknown> {
  const { state, platform, searchEngine, version } = shell;
  const known = state.lastAccountValue.get(localId);
  // Not awaited, so a known account never delays the menu. Without one there is nothing to show
  // yet, and the reply waits for `fetchAccountMenu` below instead.
  if (known) void refreshAccount(shell, false, localId);
  return {
    version, searchQueryUrl: searchEngine.prefix, zoomPct: zoomPercent(state.zoomStep), platform: process.platform,
    isDefaultBrowser: await platform.system.isDefaultBrowser('http').catch(() => false),
    account: known ?? (await fetchAccountMenu(shell, contentSession)),
  };
}

/**
 * Only the address that `allowedSearchQueryUrl` hands back is used, never the raw value from the
 * page. The local prefix changes at once, while the write to the account runs on unawaited, so
 * `ok` says nothing about that write.
 */
function setSearchEngine({ shell }: ShellWindowContext, value: unknown): unknown {
  const queryUrl = allowedSearchQueryUrl(value, shell.settings);
  if (!queryUrl) {
    ulog('chrome', 'refused set-search-engine for an engine that is not offered', { event: 'vantle-search-engine-refused' }, 'warn');
    return { ok: false, reason: 'unsupported-engine' };
  }
  shell.searchEngine.setPrefix(queryUrl);
  void writeSearchEngineToAccount(shell, queryUrl);
  return { ok: true };
}

async function listPasskeys({ shell }: ShellWindowContext): Promise<unknown> {
  try {
    const passkeys = await shell.passkeys?.list(DEFAULT_LOCAL_ID);
    // An empty list is truthy and reported as available; only a missing store or a failed read
    // gives `available: false`.
    if (passkeys) return { passkeys, available: true, sync: true };
  } catch { /* the keyring is locked or missing */ }
  return { passkeys: [], available: false };
}

async function deletePasskey({ shell, confirmHere }: ShellWindowContext, credentialId: string): Promise<unknown> {
  if (!credentialId) return { ok: true };
  // The lookup serves only to name the passkey in the question. If the store is missing or cannot
  // be listed, `known` stays undefined and the question is asked without a subject. With an `rpId`
  // of `example.com` and a `userName` of `ana`, the subject is `example.com — ana`; if one is
  // absent, the other stands alone without the dash.
  const known = ((await shell.passkeys?.list(DEFAULT_LOCAL_ID).catch(() => [])) ?? []).map(fields).find((passkey) => passkey.credentialId === credentialId);
  const subject = [known?.rpId, known?.userName].filter(Boolean).join(' — ');
  if (!(await confirmHere('passkey-delete', subject || undefined))) {
    ulog('chrome', 'passkey-delete declined at the native confirmation', { event: 'vantle-destructive-declined', command: 'passkey-delete' }, 'warn');
    return { ok: false, reason: 'cancelled' };
  }
  try {
    // Thrown inside the `try` so that a missing store gives the same refusal as a failed removal.
    if (!shell.passkeys) throw new Error('There is no passkey store.');
    await shell.passkeys.remove(DEFAULT_LOCAL_ID, credentialId);
    return { ok: true }; // also when it was gone already
  } catch {
    return { ok: false, reason: 'secure-storage-unavailable' };
  }
}

/**
 * Asks for `https` only once `http` has succeeded, and a failed call counts as false. `isDefault`
 * is queried afresh for `http` alone, so it can be true while `ok` is false, as when only the
 * `https` request fails.
 */
async function makeDefaultBrowser({ shell: { platform: { system } } }: ShellWindowContext): Promise<unknown> {
  const ask = (question: Promise<boolean>) => question.catch(() => false);
  const ok = (await ask(system.makeDefaultBrowser('http'))) && (await ask(system.makeDefaultBrowser('https')));
  return { ok, isDefault: await ask(system.isDefaultBrowser('http')) };
}

function setMediaPrefs(userData: string, change: Record<string, unknown>): Record<string, unknown> {
  // The change is spread last and so wins over what is stored, and an empty value removes its
  // entry: `{ a: 'x', b: 'y' }` changed by `{ a: '' }` leaves `{ b: 'y' }`.
  const prefs = Object.fromEntries(Object.entries({ ...loadMediaPrefs(userData), ...change }).filter(([, deviceId]) => deviceId));
  try {
    writeJsonAtomic(mediaPrefsPath(userData), prefs);
  } catch { /* the choice holds until the browser closes */ }
  return prefs;
}
