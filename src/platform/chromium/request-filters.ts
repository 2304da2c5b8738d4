/** The filters that judge requests within the windows, so that no request has to wait for this process. */
import type { FilterOrder } from '../../shared/page-scripts.ts';
import type { Unlisten } from '../events.ts';
import type { AppServer } from './app-server.ts';
import type { Page } from './page.ts';
import type { Pages } from './pages.ts';

/** A script that switches one filter on or off in a window's page. */
type OrderText = (order: FilterOrder) => string;
type Lent = ReturnType<AppServer['lend']> & { users: number };

export class RequestFilters {
  readonly #pages: Pages;
  readonly #lend: AppServer['lend'];
  readonly #on = new Map<number, string>();
  /** Filters of several sessions share the same data, so a window loads it only once. */
  readonly #lent = new Map<Uint8Array, Lent>();
  #lastId = 0;

  constructor(pages: Pages, lend: AppServer['lend']) {
    this.#pages = pages;
    this.#lend = lend;
    pages.on('created', (contents) => {
      const page = contents as Page;
      if (!holdsPages(page)) return;
      page.on('committed', ({ sameDocument }) => {
        if (!sameDocument) for (const source of this.#on.values()) run(page, source);
      });
    });
  }

  /** The filters' scripts for a new window. It gets them before its first script, so not even its first page is missed. */
  get sources(): string[] {
    return [...this.#on.values()];
  }

  /** Adds a filter for the pages of a partition, or of all partitions if null. */
  add(partition: string | null, source: OrderText, data?: Uint8Array): Unlisten {
    const id = ++this.#lastId;
    const say = (text: string) => {
      for (const page of this.#pages.all()) if (holdsPages(page) && page.url) run(page, text);
    };
    const place = data ? this.#borrow(data) : '';
    const text = source({ id, partition, on: true, data: place });
    this.#on.set(id, text);
    say(text);
    return () => {
      if (!this.#on.delete(id)) return;
      say(source({ id, partition, on: false, data: place }));
      if (data) this.#return(data);
    };
  }

  #borrow(data: Uint8Array): string {
    const lent = this.#lent.get(data) ?? { ...this.#lend(data), users: 0 };
    lent.users++;
    this.#lent.set(data, lent);
    return lent.path;
  }

  #return(data: Uint8Array): void {
    const lent = this.#lent.get(data)!;
    if (--lent.users > 0) return;
    lent.takeBack();
    this.#lent.delete(data);
  }
}

/** Whether the page is a window's own, which embeds others. Hidden pages live in any window, whatever its session. */
const holdsPages = ({ kind }: Page): boolean => kind === 'chrome' || kind === 'small';

const run = (page: Page, source: string) => void page.run(`${source}; 0`).catch(() => {}); // closed meanwhile
