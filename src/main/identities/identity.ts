/**
 * Whose something is: the first account's, another account's, or a private session's. Anything that stores data for one of them asks
 * here.
 */
import type { Session, Sessions } from '../../platform/index.ts';
import type { WindowIdentity } from '../../shared/records.ts';
import { accountDataRoot, accountPartition, DEFAULT_LOCAL_ID, privatePartition } from './account-names.ts';

export type Identity = {
  readonly kind: 'default' | 'profile' | 'private';
  /** "default", an account's local id, or a private session's id. Always unique. */
  readonly id: string;
  /** The account whose settings apply: the identity itself, or for a private session, the account it was opened from. */
  readonly accountId: string;
  readonly session: Session;
  /** The folder for its files. Private sessions have none. */
  readonly root: string | null;
  /** How windows and the frame refer to the identity. */
  readonly mark: WindowIdentity;
  /** Cleanup that runs when the identity closes. */
  readonly ends: DisposableStack;
  /** Aborted when the identity closes. Reopening it creates a new object. */
  readonly closed: AbortSignal;
};

export type Held = Disposable & { readonly identity: Identity };
type Open = { identity: Identity; closing: AbortController; holds: number };
type Hears = { opened(identity: Identity): void; closed(identity: Identity): void };

/**
 * The open identities. Each stays open while something holds it: a window, or work that needs none. The first account is open for as long
 * as the program runs.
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

  /** The first account. It opens on first access, which happens at startup once everything is ready for it. */
  get default(): Identity {
    return (this.#open.get(DEFAULT_LOCAL_ID) ?? this.#add(DEFAULT_LOCAL_ID)).identity;
  }

  all(): Identity[] {
    return [...this.#open.values()].map(({ identity }) => identity);
  }

  /** Null if the identity is not open. */
  byId(id: string): Identity | null {
    return this.#open.get(id)?.identity ?? null;
  }

  /** The identity whose pages use this session; null if there is none, as for the session of extensions. */
  bySession(session: Session): Identity | null {
    return this.all().find((identity) => identity.session === session) ?? null;
  }

  /** Opens an account and keeps it open until the result is disposed of. */
  hold(localId: string): Held {
    return this.#hold(this.#open.get(localId) ?? this.#add(localId));
  }

  holdPrivate(sessionId: string, accountId: string): Held {
    return this.#hold(this.#open.get(sessionId) ?? this.#add(accountId, sessionId));
  }

  /** Closes an identity whose data is about to be deleted. Holders are notified through `closed`. */
  close(id: string): void {
    const open = this.#open.get(id);
    if (open) this.#close(open);
  }

  /** Closes all identities when the program ends. */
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
