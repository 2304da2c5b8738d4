/**
 * Keeps the sign-ins of an account's devices in step: what changes here goes out, and what another device has changed comes in when
 * the user visits the site. cookie-jar.ts has the rules; here they meet the engine, the disk and the service.
 */
import { setImmediate as breathe } from 'node:timers/promises';
import { getDomain } from 'tldts';
import type { Cookies } from '../../platform/index.ts';
import type { CookieJarDoc, CookieJarHead } from '../../shared/sync-wire.ts';
import { jarOf } from './cookie-jar.ts';
import { DomainJars, type SavedJars } from './domain-jars.ts';
import type { EarlyCookies } from './early-visits.ts';
import { blindIndex } from './envelope.ts';

export type CookieSyncOptions = {
  msk: Uint8Array;
  cookies: Pick<Cookies, 'get' | 'exchange'>;
  /** Each device has its own sign-in to the service. */
  serviceDomain: string;
  /** A sealed file for each domain. `save` must have it on disk when it returns. */
  files: { names(): string[]; load(name: string): SavedJars | null; save(name: string, jars: SavedJars): void };
  /** Both reject when no answer comes. */
  service: {
    readonly isReady: boolean;
    cookieGetByDomain(domainKey: string): Promise<CookieJarDoc[]>;
    /** False when it did not take the jar. */
    cookieUpsert(jar: CookieJarDoc & { uploadId: string }): Promise<boolean>;
  };
  /** What a domain had before its first page of this run, where that came before this. */
  early?(domain: string): Promise<EarlyCookies | null>;
  now?(): number;
};

/** For the list of newer jars to come, after the browser has started. */
const HEADS_MS = 10_000;

/** Null for this machine and its network, where the same name is another site on each device. */
export const domainOf = (host: string): string | null => getDomain(host, { allowPrivateDomains: true });

export class CookieSync {
  readonly #options: CookieSyncOptions;
  readonly #domains = new Map<string, DomainJars>();
  readonly #heads = new Map<string, Map<string, number>>();
  readonly #heard = Promise.withResolvers<void>();
  /** The name of what the service has stored. */
  #storage = '';

  constructor(options: CookieSyncOptions) {
    this.#options = options;
  }

  /** The service can be written to, so what waited goes there. */
  ready(storage: string): void {
    this.#storage = storage;
    for (const domain of this.#domains.values()) if (domain.owes) void domain.look();
  }

  /** Which jars the service has, in which versions. */
  hear(heads: readonly CookieJarHead[]): void {
    this.#heads.clear();
    for (const { domainKey, originKey, version } of heads) {
      const jars = this.#heads.get(domainKey) ?? new Map<string, number>();
      this.#heads.set(domainKey, jars.set(originKey, version));
    }
    this.#heard.resolve();
  }

  /**
   * The user goes there. Answers whether the address would be sent other cookies by now than when it was asked for, since another
   * device had changed them.
   */
  async onNavigate(address: string): Promise<boolean> {
    const domain = this.#at(address);
    if (!domain) return false;
    const since = domain.changes;
    await domain.note(address);
    await Promise.race([this.#heard.promise, new Promise((resolve) => setTimeout(resolve, HEADS_MS).unref())]);
    await domain.catchUp();
    return domain.hasChanged(address, since);
  }

  /** The page or its user may have changed something. Resolves when that is on disk. */
  async look(address: string): Promise<void> {
    await this.#at(address)?.look(address);
  }

  /** Sites that nobody visits: what this device brings into the account, and what an earlier run could not send. */
  async lookEverywhere(): Promise<void> {
    const { cookies, files, serviceDomain } = this.#options;
    const known = new Set<string>();
    const waiting = new Set<string>();
    for (const name of files.names()) {
      const saved = files.load(name);
      if (saved) known.add(saved.domain);
      if (saved?.jars.some(([, { upload, stale }]) => upload || stale)) waiting.add(saved.domain);
      await breathe();
    }
    for (const cookie of await cookies.get({})) {
      const site = jarOf(cookie, serviceDomain);
      const domain = site && domainOf(site);
      if (domain && !known.has(domain)) waiting.add(domain);
    }
    for (const domain of waiting) await this.#of(domain).look();
  }

  /** The user has deleted cookies here, which is no sign-out: this device goes its own way there until they sign in again. */
  async forget(hosts: readonly string[]): Promise<void> {
    for (const domain of new Set(hosts.map(domainOf))) if (domain) await this.#of(domain).part();
  }

  async signedIn(address: string): Promise<void> {
    await this.#at(address)?.rejoin(address);
  }

  /** Null for the service's own pages, and for what is no web site. */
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
