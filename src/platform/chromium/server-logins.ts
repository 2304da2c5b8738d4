/**
 * Servers and proxies that want a name and a password. The page's element reports them, and waits for the answer (see
 * `src/guest/scripts/server-logins.ts`). The engine itself keeps a right answer, in memory and for the partition alone.
 */
import type { ServerLogin, WantedLogin } from '../../shared/guest-wire.ts';
import type { ServerLoginRequest } from '../session.ts';
import type { Page } from './page.ts';

/** The answers of one session. */
export class SessionServerLogins {
  judge: ((request: ServerLoginRequest) => Promise<ServerLogin | null>) | null = null;
  /** What ends the open questions, by place. */
  readonly #open = new Map<string, Set<(login: ServerLogin) => void>>();

  /** Each page asks over itself. What the user answers in one counts for all that want the same place. */
  async ask(place: string, request: ServerLoginRequest): Promise<ServerLogin | null> {
    if (!this.judge || request.signal.aborted) return null;
    const elsewhere = Promise.withResolvers<ServerLogin>();
    const isAnswered = new AbortController();
    const end = (login: ServerLogin) => {
      elsewhere.resolve(login);
      isAnswered.abort();
    };
    const open = this.#open.get(place) ?? new Set();
    this.#open.set(place, open.add(end));
    const signal = AbortSignal.any([request.signal, isAnswered.signal]);
    const login = await Promise.race([elsewhere.promise, this.judge({ ...request, signal }).catch(() => null)]);
    open.delete(end);
    if (login) for (const endOther of open) endOther(login);
    if (open.size === 0) this.#open.delete(place);
    return login;
  }
}

/** The requests of one page and its frames. */
export class PageServerLogins {
  readonly #page: Page;
  /** Set if the user declined to sign in. `touched`: the user has clicked or typed in the page since. */
  #declined: { touched: boolean } | null = null;
  #isAsking = false;
  /** Aborts when the page leaves its document. */
  #stay = new AbortController();
  /** Open and queued prompts, by place. */
  readonly #questions = new Map<string, Promise<ServerLogin | null>>();
  #last: Promise<unknown> = Promise.resolve();
  /** Places that already got an answer for this document, which was wrong if they ask again. */
  readonly #answered = new Set<string>();

  constructor(page: Page) {
    this.#page = page;
    page.disposables.defer(() => this.#stay.abort());
  }

  /** The page's main frame is navigating. */
  leaves({ byPage }: { byPage: boolean }): void {
    this.#stay.abort();
    this.#stay = new AbortController();
    this.#answered.clear();
    if (!byPage || this.#declined?.touched) this.#declined = null;
    // Otherwise a page that keeps navigating would open one prompt after another, each gone before anyone can press "Cancel".
    if (byPage && this.#isAsking) this.#decline();
  }

  async wanted(wanted: WantedLogin): Promise<ServerLogin | null> {
    const place = JSON.stringify([wanted.origin, wanted.realm, wanted.proxy]);
    return await (this.#questions.get(place) ?? this.#ask(place, wanted));
  }

  /** One prompt at a time: a page may have any number of frames, each with its own place. */
  #ask(place: string, wanted: WantedLogin): Promise<ServerLogin | null> {
    const { signal } = this.#stay;
    const ask = async () => {
      if (this.#declined || signal.aborted) return null;
      const again = this.#answered.has(place);
      this.#isAsking = true;
      const login = await this.#page.session.serverLogins.ask(place, {
        ...wanted,
        contents: this.#page,
        again,
        signal,
      });
      this.#isAsking = false;
      if (login) this.#answered.add(place);
      else if (!signal.aborted) this.#decline();
      return login;
    };
    const question = this.#last.then(ask).finally(() => this.#questions.delete(place));
    this.#questions.set(place, question);
    this.#last = question.catch(() => {});
    return question;
  }

  #decline(): void {
    const declined = { touched: false };
    this.#declined = declined;
    this.#page.once('input', () => {
      declined.touched = true;
    });
  }
}
