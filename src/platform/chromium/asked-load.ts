/**
 * The load that was requested last. If another document arrives at that very moment, Chromium 156 waits forever for the previous
 * document's permission to leave: someone who follows a link and then wants to go elsewhere would be stuck where the link leads.
 * Stopping the load ends that, and it is requested again.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { Fields, Send } from './connection.ts';

const RETRY_MS = 25;
/** Limited because the page may be gone. */
const MOST_TRIES = 40;

export class AskedLoad {
  readonly #send: Send;
  #ask: (() => unknown) | null = null;
  /** The newest load; null if the page started it itself. */
  #loaderId: string | null = null;

  constructor(send: Send) {
    this.#send = send;
  }

  ask<Answer>(load: () => Answer): Answer {
    this.#ask = load;
    return load();
  }

  started({ loaderId }: Fields, byPage: boolean): void {
    this.#loaderId = byPage ? null : loaderId;
  }

  committed({ loaderId }: Fields): void {
    const load = this.#ask;
    this.#ask = null;
    if (load && this.#loaderId !== null && this.#loaderId !== loaderId) void this.#askAgain(load);
  }

  /** The user stopped it, or there is nothing to load. */
  ended(): void {
    this.#ask = null;
  }

  async #askAgain(load: () => unknown): Promise<void> {
    const begun = this.#loaderId;
    const stop = () =>
      this.#send('Page.stopLoading').then(
        () => true,
        () => false, // refused while the page moves from one process to another
      );
    for (let tries = 1; !(await stop()); tries++) {
      if (tries > MOST_TRIES) return;
      await delay(RETRY_MS);
    }
    if (this.#loaderId === begun && !this.#ask) this.ask(load);
  }
}
