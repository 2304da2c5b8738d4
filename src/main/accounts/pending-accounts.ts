/** Accounts that are being added: they have a folder and a window, but nobody has signed in yet. */
import { randomUUID } from 'node:crypto';
import { ulog } from '../base/ulog.ts';
import { isDeletableRoot } from '../identities/index.ts';
import { type Shell, tell } from '../shell/index.ts';
import { stageProfileRetirement } from './profile-retirement.ts';

/**
 * Deletes the cookies and folder of an account whose window closed before it was added, since nobody can return to it. Never touches an
 * account in the registry.
 */
export async function discardPendingAccount(shell: Shell, localId: string): Promise<void> {
  const { state, accounts, userData } = shell;
  if (!isDeletableRoot(localId) || accounts.byLocalId(localId)) return;
  state.pendingAccountWindows.delete(localId);
  try {
    await shell.sessionForLocalId(localId).forget();
    stageProfileRetirement(userData, localId, randomUUID()).commit();
    forgetPageStorage(shell, localId);
  } catch (error) {
    ulog('accounts', 'could not discard an account that was never added', { localId, error: String(error) }, 'warn');
  }
}

/** The chrome page's storage has entries for every profile. All windows share it, so any of them can clear it. */
export function forgetPageStorage({ windows }: Shell, localId: string): void {
  const [any] = windows.all();
  if (any) tell(any, 'vantle:state', { forgetProfile: localId });
}
