/**
 * Sync begins when the first pages are there, and by then they have set cookies. So it is noted here what their sites had when they
 * were asked for: only what differs from the last run by then was changed by nobody's hand.
 */
import type { Contents, Cookie, Platform, Session } from '../../platform/index.ts';
import { domainOf } from './cookie-sync.ts';

/** Who has no key by then gets it from another device, and begins anew. */
const EARLY_MS = 60_000;

export type EarlyCookies = { address: string; had: Cookie[] };
export type EarlyVisit = { url: string; sendsForm: boolean };

export class EarlyVisits implements Disposable {
  readonly #cookies = new Map<string, Promise<EarlyCookies | null>>();
  readonly #visits = new Map<Contents, EarlyVisit>();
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

  /** What a domain had for the address that was the first one there. */
  async cookiesOf(domain: string): Promise<EarlyCookies | null> {
    return (await this.#cookies.get(domain)) ?? null;
  }

  /** What a page that is there already has asked for last. */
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
