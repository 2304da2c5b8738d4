/** Which shell windows are open, whose they are, and which one the user had in front last. */
import type { Window } from '../../platform/index.ts';
import { DEFAULT_LOCAL_ID, type Identity } from '../identities/index.ts';

type Entry = { win: Window; identity: Identity };

export class WindowRegistry {
  /** In the order of opening, which determines an identity's primary window. */
  readonly #entries = new Set<Entry>();
  #active: Entry | null = null;
  /** Called when another window becomes the active one. */
  readonly #waiting = new Set<() => void>();

  /** Makes the window the active one. Call the result when it has closed. */
  register(win: Window, identity: Identity): () => void {
    const entry = { win, identity };
    this.#entries.add(entry);
    this.#activate(entry);
    return () => {
      this.#entries.delete(entry);
      if (this.#active === entry) this.#activate(this.#live().at(-1) ?? null);
    };
  }

  all(): Window[] {
    return this.#live().map(({ win }) => win);
  }

  /** The windows of an account or private session; without an id, those of the first account. */
  ofIdentity(id: string = DEFAULT_LOCAL_ID): Window[] {
    return this.#of((identity) => identity.id === id);
  }

  /** The account's windows, including the private ones opened from them. */
  ofAccount(localId: string): Window[] {
    return this.#of(({ accountId }) => accountId === localId);
  }

  /** The identity's first open window, which shows its notices. */
  primary(id?: string): Window | null {
    return this.ofIdentity(id)[0] ?? null;
  }

  /**
   * Whether the window is its identity's first, which shows the notices that only one window should show. Private windows have no such
   * notices.
   */
  isPrimary(win: Window): boolean {
    const identity = this.identityOf(win);
    return identity !== null && identity.kind !== 'private' && this.primary(identity.id) === win;
  }

  /** Null unless the window is an open shell window. */
  identityOf(win: Window | null): Identity | null {
    return this.#live().find((entry) => entry.win === win)?.identity ?? null;
  }

  /** The most recently focused or opened window. */
  active(): Window | null {
    if (!this.#active || this.#active.win.destroyed) this.#active = this.#live().at(-1) ?? null;
    return this.#active?.win ?? null;
  }

  setActive(win: Window): void {
    const entry = this.#live().find((other) => other.win === win);
    if (entry) this.#activate(entry);
  }

  /**
   * Call this before a page's question opens: if somebody else's window is in front, they would take the question for one of their own, and
   * answer with their own password. Null if not, otherwise resolves when the user of this window is back.
   */
  untilInFront(win: Window, signal: AbortSignal): Promise<void> | null {
    const isBehind = () => {
      const front = this.active();
      return front?.focused === true && this.identityOf(front) !== this.identityOf(win);
    };
    const wait = async () => {
      using ends = new DisposableStack();
      ends.defer(win.contents.on('input', () => this.setActive(win))); // the engine may not report that a window came to the front
      while (isBehind() && !win.destroyed && !signal.aborted) {
        const { promise, resolve } = Promise.withResolvers<void>();
        this.#waiting.add(resolve);
        signal.addEventListener('abort', () => resolve(), { once: true });
        await promise;
        this.#waiting.delete(resolve);
      }
    };
    return isBehind() ? wait() : null;
  }

  #activate(entry: Entry | null): void {
    this.#active = entry;
    for (const look of [...this.#waiting]) look();
  }

  /**
   * The identity's window that the user works in, for everything that no window has asked for: the one that was in front last, unless it
   * fills a screen. That one may be turned towards a customer, who must not see what comes.
   */
  inUse(id?: string): Window | null {
    const windows = this.ofIdentity(id);
    const active = windows.find((win) => win === this.active());
    return [active, ...windows].find((win) => win && !win.fullscreen) ?? active ?? windows[0] ?? null;
  }

  /** The window that receives addresses from outside. They belong to whoever is in front, or else has the oldest window; never a private one. */
  externalOpenTarget(): Window | null {
    const mayReceive = this.#live().filter(({ identity }) => identity.kind !== 'private');
    const owner = mayReceive.find(({ win }) => win === this.active()) ?? mayReceive[0];
    return owner ? this.inUse(owner.identity.id) : null;
  }

  #live(): Entry[] {
    return [...this.#entries].filter(({ win }) => !win.destroyed);
  }

  #of(test: (identity: Identity) => boolean): Window[] {
    return this.#live()
      .filter(({ identity }) => test(identity))
      .map(({ win }) => win);
  }
}
