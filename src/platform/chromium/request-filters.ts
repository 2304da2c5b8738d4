/** The filters that judge requests within the windows, so that no request has to wait for this process. */
import type { FilterOrder } from '../../shared/page-scripts.ts';
import type { Unlisten } from '../events.ts';
import type { Page } from './page.ts';
import type { Pages } from './pages.ts';

/** Switches one filter on or off in a window's page. */
type OrderText = (order: FilterOrder) => string;

export class RequestFilters {
  readonly #pages: Pages;
  readonly #on = new Map<number, string>();
  #lastId = 0;

  constructor(pages: Pages) {
    this.#pages = pages;
    pages.on('created', (contents) => {
      const page = contents as Page;
      if (!holdsPages(page)) return;
      page.on('committed', ({ sameDocument }) => {
        if (!sameDocument) for (const source of this.#on.values()) run(page, source);
      });
    });
  }

  /** For a new window before its first script, so that not even its first page slips through. */
  get sources(): string[] {
    return [...this.#on.values()];
  }

  /** Without a partition for the pages of all. */
  add(partition: string | null, source: OrderText): Unlisten {
    const id = ++this.#lastId;
    const say = (text: string) => {
      for (const page of this.#pages.all()) if (holdsPages(page) && page.url) run(page, text);
    };
    const text = source({ id, partition, on: true });
    this.#on.set(id, text);
    say(text);
    return () => {
      if (this.#on.delete(id)) say(source({ id, partition, on: false }));
    };
  }
}

/** A window's own page. Pages that nobody sees live in any of them, whosever window it is. */
const holdsPages = ({ kind }: Page): boolean => kind === 'chrome' || kind === 'small';

const run = (page: Page, source: string) => void page.run(`${source}; 0`).catch(() => {}); // closed meanwhile
