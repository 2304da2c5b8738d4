/**
 * State that a capability keeps for each window, for each account or private session, or once in the process. It stays in the
 * capability's own folder and is dropped together with its owner, so nobody has to add fields to shared records or clean up.
 */
import type { Identity } from '../identities/index.ts';
import type { Shell, ShellWindowContext } from './context.ts';

export type Kept<Owner, Value> = {
  /** The owner's value, created on first use. */
  of(owner: Owner): Value;
  set(owner: Owner, value: Value): void;
};

export const perWindow = <Value>(make: (context: ShellWindowContext) => Value): Kept<ShellWindowContext, Value> =>
  kept(make);
export const perShell = <Value>(make: (shell: Shell) => Value): Kept<Shell, Value> => kept(make);

/** Dropped when the account or private session closes, so it starts fresh if reopened. */
export function perIdentity<Value>(make: (identity: Identity, shell: Shell) => Value): {
  of(shell: Shell, identity: Identity): Value;
  /** The identity's value, if it has been created. */
  known(identity: Identity): Value | undefined;
} {
  const values = new WeakMap<Identity, { value: Value }>();
  return {
    of(shell, identity) {
      let known = values.get(identity);
      if (!known) values.set(identity, (known = { value: make(identity, shell) }));
      return known.value;
    },
    known: (identity) => values.get(identity)?.value,
  };
}

function kept<Owner extends object, Value>(make: (owner: Owner) => Value): Kept<Owner, Value> {
  const values = new WeakMap<Owner, { value: Value }>();
  return {
    of(owner) {
      let known = values.get(owner);
      if (!known) values.set(owner, (known = { value: make(owner) }));
      return known.value;
    },
    set: (owner, value) => void values.set(owner, { value }),
  };
}
