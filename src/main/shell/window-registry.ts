/** Which shell windows are open, whose they are, and which one the user had in front last. */
import type { Window } from '../../platform/index.ts';
import type { WindowIdentity } from '../../shared/records.ts';
import { DEFAULT_LOCAL_ID, profilePartition } from '../identities/index.ts';

type Entry = { win: Window; identity: WindowIdentity };

export class WindowRegistry {
  /** In the order of opening, which decides who is an identity's primary window. */
  readonly #entries = new Set<Entry>();
  #active: Entry | null = null;

  /** The window becomes the active one. Call the result when it has closed. */
  register(win: Window, identity: WindowIdentity): () => void {
    if (identity.profileId !== undefined) profilePartition(identity.profileId); // throws for an id that is none
    const entry = { win, identity };
    this.#entries.add(entry);
    this.#active = entry;
    return () => {
      this.#entries.delete(entry);
      if (this.#active === entry) this.#active = this.#live().at(-1) ?? null;
    };
  }

  all(): Window[] {
    return this.#live().map(({ win }) => win);
  }

  /** Windows of the default identity: neither private nor a profile's. */
  normal(): Window[] {
    return this.#of(({ privateSessionId, profileId }) => privateSessionId === undefined && profileId === undefined);
  }

  /** A profile's windows; the normal ones for no id and "default". */
  ofIdentity(localId?: string | null): Window[] {
    return !localId || localId === DEFAULT_LOCAL_ID
      ? this.normal()
      : this.#of(({ profileId }) => profileId === localId);
  }

  ofPrivateSession(sessionId: string): Window[] {
    return this.#of(({ privateSessionId }) => privateSessionId === sessionId);
  }

  /** The identity's first open window, which holds its notices. */
  primary(localId?: string | null): Window | null {
    return this.ofIdentity(localId)[0] ?? null;
  }

  isPrimary(win: Window): boolean {
    return this.primary(this.identityOf(win)?.profileId) === win;
  }

  /** Null for a window that is no open shell window. */
  identityOf(win: Window | null): WindowIdentity | null {
    return this.#live().find((entry) => entry.win === win)?.identity ?? null;
  }

  /** The window focused or opened last. */
  active(): Window | null {
    if (!this.#active || this.#active.win.destroyed) this.#active = this.#live().at(-1) ?? null;
    return this.#active?.win ?? null;
  }

  setActive(win: Window): void {
    const entry = this.#live().find((other) => other.win === win);
    if (entry) this.#active = entry;
  }

  /** Who receives addresses from outside: the window in front, else the oldest. Private windows never do. */
  externalOpenTarget(): Window | null {
    const mayReceive = this.#of(({ privateSessionId }) => privateSessionId === undefined);
    return mayReceive.find((win) => win === this.active()) ?? mayReceive[0] ?? null;
  }

  #live(): Entry[] {
    return [...this.#entries].filter(({ win }) => !win.destroyed);
  }

  #of(test: (identity: WindowIdentity) => boolean): Window[] {
    return this.#live()
      .filter(({ identity }) => test(identity))
      .map(({ win }) => win);
  }
}
