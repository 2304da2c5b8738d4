/** Asks the service who is signed in to an identity, and keeps the account file and the identity's windows in step. */
import type { Session } from '../../platform/index.ts';
import type { AccountMenu } from '../../shared/records.ts';
import { postJson } from '../base/http.ts';
import { ulog } from '../base/ulog.ts';
import { DEFAULT_LOCAL_ID } from '../identities/index.ts';
import { perShell, type Shell, tell } from '../shell/index.ts';
import { isAuthCookie, readAuthToken } from './auth-cookies.ts';
import { searchEngine, writeSearchEngineToAccount } from './search-engine-choice.ts';

export const ACCOUNT_REFRESH_GATE_MS = 60_000;

/** By local id: when the account was asked for last, and what came of it. */
const lastFetch = perShell(() => new Map<string, number>());
const lastValue = perShell(() => new Map<string, AccountMenu | null>());

export const knownAccount = (shell: Shell, localId: string): AccountMenu | null | undefined =>
  lastValue.of(shell).get(localId);

/** An answer that is still under way is about somebody who has left. */
export function forgetAccount(shell: Shell, localId: string): void {
  lastValue.of(shell).delete(localId);
  lastFetch.of(shell).delete(localId);
}

const SIGNED_OUT: AccountMenu = { loggedIn: false, creditsUsd: 0, subscribed: false, billingState: 'ok' };

/** Null on any failure: what was known before stays. */
export async function fetchAccountMenu({ settings }: Shell, session: Session): Promise<AccountMenu | null> {
  try {
    const token = await readAuthToken(session.cookies, settings);
    if (!token) return SIGNED_OUT;
    const reply = await postJson(
      `${settings.serviceOrigin}/api/accountMenu`,
      { input: {} },
      { token, timeoutMs: 4000 },
    );
    const { result } = (reply.json() ?? {}) as { result?: Record<string, unknown> };
    if (typeof result !== 'object' || result === null) return null;
    const { userId, name, creditsUsd, subscribed, billingState, searchEngineId } = result;
    return {
      loggedIn: true,
      ...(typeof userId === 'string' && userId && { userId }),
      ...(typeof name === 'string' && name && { name }),
      creditsUsd: Number(creditsUsd) || 0,
      subscribed: !!subscribed,
      billingState: (billingState as AccountMenu['billingState']) || 'ok',
      ...(typeof searchEngineId === 'string' && { searchEngineId }),
    };
  } catch {
    return null;
  }
}

/** Without `force` at most once a minute for an identity, counted from the start of the last attempt. */
export async function refreshAccount(shell: Shell, force = false, localId: string = DEFAULT_LOCAL_ID): Promise<void> {
  const { state, windows } = shell;
  const fetched = lastFetch.of(shell);
  if (!force && windows.ofIdentity(localId).length === 0) return;
  const now = Date.now();
  if (!force && now - (fetched.get(localId) ?? Number.NEGATIVE_INFINITY) < ACCOUNT_REFRESH_GATE_MS) return;
  fetched.set(localId, now);
  const session = shell.sessionForLocalId(localId);
  const account = await fetchAccountMenu(shell, session);
  // Signing out meanwhile forgets this attempt: its answer is about somebody who has left. A later attempt knows better.
  if (!account || fetched.get(localId) !== now) return;
  lastValue.of(shell).set(localId, account);
  const engine = searchEngine.of(shell);
  if (localId === DEFAULT_LOCAL_ID && engine.syncFromAccount(account).action === 'push')
    void writeSearchEngineToAccount(shell, engine.prefix);
  if (state.pendingAccountWindows.has(localId)) reconcilePendingAccount(shell, localId, account);
  else rememberSignedInAccount(shell, localId, account);
  const profile = state.profileShellSessions.get(localId);
  for (const window of windows.ofIdentity(localId)) {
    tell(window, 'vantle:state', {
      ui: { account },
      ...(profile && { profile: { id: profile.id, name: profile.name } }),
    });
  }
}

function rememberSignedInAccount(shell: Shell, localId: string, { loggedIn, userId, name }: AccountMenu): void {
  if (!loggedIn || !userId) return;
  const { accounts, state } = shell;
  try {
    const entry = accounts.bind(userId, name, localId === DEFAULT_LOCAL_ID);
    const profile = state.profileShellSessions.get(localId);
    if (entry.localId !== localId) {
      ulog('accounts', 'signed in where another account’s data is — moving to its own', {
        from: localId,
        to: entry.localId,
      });
      void handOver(shell, localId, entry.localId);
    } else if (profile) Object.assign(profile, { name: entry.name, userId });
  } catch (error) {
    ulog('accounts', 'could not record the signed-in account', { error: String(error) }, 'warn');
  }
}

/**
 * Somebody signed in where another person's tabs, cookies and passwords are. The sign-in moves to the data of whoever it is,
 * and their window opens. Windows that only stood there for signing in close.
 */
async function handOver(shell: Shell, from: string, to: string): Promise<void> {
  const { accounts, state, windows } = shell;
  const isPending = state.pendingAccountWindows.has(from);
  const moved = await moveAuthCookie(shell, from, to).catch((error) => {
    ulog('accounts', 'could not move a sign-in to its own account', { error: String(error) }, 'warn');
    return false;
  });
  if (!moved && !isPending) return;
  const left = isPending || accounts.byLocalId(from)?.signedOut ? windows.ofIdentity(from) : [];
  shell.openAccountWindow(to);
  setImmediate(() => {
    for (const window of left) if (!window.destroyed) window.close();
  });
}

async function moveAuthCookie(shell: Shell, from: string, to: string): Promise<boolean> {
  const { authCookie: name, serviceOrigin: url } = shell.settings;
  const source = shell.sessionForLocalId(from).cookies;
  const cookie = (await source.get({ url, name })).find((one) => isAuthCookie(one, shell.settings));
  if (!cookie) return false;
  await shell.sessionForLocalId(to).cookies.set({ ...cookie, url });
  await source.remove(url, name);
  return true;
}

/** Somebody signed in where a new account was expected. Whoever was here before goes on with the data of that time. */
function reconcilePendingAccount(shell: Shell, localId: string, { loggedIn, userId, name }: AccountMenu): void {
  if (!loggedIn || !userId) return;
  const { accounts, state } = shell;
  try {
    const { account, adopted } = accounts.bindTo(userId, name, localId);
    if (adopted) {
      state.pendingAccountWindows.delete(localId);
      const profile = state.profileShellSessions.get(localId);
      if (profile) Object.assign(profile, { name: account.name, userId: account.userId });
      return;
    }
    ulog('accounts', 'returning account — reusing its existing storage', {
      keptLocalId: account.localId,
      discardedLocalId: localId,
    });
    // Still pending, so that what the sign-in left on disk goes with the last of these windows.
    void handOver(shell, localId, account.localId);
  } catch (error) {
    ulog('accounts', 'could not reconcile a pending account', { error: String(error) }, 'warn');
  }
}
