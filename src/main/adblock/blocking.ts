/** Which sessions are filtered, with what, and how much was stopped. One switch for the whole process. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Session, Unlisten } from '../../platform/index.ts';
import type { AdAnswer, AdTraces } from '../../shared/ad-traces.ts';
import { replaceFile } from '../base/files.ts';
import { ulog } from '../base/ulog.ts';
import type { Shell } from '../shell/index.ts';
import type { Engine, RequestKind } from './engine.ts';
import { FilterLists } from './lists.ts';

type Filtered = { sparedSites: () => string[]; stop: Unlisten | null };

export class Blocking {
  readonly #shell: Shell;
  readonly #file: string;
  readonly #lists: FilterLists;
  readonly #sessions = new Map<Session, Filtered>();
  #engine: Engine | null = null;
  #wanted = false;
  #refreshing: Promise<void> | null = null;
  readonly #settled = Promise.withResolvers<void>();
  #blocked = 0;

  constructor(shell: Shell) {
    const folder = join(shell.userData, 'adblock');
    this.#shell = shell;
    this.#file = join(folder, 'rules.bin');
    this.#lists = new FilterLists(folder);
  }

  /** Resolves once rules are loaded, or once it is clear that there will be none. */
  get settled(): Promise<void> {
    return this.#settled.promise;
  }
  get enabled(): boolean {
    return this.#wanted;
  }
  get active(): boolean {
    return [...this.#sessions.values()].some(({ stop }) => stop !== null);
  }
  get blocked(): number {
    return this.#blocked;
  }

  /** Called by each new window. Resolves with whether filtering is active. */
  async start(enabled: boolean): Promise<boolean> {
    this.#wanted = enabled;
    if (this.#shell.env.QUIB_ADBLOCK_DEBUG === '1')
      Object.assign(globalThis, { __quibAdblockCount: () => this.blocked, __quibAdblockActive: () => this.active });
    if (enabled && !this.#engine)
      await readFile(this.#file)
        .then((bytes) => this.#use(bytes))
        .catch(() => {}); // none yet, or from another version
    this.#apply();
    if (enabled && this.#shell.env.QUIB_ADBLOCK_REFRESH !== '0') void this.#refresh();
    else this.#settled.resolve();
    return this.active;
  }

  switch(on: boolean): void {
    this.#wanted = on;
    if (on && !this.#engine) void this.#refresh();
    this.#apply();
  }

  attach(session: Session, sparedSites: () => string[]): void {
    if (this.#sessions.has(session)) return;
    this.#sessions.set(session, { sparedSites, stop: null });
    this.#apply();
  }

  detach(session: Session): void {
    this.#sessions.get(session)?.stop?.();
    this.#sessions.delete(session);
  }

  /** The user changed which sites are spared in this session. */
  sparedSitesChanged(session: Session): void {
    const filtered = this.#sessions.get(session);
    if (!filtered?.stop) return;
    const stop = filtered.stop;
    filtered.stop = null;
    this.#apply();
    stop();
  }

  /** Only web addresses are ever blocked. */
  wouldBlock(url: string, sourceUrl: string, kind: RequestKind = 'document'): boolean {
    if (!this.active || !this.#engine || !/^https?:/i.test(url)) return false;
    try {
      const blocks = this.#engine.blocks(url, sourceUrl, kind);
      if (blocks) this.count(1);
      return blocks;
    } catch {
      return false;
    }
  }

  /** What a page should hide. The first request comes without traces. */
  hidden(url: string, traces: AdTraces): AdAnswer {
    const engine = this.active ? this.#engine : null;
    if (!engine) return null;
    const isFirst = Object.values(traces).every((list) => list.length === 0);
    return {
      styles: engine.styles(url, isFirst ? undefined : traces),
      refused: traces.sources
        .filter((source) => engine.blocks(source.url, url, source.type))
        .map((source) => source.url),
    };
  }

  count(more: number): void {
    const before = this.#blocked;
    this.#blocked += more;
    if (this.#shell.env.QUIB_ADBLOCK_DEBUG === '1' && Math.floor(before / 100) < Math.floor(this.#blocked / 100))
      ulog('adblock', `blocked ${this.#blocked} requests`);
  }

  async #use(bytes: Uint8Array): Promise<void> {
    const { openEngine } = await import('./engine.ts');
    const engine = openEngine(bytes);
    const old = [...this.#sessions.values()].map(({ stop }) => stop);
    this.#engine = engine;
    for (const filtered of this.#sessions.values()) filtered.stop = null;
    this.#apply();
    for (const stop of old) stop?.(); // windows keep the old rules until they have the new ones
    this.#settled.resolve();
  }

  #apply(): void {
    const engine = this.#wanted ? this.#engine : null;
    for (const [session, filtered] of this.#sessions) {
      if (engine) filtered.stop ??= session.filterRequests('block-ads', [filtered.sparedSites()], engine.bytes);
      else {
        filtered.stop?.();
        filtered.stop = null;
      }
    }
  }

  /** Runs one refresh at a time; concurrent callers share the result. */
  #refresh(): Promise<void> {
    this.#refreshing ??= this.#fetchLists()
      .catch((error: Error) => console.error(`[adblock] refresh failed (blocking unchanged): ${error.message}`))
      .finally(() => {
        this.#refreshing = null;
        this.#settled.resolve();
      });
    return this.#refreshing;
  }

  async #fetchLists(): Promise<void> {
    const { adblockLists } = this.#shell.settings;
    // The service's own list is small and loads quickly. It is used until the large lists arrive, and alone when offline.
    const isFirst = !this.#engine;
    if (isFirst) {
      await this.#lists.update(adblockLists.slice(0, 1)).then(
        async () => this.#use(await this.#compile(adblockLists.slice(0, 1))),
        () => {}, // safe to ignore: all lists are fetched below
      );
    }
    const { hasNews, done } = await this.#lists.update(adblockLists);
    if (hasNews || isFirst) {
      const bytes = await this.#compile(adblockLists);
      await replaceFile(this.#file, bytes).then(done, (error: Error) =>
        console.error(`[adblock] could not cache engine: ${error.message}`),
      );
      await this.#use(bytes);
    } else await done();
    const sessions = [...this.#sessions.values()].filter(({ stop }) => stop !== null).length;
    ulog('adblock', `engine refreshed (blocking ${this.active ? 'active' : 'off'} in ${sessions} session(s))`);
  }

  async #compile(addresses: string[]): Promise<Uint8Array> {
    const { compile } = await import('./engine.ts');
    return await compile(await this.#lists.texts(addresses));
  }
}
