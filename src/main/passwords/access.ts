/** Whose saved logins a window can use, and what has to happen before each use: the user's consent, and a second check after every wait. */
import { join } from 'node:path';
import type { Confirmation } from '../../shared/bridge/declared.ts';
import type { VaultErrorCode } from '../../shared/bridge/passwords.ts';
import { ulog } from '../base/ulog.ts';
import { type Asked, isConfirmed, perIdentity, type ShellWindowContext, tell } from '../shell/index.ts';
import { VaultError } from './credential.ts';
import { GenerationPolicies } from './generator.ts';
import { PasswordVault } from './vault.ts';

type Account = { readonly vault: PasswordVault; readonly policies: GenerationPolicies };

export type VaultAccess = Account & {
  readonly context: ShellWindowContext;
  /** Check this after every await: true while the window is open and its account unchanged. */
  holds(): boolean;
};

/** The vault of each account. It goes away when the account closes; requests still waiting with it are then refused. */
const accounts = perIdentity(
  ({ id, root }, { windows, platform }): Account => ({
    vault: new PasswordVault(join(root!, 'password-vault.bin'), platform.secrets, {
      changed() {
        for (const window of windows.ofIdentity(id)) tell(window, 'vantle:passwords-changed');
      },
    }),
    policies: new GenerationPolicies(join(root!, 'password-generation-policy.json')),
  }),
);

/** Null for private windows, which have no vault, and for closed ones. */
export function vaultAccess(context: ShellWindowContext): VaultAccess | null {
  const { shell, win, isPrivate, identity } = context;
  const isOpen = () => !isPrivate && !win.destroyed && shell.contextOf(win) === context;
  if (!isOpen()) return null;
  return { ...accounts.of(shell, identity), context, holds: () => isOpen() && !identity.closed.aborted };
}

export type Refusal<Code extends string = never> = { ok: false; error: 'unauthorized' | Code };
export const UNAUTHORIZED = { ok: false, error: 'unauthorized' } as const;
export const CANCELLED = { ok: false, error: 'cancelled' } as const;

/** Asks in a native dialog on the window. Returns why not, or null if the user agreed and nothing has changed meanwhile. */
export async function askUser(
  access: VaultAccess,
  question: Omit<Confirmation, 'declined'>,
  asked: Asked = {},
): Promise<Refusal<'cancelled'> | null> {
  const agreed = await isConfirmed(access.context, question, asked);
  if (!access.holds()) return UNAUTHORIZED;
  return agreed ? null : CANCELLED;
}

/**
 * Call this before showing passwords to whoever is at the computer: asks like `askUser`, then has the keyring ask for its password if it
 * can. Accounts separate people's data, but don't protect it from each other.
 */
export async function askOwner(
  access: VaultAccess,
  question: Omit<Confirmation, 'declined'>,
): Promise<Refusal<'cancelled'> | null> {
  const refused = await askUser(access, question);
  if (refused) return refused;
  const isOwner = await access.context.shell.platform.secrets.askOwner?.().catch(() => null);
  if (!access.holds()) return UNAUTHORIZED;
  return isOwner === false ? CANCELLED : null;
}

/** Wraps an answer for windows that have a vault. Errors become refusals. */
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

/** Converts an error to the response to its request. */
export function failure(error: unknown): Refusal<VaultErrorCode> {
  if (error instanceof VaultError) return { ok: false, error: error.code };
  ulog('passwords', `a request failed: ${error instanceof Error ? error.message : error}`, {}, 'warn');
  return { ok: false, error: 'invalid' };
}

/** Shows a notice in the window that sent the request. */
export function note({ context }: VaultAccess, id: string, title: string, meta: string): void {
  context.send('vantle:toast', { id, kind: 'info', title, meta, lifetime: 'auto' });
}

export const plural = (count: number, noun = 'saved password', of = count): string =>
  `${count} ${noun}${of === 1 ? '' : 's'}`;
