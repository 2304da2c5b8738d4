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
  /** The service's own domain. Its sign-in is not shared, because each device has its own. */
  serviceDomain: string;
  /** An encrypted file per domain. `save` must have it on disk when it returns. */
  files: { names(): string[]; load(name: string): SavedJars | null; save(name: string, jars: SavedJars): void };
  /** Both calls reject if there is no answer. */
  service: {
    readonly isReady: boolean;
    cookieGetByDomain(domainKey: string): Promise<CookieJarDoc[]>;
    /** Returns false if the service did not accept the jar. */
    cookieUpsert(jar: CookieJarDoc & { uploadId: string }): Promise<boolean>;
  };
  /** Whether a page of the domain is open, which might break without the cookies it started with. */
  isOpen?(domain: string): boolean;
  /** The cookies that a domain had before its first page of this run, if that page loaded before sync started. */
  early?(domain: string): Promise<EarlyCookies | null>;
  now?(): number;
};

/** How long to wait on startup for the connection and the list of newer jars. */
const CONNECTING_MS = 10_000;
/** The delay before newer jars are prefetched: another device that is using a site changes its cookies with every page. */
const AHEAD_MS = 15_000;

/** The registered domain of a host. Null for this machine and its network, where the same name is a different site on each device. */
export const domainOf = (host: string): string | null => getDomain(host, { allowPrivateDomains: true });

export class CookieSync {
  readonly #options: CookieSyncOptions;
  readonly #domains = new Map<string, DomainJars>();
  #heads = new Map<string, Map<string, number>>();
  /** Domains with newer jars, by the service's names for them. */
  readonly #news = new Set<string>();
  readonly #heard = Promise.withResolvers<void>();
  readonly #connected = Promise.withResolvers<void>();
  /** The name of the service's storage; empty before the first connection. */
  #storage = '';
  #ahead: NodeJS.Timeout | null = null;

  constructor(options: CookieSyncOptions) {
    this.#options = options;
  }

  /** Called when the service can be written to. Sends pending changes. */
  ready(storage: string): void {
    const isAnother = this.#storage !== '' && storage !== this.#storage;
    this.#storage = storage;
    if (isAnother) void this.lookEverywhere().catch(() => {}); // fails while no page is open; the next start does it
    this.#connected.resolve();
    for (const domain of this.#domains.values()) if (domain.owes) void domain.send();
  }

  /** Receives the list of jars on the service, with their versions. */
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

  /** Prefetches newer jars for sites visited before, so that their cookies are ready and the next visit loads the page only once. */
  async #catchUp(): Promise<void> {
    this.#ahead = null;
    const news = new Set(this.#news);
    this.#news.clear();
    for (const [domain, jars] of this.#domains)
      if (news.has(jars.name) && !this.#options.isOpen?.(domain)) await jars.catchUp();
  }

  /**
   * Called when the user goes to an address. Returns whether to reload the page, because another device had changed cookies that apply to
   * it. `others`: the addresses that other pages have requested and not yet received.
   */
  async onNavigate(address: string, others: readonly string[] = []): Promise<boolean> {
    const domain = this.#at(address);
    if (!domain) return false;
    const since = domain.changes;
    await domain.note(address);
    if (!others.some((other) => this.#at(other) === domain)) void domain.found();
    const isUp = Promise.all([this.#heard.promise, this.#connected.promise]);
    await Promise.race([isUp, new Promise((resolve) => setTimeout(resolve, CONNECTING_MS).unref())]);
    await domain.catchUp();
    return domain.hasChanged(address, since);
  }

  /** Checks the cookies for an address, since the page or the user may have changed some. Resolves once the result is on disk. */
  async look(address: string): Promise<void> {
    const domain = this.#at(address);
    await domain?.note(address);
    void domain?.send();
  }

  /**
   * Called when a page has arrived that was requested before cookies that apply to it. Its server may have replaced them, so this puts them
   * back.
   */
  async arrived(address: string): Promise<void> {
    const domain = this.#at(address);
    await domain?.note(address);
    if (domain?.owes) await domain.send();
  }

  /** Called when the engine has ended, which loses some cookies. */
  restart(): void {
    for (const domain of this.#domains.values()) domain.restart();
  }

  /**
   * Also checks sites that nobody is visiting: their cookies may be new to the account, or left over from an earlier run that couldn't send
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

  /** The user has deleted cookies here, which isn't a sign-out: this device stops syncing the site until they sign in again. */
  async forget(hosts: readonly string[]): Promise<void> {
    for (const domain of new Set(hosts.map(domainOf))) if (domain) await this.#of(domain).part();
  }

  async signedIn(address: string): Promise<void> {
    await this.#at(address)?.rejoin(address);
  }

  /** The jars for an address. Null for the service's own pages and for anything that isn't a website. */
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
