/**
 * The load that was requested last. If another document arrives at that very moment, Chromium 156 may wait forever for the previous
 * document's permission to leave: someone who follows a link and then wants to go elsewhere would be stuck where the link leads.
 * Stopping the load ends that, and it is requested again. If its request has already been sent, the engine goes on by itself.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { Fields, Send } from './connection.ts';
import type { RequestReports } from './request-reports.ts';

const RETRY_MS = 25;
/** Limited because the page may be gone. */
const MOST_TRIES = 40;

export class AskedLoad {
  readonly #send: Send;
  readonly #reports: RequestReports;
  #ask: (() => unknown) | null = null;
  #isReload = false;
  /** The newest load; null if the requested one has yet to start. */
  #loaderId: string | null = null;
  #byPage = false;
  /** The load that brought the current document. */
  #documentId = '';

  constructor(send: Send, reports: RequestReports) {
    this.#send = send;
    this.#reports = reports;
  }

  ask<Answer>(load: () => Answer, { isReload = false } = {}): Answer {
    const mayBeOvertaken = this.#loaderId !== this.#documentId;
    this.#ask = load;
    this.#isReload = isReload;
    this.#loaderId = null;
    if (mayBeOvertaken) this.#reports.start(this);
    return load();
  }

  started({ loaderId, navigationType }: Fields, byPage: boolean): void {
    // The engine reloads error pages on its own, which may overtake an address that the user has just entered.
    if (this.#ask && !this.#isReload && navigationType === 'reload') return;
    this.#loaderId = loaderId;
    this.#byPage = byPage;
  }

  /** The page has sent a request, perhaps for its next document. */
  sent({ requestId }: Fields): void {
    if (requestId === this.#loaderId) this.ended();
  }

  committed({ loaderId }: Fields): void {
    const load = this.#ask;
    this.ended();
    this.#documentId = loaderId;
    if (load && !this.#byPage && this.#loaderId !== null && this.#loaderId !== loaderId) void this.#askAgain(load);
  }

  /** It needs no help anymore: its request has been sent, the user stopped it, or there is nothing to load. */
  ended(): void {
    this.#ask = null;
    this.#reports.end(this);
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
    if (this.#loaderId === begun && !this.#ask) this.ask(load, { isReload: this.#isReload });
  }
}
