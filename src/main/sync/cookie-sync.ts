/**
 * Keeps the sign-ins of an account's devices up to date: changes here are sent, and changes from other devices are applied when the user
 * visits the site. cookie-jar.ts has the rules; this file connects them to the engine, the disk, and the service.
 */
import { setImmediate as breathe } from 'node:timers/promises';
import { getDomain } from 'tldts';
import type { Cookie, Cookies } from '../../platform/index.ts';
import type { CookieJarDoc, CookieJarHead } from '../../shared/sync-wire.ts';
import { jarOf } from './cookie-jar.ts';
import { DomainJars, isBehind, type SavedJars } from './domain-jars.ts';
import type { EarlyCookies } from './early-visits.ts';
import { blindIndex } from './envelope.ts';

export type CookieSyncOptions = {
  msk: Uint8Array;
  cookies: Pick<Cookies, 'get' | 'exchange'>;
  /** The domain of the service itself, whose sign-in is not shared: each device has its own. */
  serviceDomain: string;
  /** A sealed file for each domain. `save` must have it on disk when it returns. */
  files: { names(): string[]; load(name: string): SavedJars | null; save(name: string, jars: SavedJars): void };
  /** Both calls reject when no answer comes. */
  service: {
    readonly isReady: boolean;
    cookieGetByDomain(domainKey: string): Promise<CookieJarDoc[]>;
    /** Answers false when the service did not take the jar. */
    cookieUpsert(jar: CookieJarDoc & { uploadId: string }): Promise<boolean>;
  };
  /** Whether a page of the domain is open, which could not go on without the cookies that it began with. */
  isOpen?(domain: string): boolean;
  /** The cookies that a domain had before its first page of this run, when that page came before sync began. */
  early?(domain: string): Promise<EarlyCookies | null>;
  now?(): number;
};

/** How long after the browser's start the connection and the list of newer jars may take. */
const CONNECTING_MS = 10_000;
/** The pause before newer jars are fetched ahead of a visit: another device that uses a site changes its cookies with each page. */
const AHEAD_MS = 15_000;

/** The registered domain of a host. Null for this machine and its network, where the same name is another site on each device. */
export const domainOf = (host: string): string | null => getDomain(host, { allowPrivateDomains: true });

export class CookieSync {
  readonly #options: CookieSyncOptions;
  readonly #domains = new Map<string, DomainJars>();
  #heads = new Map<string, Map<string, number>>();
  /** Domains with newer jars, by the names that the service has for them. */
  readonly #news = new Set<string>();
  readonly #heard = Promise.withResolvers<void>();
  readonly #connected = Promise.withResolvers<void>();
  /** The name of what the service has stored; empty before the first connection. */
  #storage = '';
  #ahead: NodeJS.Timeout | null = null;

  constructor(options: CookieSyncOptions) {
    this.#options = options;
  }

  /** Called when the service can be written to. Changes that waited go out now. */
  ready(storage: string): void {
    const isAnother = this.#storage !== '' && storage !== this.#storage;
    this.#storage = storage;
    if (isAnother) void this.lookEverywhere().catch(() => {}); // no page, no cookies: the next start does it
    this.#connected.resolve();
    for (const domain of this.#domains.values()) if (domain.owes) void domain.send();
  }

  /** Takes the list of the jars that the service has, with their versions. */
  hear(heads: readonly CookieJarHead[]): void {
    const before = this.#heads;
    this.#heads = new Map();
    for (const { domainKey, originKey, version } of heads) {
      const jars = this.#heads.get(domainKey) ?? new Map<string, number>();
      this.#heads.set(domainKey, jars.set(originKey, version));
      if (before.get(domainKey)?.get(originKey) !== version) this.#news.add(domainKey);
    }
    this.#heard.resolve();
    this.#ahead ??= setTimeout(() => void this.#catchUp(), AHEAD_MS).unref();
  }

  /** Fetches newer jars for sites that were visited before. At the next visit their cookies are ready, and the page is loaded only once. */
  async #catchUp(): Promise<void> {
    this.#ahead = null;
    const news = new Set(this.#news);
    this.#news.clear();
    for (const [domain, jars] of this.#domains)
      if (news.has(jars.name) && !this.#options.isOpen?.(domain)) await jars.catchUp();
  }

  /**
   * Called when the user goes to an address. Answers whether the page should be loaded again, since another device had changed cookies that
   * belong to the address.
   */
  async onNavigate(address: string): Promise<boolean> {
    const domain = this.#at(address);
    if (!domain) return false;
    const since = domain.changes;
    await domain.note(address);
    const isUp = Promise.all([this.#heard.promise, this.#connected.promise]);
    await Promise.race([isUp, new Promise((resolve) => setTimeout(resolve, CONNECTING_MS).unref())]);
    await domain.catchUp();
    return domain.hasChanged(address, since);
  }

  /** Looks at the cookies for an address, since the page or its user may have changed some. Resolves when the result is on disk. */
  async look(address: string): Promise<void> {
    const domain = this.#at(address);
    await domain?.note(address);
    void domain?.send();
  }

  /** Called when the engine has ended, and some cookies with it. */
  restart(): void {
    for (const domain of this.#domains.values()) domain.restart();
  }

  /**
   * Also looks at sites that nobody visits: their cookies may be new to the account, or may be left from an earlier run that could not send
   * them.
   */
  async lookEverywhere(): Promise<void> {
    const { cookies, files, serviceDomain, msk } = this.#options;
    const known = new Set<string>();
    const waiting = new Map<string, Cookie[] | undefined>();
    for (const name of files.names()) {
      const saved = files.load(name);
      if (saved) known.add(saved.domain);
      const owes = saved?.jars.some(([, { upload, stale }]) => upload || stale);
      const isElsewhere = this.#storage !== '' && saved?.storage !== this.#storage;
      if (saved && (owes || isElsewhere || isBehind(msk, saved.jars, this.#heads.get(name))))
        waiting.set(saved.domain, undefined);
      await breathe();
    }
    const brought = Map.groupBy(await cookies.get({}), (cookie) => {
      const site = jarOf(cookie, serviceDomain);
      return site && domainOf(site);
    });
    for (const [domain, list] of brought) if (domain && !known.has(domain)) waiting.set(domain, list);
    for (const [domain, list] of waiting) {
      await this.#of(domain).note(undefined, list);
      await this.#of(domain).send();
      if (!this.#options.isOpen?.(domain)) await this.#of(domain).catchUp();
    }
  }

  /** The user has deleted cookies here, which is no sign-out: this device goes its own way there until they sign in again. */
  async forget(hosts: readonly string[]): Promise<void> {
    for (const domain of new Set(hosts.map(domainOf))) if (domain) await this.#of(domain).part();
  }

  async signedIn(address: string): Promise<void> {
    await this.#at(address)?.rejoin(address);
  }

  /** The jars for an address. Null for the service's own pages, and for anything that is no web site. */
  #at(address: string): DomainJars | null {
    const { hostname = '', protocol = '' } = URL.parse(address) ?? {};
    const domain = /^https?:$/.test(protocol) ? domainOf(hostname) : null;
    return domain && domain !== this.#options.serviceDomain ? this.#of(domain) : null;
  }

  #of(domain: string): DomainJars {
    const known = this.#domains.get(domain);
    if (known) return known;
    const name = blindIndex(this.#options.msk, domain);
    const jars = new DomainJars(domain, name, this.#options, {
      storage: () => (this.#options.service.isReady ? this.#storage : ''),
      heads: () => this.#heads.get(name),
    });
    this.#domains.set(domain, jars);
    return jars;
  }
}
