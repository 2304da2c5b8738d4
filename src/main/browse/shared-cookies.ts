/**
 * Keeps unseen pages signed in wherever the user is. Their engine has its own cookies, and changes in one engine are copied to the
 * other.
 */
import type { Cookie, Cookies, CookieToSet, UnseenBrowser } from '../../platform/index.ts';

/** A cookie jar near its limit evicts old cookies. That must not delete the user's. */
const NEARLY_FULL = 2500;

const keyOf = ({ name, domain, path }: Cookie): string => `${name}\n${domain}\n${path}`;
/** Cookies by identity. Partitioned ones, which a site has only inside another site, are left out. */
const byKey = (cookies: Cookie[]): Map<string, Cookie> =>
  new Map(cookies.filter(({ partitioned }) => !partitioned).map((cookie) => [keyOf(cookie), cookie]));

function toSet({ domain, ...cookie }: Cookie): CookieToSet {
  const url = `${cookie.secure ? 'https' : 'http'}://${domain.replace(/^\./, '')}${cookie.path}`;
  return { url, ...cookie, ...(domain.startsWith('.') && { domain }) }; // without a leading dot, the domain is this host only
}

type Unseen = Pick<UnseenBrowser, 'cookies' | 'setCookies'>;

export class SharedCookies {
  readonly #users: Cookies;
  readonly #unseen: Unseen;
  /** The cookies that both engines had at the last comparison. */
  #common = new Map<string, Cookie>();
  #queue: Promise<void> = Promise.resolve();

  constructor(users: Cookies, unseen: Unseen) {
    this.#users = users;
    this.#unseen = unseen;
  }

  /** Copies the user's cookies to the hidden engine before a page loads. */
  bring(): Promise<void> {
    return this.#next(async () => {
      const users = byKey(await this.#users.get({}));
      const changed = [...users].filter(([key, { value }]) => this.#common.get(key)?.value !== value);
      const gone = [...this.#common].filter(([key]) => !users.has(key));
      if (changed.length + gone.length === 0) return;
      await this.#unseen.setCookies([
        ...gone.map(([, cookie]) => ({ ...toSet(cookie), expirationDate: 1 })),
        ...changed.map(([, cookie]) => toSet(cookie)),
      ]);
      // Leave out cookies that the hidden engine refused: they would look as if a page had removed them.
      const taken = byKey(await this.#unseen.cookies());
      this.#common = new Map([...users].filter(([key, { value }]) => taken.get(key)?.value === value));
    });
  }

  /** Copies changed cookies back after a page has done something. */
  takeBack(): Promise<void> {
    return this.#next(async () => {
      const unseen = byKey(await this.#unseen.cookies());
      const changed = [...unseen].filter(([key, { value }]) => this.#common.get(key)?.value !== value);
      const gone = unseen.size < NEARLY_FULL ? [...this.#common.keys()].filter((key) => !unseen.has(key)) : [];
      this.#common = unseen;
      if (gone.length > 0) await this.#users.clear((cookie) => !cookie.partitioned && gone.includes(keyOf(cookie)));
      await Promise.allSettled(changed.map(([, cookie]) => this.#users.set(toSet(cookie))));
    });
  }

  #next(work: () => Promise<void>): Promise<void> {
    const done = this.#queue.then(work);
    this.#queue = done.catch(() => {});
    return done;
  }
}
