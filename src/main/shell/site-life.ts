/** Notices when the last page of a site is closed. Whatever its pages have started continues through reloads, and ends then. */
import type { Contents } from '../../platform/index.ts';
import type { Identity } from '../identities/index.ts';
import type { Caller } from '../calls/index.ts';
import { perShell } from './kept.ts';

type Site = {
  identity: Identity;
  origin: string;
  documents: Set<AbortSignal>;
  ends: Set<() => void>;
  missed: number;
  /** The last known addresses of the site's pages. */
  last: string[];
};

const LOOK_MS = 250;
/** After this many checks without a page, a site counts as closed. Pages are briefly missing while they reload or wake up. */
const MISSES = 12;
/** The same after a crash: the engine and its windows have to come back before the pages do. */
const MISSES_AFTER_CRASH = 120;

export const siteLife = perShell(({ platform: { contents, engine } }) => {
  const life = new SiteLife(() => contents.all());
  engine.on('died', () => life.bePatient());
  return life;
});

class SiteLife {
  readonly #pages: () => readonly Contents[];
  readonly #sites = new Map<string, Site>();
  #timer: NodeJS.Timeout | null = null;

  constructor(pages: () => readonly Contents[]) {
    this.#pages = pages;
  }

  /**
   * Calls `end` once, when the account has no page of the caller's site left, or when the calling task or device is gone. Call the result
   * to cancel.
   */
  endWith(caller: Caller, end: () => void): () => void {
    const { identity, origin, gone } = caller;
    if (caller.kind !== 'page') {
      gone.addEventListener('abort', end, { once: true });
      return () => gone.removeEventListener('abort', end);
    }
    const key = `${identity.id} ${origin}`;
    const site: Site = this.#sites.get(key) ?? {
      identity,
      origin,
      documents: new Set(),
      ends: new Set(),
      missed: 0,
      last: [caller.page.url],
    };
    this.#sites.set(key, site);
    site.documents.add(gone);
    site.ends.add(end);
    this.#timer ??= setInterval(() => this.#look(), LOOK_MS).unref();
    return () => {
      site.ends.delete(end);
      if (site.ends.size === 0 && this.#sites.get(key) === site) this.#sites.delete(key);
      this.#rest();
    };
  }

  /** Gives the pages more time, because all of them disappeared at once and will come back. */
  bePatient(): void {
    for (const site of this.#sites.values()) {
      site.documents.clear();
      site.missed = MISSES - MISSES_AFTER_CRASH;
    }
  }

  /** The addresses of pages that were lost with the engine: those of the account's sites that still have something running but no page. */
  lostPages({ id }: Identity): string[] {
    return [...this.#sites.values()]
      .filter((site) => site.identity.id === id && this.#pagesOf(site).length === 0)
      .flatMap(({ last }) => last);
  }

  /** Pages of sites with something running that ends when the last of them closes. */
  pagesAtWork(): Contents[] {
    return [...this.#sites.values()].flatMap((site) => this.#pagesOf(site));
  }

  #pagesOf({ identity, origin }: Site): Contents[] {
    // A page that is still loading counts by its requested address.
    const isOf = ({ url, wanted }: Contents) => URL.parse(url || wanted)?.origin === origin;
    return this.#pages().filter((page) => !page.destroyed && page.session === identity.session && isOf(page));
  }

  #look(): void {
    for (const [key, site] of this.#sites) {
      for (const document of site.documents) if (document.aborted) site.documents.delete(document);
      const pages = this.#pagesOf(site);
      if (pages.length > 0) site.last = pages.map(({ url, wanted }) => url || wanted);
      site.missed = site.documents.size > 0 || pages.length > 0 ? 0 : site.missed + 1;
      if (site.missed < MISSES && !site.identity.closed.aborted) continue;
      this.#sites.delete(key);
      for (const end of site.ends) end();
    }
    this.#rest();
  }

  #rest(): void {
    if (this.#sites.size > 0 || !this.#timer) return;
    clearInterval(this.#timer);
    this.#timer = null;
  }
}
