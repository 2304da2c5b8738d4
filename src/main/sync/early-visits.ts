/**
 * When sync starts, the first pages are already there and have set cookies. So this file records the cookies that their sites had when
 * the pages were requested: differences from the last run are then known not to be the user's doing.
 */
import type { Contents, Cookie, Platform, Session } from '../../platform/index.ts';
import { domainOf } from './cookie-sync.ts';

/** How long the records are kept. A device without a key by then gets one from another device, and starts fresh. */
const EARLY_MS = 60_000;

/** `isSignedIn`: the user has signed in to the domain since. */
export type EarlyCookies = { address: string; had: Cookie[]; isSignedIn?: boolean };
export type EarlyVisit = { url: string; sendsForm: boolean };

export class EarlyVisits implements Disposable {
  readonly #cookies = new Map<string, Promise<EarlyCookies | null>>();
  readonly #visits = new Map<Contents, EarlyVisit>();
  readonly #signedIn = new Set<string | null>();
  readonly #ends = new DisposableStack();

  constructor(session: Session, contents: Platform['contents']) {
    this.#ends.defer(
      contents.on('created', (page) => {
        if (page.session === session && (page.kind === 'guest' || page.kind === 'popup')) this.#follow(page);
      }),
    );
    const timer = setTimeout(() => this[Symbol.dispose](), EARLY_MS).unref();
    this.#ends.defer(() => clearTimeout(timer));
  }

  /** The cookies that a domain had when its first address was requested. */
  async cookiesOf(domain: string): Promise<EarlyCookies | null> {
    const early = await this.#cookies.get(domain);
    return early ? { ...early, isSignedIn: this.#signedIn.has(domain) } : null;
  }

  signedIn(address: string): void {
    this.#signedIn.add(domainOf(URL.parse(address)?.hostname ?? ''));
  }

  /** The last visit of a page that existed before sync started. */
  visitOf(page: Contents): EarlyVisit | null {
    return this.#visits.get(page) ?? null;
  }

  [Symbol.dispose](): void {
    this.#ends.dispose();
    this.#cookies.clear();
    this.#visits.clear();
  }

  #follow(page: Contents): void {
    const { cookies } = page.session;
    this.#ends.defer(
      page.on('navigation-start', ({ url: address, mainFrame, sameDocument, sendsForm = false }) => {
        const domain = mainFrame && !sameDocument && domainOf(URL.parse(address)?.hostname ?? '');
        if (!domain) return;
        this.#visits.set(page, { url: address, sendsForm });
        if (this.#cookies.has(domain)) return;
        const early = cookies.get({ url: address }).then((had) => ({ address, had }));
        this.#cookies.set(
          domain,
          early.catch(() => null),
        );
      }),
    );
  }
}
