/** Answers, in private and profile windows, the commands that belong to the default identity alone. */
import type { Refused } from '../../shared/bridge/declared.ts';
import type { CommandAnswer } from '../../shared/bridge/vantle-commands.ts';
import { ulog } from '../base/ulog.ts';
import { zoomPercent } from '../zoom/zoom-steps.ts';
import type { ShellWindowContext } from './context.ts';
import { type CommandBlock, commandBlock } from './block.ts';
import type { CommandWith } from './gate.ts';

/**
 * Also the start of a longer reason: `listPasskeys` answers `private-window-unsupported`.
 */
const PRIVATE = 'private-window';

/**
 * Refused in private and profile windows alike; only the reason differs.
 */
const REFUSED_EVERYWHERE: readonly CommandWith<Refused>[] = [
  'open-account',
  'open-billing',
  'clear-site-data',
  'show-tab-in-window',
  'browser-data-onboarding-status',
  'browser-data-onboarding-dismiss',
  'browser-data-sources',
  'import-bookmarks',
  'bookmark-import-notify',
];

/**
 * Refused in private windows only. In a profile window these pass through the gate unanswered.
 */
const REFUSED_IN_PRIVATE: readonly CommandWith<Refused>[] = [
  'ext-action-click',
  'ext-set-enabled',
  'ext-remove',
  'download-action',
  'remove-closed-window',
  'clear-closed-windows',
  'reopen-closed-window',
  'site-permissions-set',
  'site-permissions-reset',
];

/**
 * Undefined means that the gate has no answer and the command is still open. In private windows
 * the empty answers come first, because the pattern below would otherwise refuse `sessions-list`,
 * which has an empty list to give.
 */
export const identityGate: CommandBlock = (context, command, args) => {
  const { isRestrictedIdentity, isPrivate } = context;
  if (!isRestrictedIdentity) return undefined;
  const refused = (commands: readonly string[]) => commands.includes(command);
  if (isPrivate) {
    const empty = emptyAnswers(context, command, args);
    // Compared with undefined, since null is a real answer: `quib-token` gives it.
    if (empty !== undefined) return empty;
    if (refused(REFUSED_IN_PRIVATE) || /^(sessions|sync)-/.test(command)) return { ok: false, reason: PRIVATE };
  }
  if (refused(REFUSED_EVERYWHERE)) return { ok: false, reason: isPrivate ? PRIVATE : 'profile-window' };
  return ownPasskeys(context, command, args);
};

/** What a private window is told where others get data. */
const emptyAnswers = commandBlock({
  'ext-list': () => ({ installed: [], states: {}, manifests: {} }),
  'sessions-list': () => ({ sessions: [], selfId: null, enabled: false, localOnly: true, reason: PRIVATE }),
  'menu-info': ({ shell }) => ({
    version: shell.version,
    searchQueryUrl: '',
    zoomPct: zoomPercent(shell.state.zoomStep),
    isDefaultBrowser: false,
    platform: process.platform,
    account: null,
    accountAvailable: false,
    localOnly: true,
    reason: PRIVATE,
  }),
  'refresh-account': () => ({ ok: false, account: null, available: false, localOnly: true, reason: PRIVATE }),
  'quib-token': () => null,
  'recently-closed-windows-list': () => [],
  'list-downloads': () => [],
  'site-permissions-list': () => ({ sites: [] }),
  'site-permissions-get': () => ({ site: null }),
});

/**
 * Answered in both kinds of restricted window. A missing id becomes an empty string here, because
 * `String(undefined)` would be the text "undefined" and pass the check for an empty id.
 */
const ownPasskeys = commandBlock({
  'passkey-list': listPasskeys,
  'passkey-delete': (context, { credentialId }) => deletePasskey(context, String(credentialId ?? '')),
});

/**
 * Private windows return first, so `profileState` is only read for a profile. Without a passkey
 * store the list is undefined and counts as unavailable, while an empty list is truthy and is
 * reported as available with no passkeys.
 */
async function listPasskeys({
  shell,
  isPrivate,
  profileState,
}: ShellWindowContext): Promise<CommandAnswer<'passkey-list'>> {
  if (isPrivate) return { passkeys: [], available: false, reason: `${PRIVATE}-unsupported` };
  try {
    const passkeys = await shell.passkeys?.list(profileState!.id);
    if (passkeys) return { passkeys, available: true, profileLocal: true, sync: false };
  } catch {
    /* the keyring is locked or missing */
  }
  return { passkeys: [], available: false, reason: 'secure-storage-unavailable' };
}

/**
 * The id is checked before the user is asked, and nothing is removed until the user has confirmed.
 * `ok` passes on what the store reports, so it can be false without a reason.
 */
async function deletePasskey(
  { shell, isPrivate, profileState, confirmHere }: ShellWindowContext,
  credentialId: string,
): Promise<CommandAnswer<'passkey-delete'>> {
  if (isPrivate) return { ok: false, reason: PRIVATE };
  if (!credentialId) return { ok: false, reason: 'not-found' };
  if (!(await confirmHere('passkey-delete'))) {
    ulog(
      'chrome',
      'passkey-delete declined at the native confirmation',
      { event: 'vantle-destructive-declined', command: 'passkey-delete' },
      'warn',
    );
    return { ok: false, reason: 'cancelled' };
  }
  try {
    // Awaited inside the `try`: a rejected promise that was merely returned would escape the
    // `catch`.
    if (shell.passkeys) return { ok: await shell.passkeys.remove(profileState!.id, credentialId) };
  } catch {
    /* as above */
  }
  return { ok: false, reason: 'secure-storage-unavailable' };
}
