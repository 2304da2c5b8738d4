/**
 * Servers and proxies that want a name and a password. The page's element reports them, and waits for the answer (see
 * `src/guest/scripts/server-logins.ts`). The engine itself keeps a right answer, in memory and for the partition alone.
 */
import type { ServerLogin, WantedLogin } from '../../shared/guest-wire.ts';
import type { ServerLoginRequest } from '../session.ts';
import type { Page } from './page.ts';

type Asked = { signal: AbortSignal; answer: Promise<ServerLogin | null> };

/** The answers of one session. */
export class SessionServerLogins {
  judge: ((request: ServerLoginRequest) => Promise<ServerLogin | null>) | null = null;
  readonly #asked = new Map<string, Asked>();

  /** Pages that want the same place share one prompt. If the page that opened it is gone, the next one asks again. */
  async ask(place: string, request: ServerLoginRequest): Promise<ServerLogin | null> {
    for (let other = this.#asked.get(place); other; other = this.#asked.get(place)) {
      const answer = await other.answer;
      if (answer || !other.signal.aborted) return answer;
    }
    if (!this.judge || request.signal.aborted) return null;
    const answer = this.judge(request)
      .catch(() => null)
      .finally(() => this.#asked.delete(place));
    this.#asked.set(place, { signal: request.signal, answer });
    return answer;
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
      await inSight(this.#page, signal);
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

/** A prompt covers the whole window, so it waits until its page is visible. */
async function inSight(page: Page, signal: AbortSignal): Promise<void> {
  while (!page.shown && !signal.aborted)
    await new Promise((resolve) => {
      const off = page.once('shown', resolve);
      signal.addEventListener('abort', () => {
        off();
        resolve(null);
      });
    });
}
