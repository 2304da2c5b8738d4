/** The text of a PDF, and how the engine's viewer is told a place in it. */
import { comparable, originalPlaces, wordsToFind } from '../../shared/comparable.ts';

/** A part of the comparable text. */
export type Match = { start: number; end: number };

/** How many letters around a match tell it from others, at first and at most. */
const [FEW, MANY] = [16, 2048];

export class PdfText {
  readonly #lines: string[];
  /** Where each line begins in the comparable text. */
  readonly #starts: number[] = [];
  /** Line breaks are spaces here, as for the viewer. */
  readonly #all: string;

  constructor(text: string) {
    this.#lines = text.split(/\r?\n/);
    let length = 0;
    const lines = this.#lines.map((line) => {
      const letters = comparable(line);
      this.#starts.push(length);
      length += letters.length + 1;
      return letters;
    });
    this.#all = lines.join(' ');
  }

  get length(): number {
    return this.#all.length;
  }

  find(wanted: string): Match[] {
    const words = wordsToFind(wanted);
    if (!words) return [];
    return Array.from(this.#all.matchAll(words), ({ 0: { length }, index }) => ({ start: index, end: index + length }));
  }

  /**
   * The match with as many letters around it as tell it from earlier ones: the viewer takes the first place that fits. It looks at each page
   * alone, and a new page may begin with any line. If the match's own lines don't suffice, those before or those after it are on its page.
   * Empty if the match can't be told from an earlier one.
   */
  describe({ start, end }: Match): string[] {
    const line = this.#lineAt(start);
    const lineStart = this.#starts[line]!;
    const lineEnd = (this.#starts[this.#lineAt(end - 1) + 1] ?? this.length + 1) - 1;
    const within = this.#tellApart(start, end, lineStart, lineEnd);
    if (within) return [within];
    return [this.#tellApart(start, end, 0, end), this.#tellApart(start, end, start, this.length)].filter(
      (text) => text !== null,
    );
  }

  #tellApart(start: number, end: number, first: number, last: number): string | null {
    for (let around = FEW; around <= MANY; around *= 2) {
      const from = Math.max(first, start - around);
      const to = Math.min(last, end + around);
      if (this.#all.indexOf(this.#all.slice(from, to)) === from) {
        const [before, after] = [this.#original(from, start), this.#original(end, to)];
        return `${before && `${before}-,`}${this.#original(start, end)}${after && `,-${after}`}`;
      }
      if (from === first && to === last) break;
    }
    return null;
  }

  /** In the form of an address that leads to a text, where hyphens and commas have a meaning. */
  #original(from: number, to: number): string {
    if (from === to) return '';
    const parts: string[] = [];
    for (let line = this.#lineAt(from); line < this.#lines.length && this.#starts[line]! <= to; line++) {
      const text = this.#lines[line]!;
      const { starts, ends } = originalPlaces(text);
      const [first, end] = [from - this.#starts[line]!, to - this.#starts[line]!];
      parts.push(text.slice(starts[Math.max(first, 0)] ?? text.length, end > 0 ? (ends[end - 1] ?? text.length) : 0));
    }
    return encodeURIComponent(parts.join(' ').toWellFormed()).replaceAll('-', '%2D');
  }

  #lineAt(place: number): number {
    let [low, high] = [0, this.#starts.length - 1];
    while (low < high) {
      const middle = Math.ceil((low + high) / 2);
      if (this.#starts[middle]! <= place) low = middle;
      else high = middle - 1;
    }
    return low;
  }
}
