/** Who can do what with an unseen page: its site needs the permission for each call, and no site reaches the pages of another. */
import type { CapabilityGate } from '../daemon/index.ts';
import type { BrowseSession, ExtractedPage, ExtractFormat } from '../../shared/calls/apps/browse.ts';
import type { BrowseHost, BrowseOpenOptions } from './browse-host.ts';
import { assertBrowsableUrl } from './private-hosts.ts';

/** Calls `end` when the site is gone. Call the result to unsubscribe. */
type Life = (end: () => void) => () => void;

export class BrowseManager {
  readonly #gate: Pick<CapabilityGate, 'checkBrowse'>;
  readonly #host: BrowseHost;
  /** Each site's pages by id, each with the function that stops waiting for the site's end. */
  readonly #owned = new Map<string, Map<string, () => void>>();

  constructor(gate: Pick<CapabilityGate, 'checkBrowse'>, host: BrowseHost) {
    this.#gate = gate;
    this.#host = host;
  }

  async extract(
    origin: string,
    url: string,
    options: BrowseOpenOptions & { format?: ExtractFormat | undefined },
    life: Life,
  ): Promise<ExtractedPage> {
    this.#gate.checkBrowse(origin, url);
    assertBrowsableUrl(url);
    const ended = new AbortController();
    const forget = life(() => ended.abort());
    return this.#host.extract(url, options, ended.signal).finally(forget);
  }

  async open(origin: string, url: string, options: BrowseOpenOptions, life: Life): Promise<BrowseSession> {
    this.#gate.checkBrowse(origin, url);
    assertBrowsableUrl(url);
    const ended = new AbortController();
    const forget = life(() => ended.abort());
    try {
      const session = await this.#host.open(url, options, ended.signal);
      const own = this.#owned.get(origin) ?? new Map<string, () => void>();
      this.#owned.set(origin, own.set(session.id, forget));
      ended.signal.addEventListener('abort', () => this.#close(origin, session.id));
      return session;
    } catch (error) {
      forget();
      throw error;
    }
  }

  async navigate(origin: string, id: string, url: string, options: BrowseOpenOptions): Promise<BrowseSession> {
    const host = this.use(origin, id, url);
    assertBrowsableUrl(url);
    return host.navigate(id, url, options);
  }

  /** Operations of a site on one of its own pages. */
  use(origin: string, id: string, url?: string): Omit<BrowseHost, 'open' | 'extract' | 'end'> {
    this.#gate.checkBrowse(origin, url);
    if (!this.#owned.get(origin)?.has(id)) throw new Error(`browse session ${id} not owned by ${origin}`);
    return this.#host;
  }

  close(origin: string, id: string): void {
    this.use(origin, id);
    this.#close(origin, id);
  }

  #close(origin: string, id: string): void {
    this.#host.close(id);
    this.#owned.get(origin)?.get(id)?.();
    this.#owned.get(origin)?.delete(id);
  }
}
