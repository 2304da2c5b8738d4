/**
 * Finds text in an open PDF. The engine has no search for embedded pages, but its viewer marks a text and scrolls to it when told the words
 * and those around them. So we search the file's text ourselves, and have the viewer show one match at a time.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { Send } from './connection.ts';
import { type Match, PdfText } from './pdf-text.ts';
import { askPdf, readPdf } from './pdf-viewer.ts';

/** How soon a viewer is asked again that is still loading its file. */
const LOADING_MS = 200;
const NOTHING: string[] = [];
const mark = (texts: string[]) => `(() => {
  const file = viewer.currentController;
  file.highlightTextFragments(${JSON.stringify(texts)});
  return file.getSelectedText().then(() => true); // answered once the text is marked
})()`;

export class PdfSearch {
  /** The frames of the viewer. */
  readonly #frames: () => Send[];
  readonly #gone: AbortSignal;
  #reading: Promise<string | null> | null = null;
  #text: PdfText | null = null;
  #matches: Match[] = [];
  #shown: Match | null = null;
  /** The match that was shown last, and how far the file was scrolled when it no longer was. */
  #near = { start: 0, scrolled: 0 };
  #toMark = NOTHING;
  #marked = NOTHING;
  #isBusy = false;

  constructor(frames: () => Send[], gone: AbortSignal) {
    this.#frames = frames;
    this.#gone = gone;
  }

  /** Resolves once the viewer has loaded the file. Null if the search has been canceled. */
  async find(wanted: string, isWanted: () => boolean): Promise<{ count: number; first: number } | null> {
    while (!this.#text) {
      this.#reading ??= readPdf(this.#frames()).finally(() => (this.#reading = null));
      const text = await this.#reading;
      if (text === null) await wait(LOADING_MS);
      else this.#text ??= new PdfText(text);
      if (!isWanted() || this.#gone.aborted) return null;
    }
    const from = this.#shown?.start ?? (await this.#textInView(this.#text));
    if (!isWanted()) return null;
    this.#matches = this.#text.find(wanted);
    const count = this.#matches.length;
    let first = Math.max(
      this.#matches.findIndex(({ start }) => start >= from),
      0,
    );
    for (let left = count; left > 0 && !this.canShow(first); left--) first = (first + 1) % count;
    return { count, first };
  }

  /** False if the viewer can't tell the match from an earlier one. */
  canShow(index: number): boolean {
    return this.#describe(index).length > 0;
  }

  /** Null shows none. In long files each match takes the viewer a moment, and only the last one that was requested counts. */
  async show(index: number | null): Promise<void> {
    const before = this.#shown;
    this.#shown = index === null ? null : (this.#matches[index] ?? null);
    this.#toMark = index === null ? NOTHING : this.#describe(index);
    if (before && !this.#shown) this.#near = { start: before.start, scrolled: await this.#scrolled() };
    if (this.#isBusy) return;
    this.#isBusy = true;
    while (this.#marked !== this.#toMark && !this.#gone.aborted) {
      this.#marked = this.#toMark;
      await askPdf(this.#frames(), mark(this.#marked));
    }
    this.#isBusy = false;
  }

  #describe(index: number): string[] {
    const match = this.#matches[index];
    return match && this.#text ? this.#text.describe(match) : NOTHING;
  }

  /** Roughly, since the viewer does not tell where a page's text begins; exactly if the user has not scrolled since the last match. */
  async #textInView({ length }: PdfText): Promise<number> {
    const scrolled = await this.#scrolled();
    return this.#near.start + (scrolled - this.#near.scrolled) * length;
  }

  async #scrolled(): Promise<number> {
    const place = 'viewer.viewport.position.y / viewer.viewport.contentSize.height';
    return (await askPdf<number>(this.#frames(), place)) ?? 0;
  }
}
