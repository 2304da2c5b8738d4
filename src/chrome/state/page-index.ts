/** Finds pages by their titles and addresses, and says how well each one matches. */
import { comparable } from '../../shared/comparable.ts';

export type Named = { title: string; url: string };
export type Match<Page> = { page: Page; score: number };

/** Separates texts. It can't be typed, so no match spans two texts. */
const END = '\0';
const HTTPS = comparable('https://');

/** Memoizes a function for each state of a list, since every key press asks about the same thousands of pages. */
export function oncePer<List extends object, Value>(make: (list: List) => Value): (list: List) => Value {
  const made = new WeakMap<List, Value>();
  return (list) => {
    let value = made.get(list);
    if (value === undefined) made.set(list, (value = make(list)));
    return value;
  };
}

const indexes = oncePer((pages: Named[]) => new PageIndex(pages));
export const indexOf = <Page extends Named>(pages: Page[]) => indexes(pages) as PageIndex<Page>;

/**
 * Keeps the titles and addresses of all pages in one string: the engine then searches thousands at once, and the first key costs no more
 * than later ones.
 */
export class PageIndex<Page extends Named> {
  readonly #pages: Page[];
  readonly #text: string;
  /** Where each page's title and address start. */
  readonly #titles: number[] = [];
  readonly #addresses: number[] = [];

  constructor(pages: Page[]) {
    this.#pages = pages;
    const texts: string[] = [];
    let length = 0;
    const add = (text: string, starts: number[]) => {
      texts.push(text);
      starts.push(length);
      length += text.length + END.length;
    };
    for (const { title, url } of pages) {
      add(comparable((title || url).trim()), this.#titles);
      add(comparable(url), this.#addresses);
    }
    this.#text = texts.join(END) + END;
  }

  /** The matching pages, in order. */
  *matches(query: string): Generator<Match<Page>, void, undefined> {
    const wanted = comparable(query.trim());
    for (let index = 0; index < this.#pages.length; index++) {
      const at = this.#text.indexOf(wanted, this.#titles[index]);
      if (at < 0) return;
      while (this.#titles[index + 1]! <= at) index++;
      yield { page: this.#pages[index]!, score: wanted ? this.#score(wanted, index, at) : 0 };
    }
  }

  #score(wanted: string, index: number, first: number): number {
    const text = this.#text;
    const address = this.#addresses[index]!;
    if (first === this.#titles[index]) return first + wanted.length === address - END.length ? 1000 : 850;
    if (
      text.startsWith(wanted, address) ||
      (text.startsWith(wanted, address + HTTPS.length) && text.startsWith(HTTPS, address))
    )
      return 760;
    if (first > address) return 400;
    if (/\s/.test(wanted)) return 520;
    for (let at = first; at >= 0 && at < address; at = text.indexOf(wanted, at + 1))
      if (/\s/.test(text.charAt(at - 1))) return 650;
    return 520;
  }
}
