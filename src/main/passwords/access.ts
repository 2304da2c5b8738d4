/** Whose saved logins a window may use, and what stands before each use: the user's word, and a second look after every wait. */
import { join } from 'node:path';
import type { Confirmation } from '../../shared/bridge/declared.ts';
import type { VaultErrorCode } from '../../shared/bridge/passwords.ts';
import { ulog } from '../base/ulog.ts';
import { isConfirmed, perShell, type Shell, type ShellWindowContext, tell } from '../shell/index.ts';
import { VaultError } from './credential.ts';
import { GenerationPolicies } from './generator.ts';
import { PasswordVault } from './vault.ts';

type Account = { readonly vault: PasswordVault; readonly policies: GenerationPolicies };

export type VaultAccess = Account & {
  readonly context: ShellWindowContext;
  /** To be asked after every wait: the window is still open and its account still the same. */
  holds(): boolean;
};

const accounts = perShell(() => new Map<string, Account>());

/** Null for a private window, which has no vault, and for one that has closed. */
export function vaultAccess(context: ShellWindowContext): VaultAccess | null {
  const { shell, win, isPrivate, localId } = context;
  const isOpen = () => !isPrivate && !win.destroyed && shell.contextOf(win) === context;
  if (!isOpen()) return null;
  const account = accountOf(shell, localId);
  return { ...account, context, holds: () => isOpen() && accounts.of(shell).get(localId) === account };
}

/** Whoever still waits with this account's vault in hand is refused. The files stay. */
export const releaseVault = (shell: Shell, localId: string): void => void accounts.of(shell).delete(localId);

function accountOf(shell: Shell, localId: string): Account {
  const open = accounts.of(shell);
  let account = open.get(localId);
  if (!account) {
    const root = shell.dataRoot(localId);
    account = {
      vault: new PasswordVault(join(root, 'password-vault.bin'), shell.platform.secrets, {
        changed() {
          for (const window of shell.windows.ofIdentity(localId)) tell(window, 'vantle:passwords-changed');
        },
      }),
      policies: new GenerationPolicies(join(root, 'password-generation-policy.json')),
    };
    open.set(localId, account);
  }
  return account;
}

export type Refusal<Code extends string = never> = { ok: false; error: 'unauthorized' | Code };
export const UNAUTHORIZED = { ok: false, error: 'unauthorized' } as const;
export const CANCELLED = { ok: false, error: 'cancelled' } as const;

/** Asks in a native box on the window. Null once the user agreed and everything is still in its place. */
export async function refusal(
  access: VaultAccess,
  question: Omit<Confirmation, 'declined'>,
  signal?: AbortSignal,
): Promise<Refusal<'cancelled'> | null> {
  const agreed = await isConfirmed(access.context, question, { signal });
  if (!access.holds()) return UNAUTHORIZED;
  return agreed ? null : CANCELLED;
}

/** An answer for windows that have a vault. What it throws becomes a refusal. */
export const withVault =
  <Sent, Answer>(answer: (access: VaultAccess, sent: Sent, whole: unknown) => Answer | Promise<Answer>) =>
  async (context: ShellWindowContext, sent: Sent, whole: unknown): Promise<Answer | Refusal<VaultErrorCode>> => {
    const access = vaultAccess(context);
    if (!access) return UNAUTHORIZED;
    try {
      return await answer(access, sent, whole);
    } catch (error) {
      return failure(error);
    }
  };

/** The answer to a request that threw. */
export function failure(error: unknown): Refusal<VaultErrorCode> {
  if (error instanceof VaultError) return { ok: false, error: error.code };
  ulog('passwords', `a request failed: ${error instanceof Error ? error.message : error}`, {}, 'warn');
  return { ok: false, error: 'invalid' };
}

/** A notice in the window where it was asked for. */
export function note({ context }: VaultAccess, id: string, title: string, meta: string): void {
  context.send('vantle:toast', { id, kind: 'info', title, meta, lifetime: 'auto' });
}

export const plural = (count: number, noun = 'saved password', of = count): string =>
  `${count} ${noun}${of === 1 ? '' : 's'}`;
