/**
 * Whose something is: the first account's, another account's, or a private session's. Anything that stores data for one of them asks
 * here.
 */
import type { Session, Sessions } from '../../platform/index.ts';
import type { WindowIdentity } from '../../shared/records.ts';
import { accountDataRoot, accountPartition, DEFAULT_LOCAL_ID, privatePartition } from './account-names.ts';

export type Identity = {
  readonly kind: 'default' | 'profile' | 'private';
  /** "default", an account's local id, or a private session's id. No two are the same. */
  readonly id: string;
  /** The account whose settings the identity uses: itself, or for a private session the account that it was opened from. */
  readonly accountId: string;
  readonly session: Session;
  /** The folder of its files. A private session has none. */
  readonly root: string | null;
  /** How windows and the frame name the identity. */
  readonly mark: WindowIdentity;
  /** Whatever must end with the identity. */
  readonly ends: DisposableStack;
  /** Aborted when the identity has closed. One that opens again is a new object. */
  readonly closed: AbortSignal;
};

export type Held = Disposable & { readonly identity: Identity };
type Open = { identity: Identity; closing: AbortController; holds: number };
type Hears = { opened(identity: Identity): void; closed(identity: Identity): void };

/**
 * The identities that are open, each for as long as somebody holds it: a window, or work that needs none. The first account is open from
 * the start to the end of the program.
 */
export class Identities {
  readonly #sessions: Sessions;
  readonly #userData: string;
  readonly #hears: Hears;
  readonly #open = new Map<string, Open>();

  constructor(sessions: Sessions, userData: string, hears: Hears) {
    this.#sessions = sessions;
    this.#userData = userData;
    this.#hears = hears;
  }

  /** The first account. It opens when this is read first, which the start does once everything is ready for it. */
  get default(): Identity {
    return (this.#open.get(DEFAULT_LOCAL_ID) ?? this.#add(DEFAULT_LOCAL_ID)).identity;
  }

  all(): Identity[] {
    return [...this.#open.values()].map(({ identity }) => identity);
  }

  /** Null for an identity that is not open. */
  byId(id: string): Identity | null {
    return this.#open.get(id)?.identity ?? null;
  }

  /** Whose pages have this session; null for one that is nobody's, such as that of extensions. */
  bySession(session: Session): Identity | null {
    return this.all().find((identity) => identity.session === session) ?? null;
  }

  /** An account, which stays open until the result is disposed of. */
  hold(localId: string): Held {
    return this.#hold(this.#open.get(localId) ?? this.#add(localId));
  }

  holdPrivate(sessionId: string, accountId: string): Held {
    return this.#hold(this.#open.get(sessionId) ?? this.#add(accountId, sessionId));
  }

  /** Closes an identity whose data is about to go. Whoever still holds it learns of that by `closed`. */
  close(id: string): void {
    const open = this.#open.get(id);
    if (open) this.#close(open);
  }

  /** The program ends, and with it all identities. */
  end(): void {
    for (const open of [...this.#open.values()]) this.#close(open);
  }

  #hold(open: Open): Held {
    open.holds++;
    let isHeld = true;
    return {
      identity: open.identity,
      [Symbol.dispose]: () => {
        if (!isHeld) return;
        isHeld = false;
        if (--open.holds === 0 && open.identity.kind !== 'default') this.#close(open);
      },
    };
  }

  #add(accountId: string, privateId?: string): Open {
    const isDefault = accountId === DEFAULT_LOCAL_ID;
    const isPrivate = privateId !== undefined;
    const id = privateId ?? accountId;
    const closing = new AbortController();
    const identity: Identity = {
      kind: isPrivate ? 'private' : isDefault ? 'default' : 'profile',
      id,
      accountId,
      session: this.#sessions.of(isPrivate ? privatePartition(id) : accountPartition(id)),
      root: isPrivate ? null : accountDataRoot(this.#userData, id),
      mark: isPrivate ? { privateSessionId: id } : isDefault ? {} : { profileId: id },
      ends: new DisposableStack(),
      closed: closing.signal,
    };
    const open = { identity, closing, holds: 0 };
    this.#open.set(id, open);
    this.#hears.opened(identity);
    return open;
  }

  #close({ identity, closing }: Open): void {
    if (this.#open.get(identity.id)?.identity !== identity) return;
    this.#open.delete(identity.id);
    this.#hears.closed(identity);
    closing.abort();
    identity.ends.dispose();
  }
}
