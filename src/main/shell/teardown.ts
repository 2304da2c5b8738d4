/** What a closing window leaves behind: its place, an entry in "recently closed", and nothing else. */
import { randomUUID } from 'node:crypto';
import { isDeletableRoot } from '../identities/account-names.ts';
import { stageProfileRetirement } from '../accounts/profile-retirement.ts';
import { ulog } from '../base/ulog.ts';
import type { Shell, ShellWindowContext } from './context.ts';
import { saveLayout } from './layouts.ts';

/** The window is still there and can be read. */
export function whenClosing(context: ShellWindowContext, crashed: boolean): void {
  const { shell, view, visibleTabIds: tabIds, isPrivate, profileState, opts, identityClosedWindows } = context;
  const { state, windows } = shell;
  if (state.shellLayoutQuitting || context.identityLayoutRestoring()) return;
  // With this window in it, so that an identity's last window comes back where it was.
  if (!isPrivate) saveLayout(shell, profileState?.id, windows.ofIdentity(profileState?.id).length > 1);
  if (crashed) return;
  const closed = identityClosedWindows.record(
    { tabIds, view },
    { private: isPrivate || opts.privacy?.private === true, guest: opts.privacy?.guest === true },
  );
  if (closed) broadcastRecentlyClosedWindows(shell, profileState?.id);
}

/** The window is gone and no longer counts among the open ones. */
export function whenClosed(context: ShellWindowContext): void {
  const { shell, win, isPrivate, profileState, privateState, isolatedState } = context;
  const { state, windows } = shell;
  context.disposables.dispose(); // leaves the registries before anything asks them
  if (
    !state.shellLayoutQuitting &&
    !context.identityLayoutRestoring() &&
    !isPrivate &&
    windows.ofIdentity(profileState?.id).length > 0
  ) {
    saveLayout(shell, profileState?.id);
  }
  shell.eachPart((part) => part.windowClosed?.(context));
  if (isolatedState?.windows.size === 0) {
    shell.eachPart((part) => part.identityClosed?.(context));
    if (privateState) endPrivateSession(context);
    else if (profileState) {
      state.profileShellSessions.delete(profileState.id);
      if (state.pendingAccountWindows.has(profileState.id)) void discardPendingAccount(shell, profileState.id);
    }
  }
  for (const other of windows.all()) other.contents.send('vantle:state', { primaryWindow: windows.isPrimary(other) });
  if (state.shellWin === win) state.shellWin = windows.all().at(-1) ?? null;
}

export function broadcastRecentlyClosedWindows({ windows }: Shell, profileId?: string): void {
  for (const window of windows.ofIdentity(profileId)) window.contents.send('vantle:recently-closed-windows');
}

/** The chrome page's storage holds something for every profile. All windows share it, so any of them can clear it. */
export function forgetPageStorage({ windows }: Shell, localId: string): void {
  windows.all()[0]?.contents.send('vantle:state', { forgetProfile: localId });
}

function endPrivateSession({ shell, privateState, contentSession }: ShellWindowContext): void {
  shell.state.privateShellSessions.delete(privateState!.id);
  contentSession.clearStorage().catch(() => {}); // in memory only, and usually gone with its last page
}

/**
 * Nobody can come back to an account that was being added and never was, so its cookies and its folder go. An account in
 * the registry is never touched here.
 */
async function discardPendingAccount(shell: Shell, localId: string): Promise<void> {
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
