/** Answers, in private and profile windows, the commands that belong to the default identity alone. */
import type { VantleCommand } from '../../shared/bridge/vantle-commands.ts';
import { ulog } from '../app/ulog.ts';
import { zoomPercent } from '../app/zoom-steps.ts';
import type { ShellWindowContext } from '../shell/context.ts';
import { type CommandBlock, fields } from './block.ts';

/**
 * Private and profile windows alike get a plain refusal for these. The default identity never
 * reaches the list.
 */
const REFUSED_EVERYWHERE: readonly VantleCommand[] = [
  'open-account', 'open-billing', 'clear-site-data', 'show-tab-in-window',
  'browser-data-onboarding-status', 'browser-data-onboarding-dismiss', 'browser-data-sources', 'import-bookmarks', 'bookmark-import-notify',
];

/**
 * Refused only when the window is private; from a profile window these go on to the later blocks.
 */
const REFUSED_IN_PRIVATE: readonly VantleCommand[] = [
  'ext-action-click', 'ext-set-enabled', 'ext-remove', 'download-action',
  'remove-closed-window', 'clear-closed-windows', 'reopen-closed-window', 'site-permissions-set', 'site-permissions-reset',
];

/**
 * Stands before the menu and prompt blocks in `commandBlocks`, so an answer given here keeps a
 * command from reaching theirs. The passkey commands depend on that order, because the menu block
 * works on the default identity's passkeys.
 */
export const identityGate: CommandBlock = (context, command, args) => {
  const { isRestrictedIdentity, isPrivate } = context;
  if (!isRestrictedIdentity) return undefined;
  const reason = isPrivate ? 'private-window' : 'profile-window';
  if (isPrivate) {
    // Compared with `undefined` because null is a real answer: `quib-token` gets null, and a
    // truthiness test would let it fall through to the later blocks.
    const empty = emptyAnswer(context, command, reason);
    if (empty !== undefined) return empty;
    // The pattern refuses by prefix: `sync-set-passphrase` matches, `set-session` does not, and
    // `sessions-list` has already been answered by `emptyAnswer`.
    if (REFUSED_IN_PRIVATE.includes(command) || /^(sessions|sync)-/.test(command)) return { ok: false, reason };
  }
  if (REFUSED_EVERYWHERE.includes(command)) return { ok: false, reason };
  if (command === 'passkey-list') return listPasskeys(context, reason);
  if (command === 'passkey-delete') return deletePasskey(context, String(fields(args).credentialId ?? ''));
  return undefined;
};

/** What a private window is told where others get data. */
function emptyAnswer({ shell }: ShellWindowContext, command: VantleCommand, reason: string): unknown {
  switch (command) {
    case 'ext-list': return { installed: [], states: {}, manifests: {} };
    case 'sessions-list': return { sessions: [], selfId: null, enabled: false, localOnly: true, reason };
    case 'menu-info':
      // The zoom is the real figure, since the step belongs to the shell and not to an identity;
      // the account and search fields are blanks.
      return {
        version: shell.version, searchQueryUrl: '', zoomPct: zoomPercent(shell.state.zoomStep), isDefaultBrowser: false,
        platform: process.platform, account: null, accountAvailable: false, localOnly: true, reason,
      };
    case 'refresh-account': return { ok: false, account: null, available: false, localOnly: true, reason };
    case 'quib-token': return null;
    case 'recently-closed-windows-list': case 'list-downloads': return [];
    case 'site-permissions-list': return { sites: [] };
    case 'site-permissions-get': return { site: null };
    default: return undefined;
  }
}

async function listPasskeys({ shell, isPrivate, profileState }: ShellWindowContext, reason: string): Promise<unknown> {
  if (isPrivate) return { passkeys: [], available: false, reason: `${reason}-unsupported` };
  try {
    // Awaited inside the `try`, so that a rejected listing becomes the unavailable answer below.
    // An empty array is truthy and still counts as available.
    const passkeys = await shell.passkeys?.list(profileState!.id);
    if (passkeys) return { passkeys, available: true, profileLocal: true, sync: false };
  } catch { /* the keyring is locked or missing */ }
  return { passkeys: [], available: false, reason: 'secure-storage-unavailable' };
}

/**
 * Removes from the profile's own passkeys, and only after the user confirms. A private window and
 * an empty id are turned away before the question is shown.
 */
async function deletePasskey({ shell, isPrivate, profileState, confirmHere }: ShellWindowContext, credentialId: string): Promise<unknown> {
  if (isPrivate) return { ok: false, reason: 'private-window' };
  if (!credentialId) return { ok: false, reason: 'not-found' };
  if (!(await confirmHere('passkey-delete'))) {
    ulog('chrome', 'passkey-delete declined at the native confirmation', { event: 'vantle-destructive-declined', command: 'passkey-delete' }, 'warn');
    return { ok: false, reason: 'cancelled' };
  }
  try {
    // `ok` is whatever the removal reports; a missing store or a failed removal ends in the
    // refusal below.
    if (shell.passkeys) return { ok: await shell.passkeys.remove(profileState!.id, credentialId) };
  } catch { /* as above */ }
  return { ok: false, reason: 'secure-storage-unavailable' };
}
