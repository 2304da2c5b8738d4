/** Finds text in the article for the find bar, because the page below the article is hidden. */
import type { FindOptions } from '../state/refs.ts';
import { domPos, extractText, nearestScrollDelta } from './text-map.ts';

const FOUND = 'reader-found';
const CURRENT = 'reader-found-now';

/**
 * Holds the matches of the last search and the index of the current one. A new search replaces
 * both, stepping only moves the index.
 */
export class ArticleFind {
  readonly #view: HTMLElement;
  #ranges: Range[] = [];
  #at = 0;

  constructor(view: HTMLElement) {
    this.#view = view;
  }

  /** Goes to the next or previous match. False if there is none. */
  find(text: string, { forward, findNext }: FindOptions): boolean {
    // The index may leave the list here, and #show wraps it: with 3 matches, going back from 0
    // gives (-1 + 3) % 3 = 2.
    if (findNext && this.#ranges.length > 0) this.#at += forward ? 1 : -1;
    else {
      this.#ranges = rangesOf(this.#view, text);
      // Starts at the first match that reaches below the top of the view; if there is none,
      // findIndex gives -1 and the first match is taken.
      this.#at = Math.max(
        0,
        this.#ranges.findIndex((range) => range.getBoundingClientRect().bottom > this.#top()),
      );
    }
    this.#show();
    return this.#ranges.length > 0;
  }

  stop(): void {
    this.#ranges = [];
    this.#show();
  }

  #show(): void {
    CSS.highlights.delete(FOUND);
    CSS.highlights.delete(CURRENT);
    if (this.#ranges.length === 0) return;
    this.#at = (this.#at + this.#ranges.length) % this.#ranges.length;
    const current = this.#ranges[this.#at]!;
    const mark = new Highlight(current);
    // The current match is in both highlights, so its own needs the higher priority to show on
    // top.
    mark.priority = 1;
    CSS.highlights.set(FOUND, new Highlight(...this.#ranges));
    CSS.highlights.set(CURRENT, mark);
    this.#view.scrollTop += nearestScrollDelta(current.getBoundingClientRect(), this.#view.getBoundingClientRect());
  }

  #top = (): number => this.#view.getBoundingClientRect().top;
}

function rangesOf(view: HTMLElement, wanted: string): Range[] {
  const map = extractText(view);
  // Escaping comes first, or it would also escape the added \s+, which lets a space match a line
  // break.
  const pattern = new RegExp(wanted.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&').replace(/\s+/g, '\\s+'), 'giu');
  return [...map.text.matchAll(pattern)].map(({ index, 0: { length } }) => {
    const range = new Range();
    const start = domPos(map, index)!;
    // Looks up the last character, because the position after it may lie in another node: 3
    // characters at index 10 give 10 and 12.
    const last = domPos(map, index + length - 1)!;
    range.setStart(start.node, start.offset);
    range.setEnd(last.node, last.offset + 1);
    return range;
  });
}
