/** What the inspector knows about one tab's page, kept while the panel is open. */
import { createContext, useContext, useEffect, useState, useSyncExternalStore } from 'react';
import type { RefusalCode } from '../../../shared/calls/declared.ts';
import type { ConsoleEntry, Evaluated, NetworkEntry } from '../../../shared/inspected.ts';

const MOST = 3000;

/** A message from the page, something that was typed, or its result. */
export type Line = { key: string; document: number } & (
  | { entry: ConsoleEntry }
  | { typed: string }
  | { result: Evaluated }
);

export class SeenPage {
  readonly tabId: string;
  /** The console's lines. Like `requests`, this is a new list whenever something was added. */
  lines: Line[] = [];
  requests: NetworkEntry[] = [];
  /** The number of the document that the tab shows. Lines from earlier documents stay available. */
  document = 0;
  /** How many lines the page itself has cleared from its console. */
  cleared = 0;
  /** Counts changes to the document. */
  changes = 0;
  picked: number | null = null;
  isPicking = false;
  /** The name of the chosen network speed. */
  speed = 'online';
  isCacheOff = false;
  readonly #listeners = new Set<() => void>();
  readonly #requests = new Map<string, NetworkEntry>();
  #newLines: Line[] = [];
  #frame = 0;
  #lastTyped = 0;
  #version = 0;

  constructor(tabId: string) {
    this.tabId = tabId;
  }

  ask<Answer>(request: string, more: Record<string, unknown> = {}): Promise<Answer> {
    return vantle.inspect
      .invoke(`inspect.${request}`, { targetId: this.tabId, ...more })
      .catch((error: Error & { code?: string }) => {
        throw error.code === ('gone' satisfies RefusalCode)
          ? new Error('There is no page in this tab right now.')
          : error;
      }) as Promise<Answer>;
  }

  /** Follows the page until the returned function is called. */
  watch(): () => void {
    const { subscribe } = vantle.inspect;
    const ends = [
      subscribe(`inspect.console:${this.tabId}`, (entry: ConsoleEntry) => {
        if (entry.level === 'page') {
          this.document = entry.document;
          this.changes++;
        }
        if (entry.level === 'clear') this.cleared = this.lines.length + this.#newLines.length;
        else this.#add({ key: `m${entry.seq}`, document: entry.document, entry });
        this.#changed();
      }),
      subscribe(`inspect.network:${this.tabId}`, (entry: NetworkEntry) => {
        this.#requests.set(entry.id, entry);
        this.#changed();
      }),
      subscribe(`inspect.changed:${this.tabId}`, () => {
        this.changes++;
        this.#changed();
      }),
      subscribe(`inspect.picked:${this.tabId}`, ({ nodeId }: { nodeId: number }) => {
        [this.picked, this.isPicking] = [nodeId, false];
        this.#changed();
      }),
    ];
    return () => {
      cancelAnimationFrame(this.#frame);
      this.#frame = 0;
      for (const end of ends) end();
    };
  }

  async evaluate(expression: string): Promise<void> {
    const { document } = this;
    this.#add({ key: `t${++this.#lastTyped}`, document, typed: expression });
    this.#changed();
    const key = `r${this.#lastTyped}`;
    const result = await this.ask<Evaluated>('eval', { expression, awaitPromise: true, replMode: true }).catch(
      (error: Error): Evaluated => ({ value: { type: 'error', text: error.message }, threw: true }),
    );
    this.#add({ key, document, result });
    this.#changed();
  }

  clearLines(): void {
    this.lines = [];
    this.cleared = 0;
    this.#changed();
  }

  clearRequests(): void {
    this.#requests.clear();
    this.#changed();
  }

  pick(isPicking: boolean): void {
    this.isPicking = isPicking;
    this.#changed();
    this.ask('picker.set', { enabled: isPicking }).catch(() => {
      this.isPicking = false;
      this.#changed();
    });
  }

  setSpeed(speed: string): void {
    this.speed = speed;
    this.#changed();
    this.ask('setThrottle', { profile: speed }).catch(() => {}); // the page went away
  }

  setCacheOff(isCacheOff: boolean): void {
    this.isCacheOff = isCacheOff;
    this.#changed();
    this.ask('network.setCacheDisabled', { disabled: isCacheOff }).catch(() => {}); // the page went away
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };
  readonly version = (): number => this.#version;

  #add(line: Line): void {
    this.#newLines.push(line);
  }

  /** Notifies the views once per animation frame, since a loading page reports a lot at once. */
  #changed(): void {
    this.#frame ||= requestAnimationFrame(() => {
      this.#frame = 0;
      if (this.#newLines.length) {
        const all = [...this.lines, ...this.#newLines];
        const gone = Math.max(0, all.length - MOST);
        this.lines = gone ? all.slice(gone) : all;
        this.cleared = Math.max(0, this.cleared - gone);
        this.#newLines = [];
      }
      this.requests = [...this.#requests.values()];
      this.#version++;
      for (const listener of [...this.#listeners]) listener();
    });
  }
}

const PageCtx = createContext<SeenPage | null>(null);
export const SeenPageProvider = PageCtx.Provider;

/** The inspected page. The caller renders again whenever the page reports something. */
export function useSeenPage(): SeenPage {
  const page = useContext(PageCtx)!;
  useSyncExternalStore(page.subscribe, page.version);
  return page;
}

/** Watches the tab's page while the caller is mounted. */
export function useWatchedPage(tabId: string): SeenPage {
  const [page] = useState(() => new SeenPage(tabId));
  useEffect(() => page.watch(), [page]);
  return page;
}
