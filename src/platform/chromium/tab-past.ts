/**
 * The pages that a tab has been to and can go back to. The engine knows those since it started showing the tab. The ones from before the
 * tab slept or the program ended are only known here: going to one loads that single page, and the engine starts its own list again from
 * there.
 */
import { tabUrl } from '../../shared/history-url.ts';
import { fromEngineAddress } from '../../shared/own-address.ts';
import type { Past } from '../../shared/past.ts';

export type EngineEntry = { id: number; url: string };
/**
 * A step to an entry of the engine's history, or to a page that has to be loaded. With `around`, that page then becomes the engine's only
 * entry, and these are the addresses before and after it.
 */
export type Step = { id?: number; url: string; around?: { before: string[]; after: string[] } };

export class TabPast {
  #before: string[] = [];
  #entries: EngineEntry[] = [];
  #current = 0;
  #after: string[] = [];
  /** The position after all steps requested so far, across all entries. Steps may be requested faster than pages load. */
  #at = 0;
  /** The first entry that the current document has made. */
  #documentFrom = 0;
  /** Entries that sent the user on again when someone went back to them. Going back passes them by, or it would never lead out. */
  readonly #bouncing = new Set<number | undefined>();

  /** Adds the history of an earlier page of the tab. The engine may already have shown the new one. */
  remember({ entries, index }: Past): void {
    this.#before = entries.slice(0, index);
    this.#after = this.#entries.length > 1 ? [] : entries.slice(index + 1); // if the new page has already navigated, nothing is ahead of it
    this.#at = this.#before.length + this.#current;
  }

  get current(): EngineEntry | undefined {
    return this.#entries[this.#current];
  }

  get past(): Past {
    return { entries: this.#all(), index: this.#before.length + this.#current };
  }

  get around(): NonNullable<Step['around']> {
    const { entries, index } = this.past;
    return { before: entries.slice(0, index), after: entries.slice(index + 1) };
  }

  step(by: number): Step | null {
    const all = this.#all();
    const idAt = (position: number) => this.#entries[position - this.#before.length]?.id;
    let at = this.#at + by;
    if (by < 0) while (this.#bouncing.has(idAt(at))) at--;
    if (at < 0) at = this.#at + by; // there is no way out
    const url = all[at];
    if (url === undefined) return null;
    this.#at = at;
    const id = idAt(at);
    if (id !== undefined) return { id, url };
    return { url, around: { before: all.slice(0, this.#at), after: all.slice(this.#at + 1) } };
  }

  /** Whether the page that many steps away is missing in the engine's history. Another `length` than that of our copy means that it has changed. */
  isBeyond(by: number, length: number): boolean {
    const at = this.#current + by;
    return length === this.#entries.length && !this.#entries[at] && this.#all()[this.#before.length + at] !== undefined;
  }

  /** Returns to the page at `url`, as if the tab had never left it. */
  undo(url: string): Step {
    const all = this.#all();
    const at = this.past.index - (all[this.past.index - 1] === url ? 1 : 0); // otherwise the new page has replaced the previous one in the list
    const before = all.slice(0, at);
    return {
      id: at < this.past.index ? this.#entries[this.#current - 1]?.id : undefined,
      url,
      around: { before, after: [] },
    };
  }

  /**
   * Takes over the engine's current history. `bounces`: the page has moved on by itself right after the user had gone back to it. An
   * `untouched` document may have made many entries to hold its user, and all of them count.
   */
  arrived(
    entries: EngineEntry[],
    current: number,
    { sameDocument = false, bounces = false, untouched = false } = {},
  ): void {
    const left = this.#entries.length > 0 ? this.#at - this.#before.length : -1;
    const isNew = !this.#entries.some(({ id }) => id === entries[current]?.id);
    if (bounces && isNew && entries[left] && entries[left].id === this.#entries[left]?.id)
      for (const { id } of entries.slice(
        sameDocument && untouched ? Math.min(this.#documentFrom, left) : left,
        current,
      ))
        this.#bouncing.add(id);
    if (!sameDocument) this.#documentFrom = isNew ? Math.min(left + 1, current) : current;
    const isSame = (entry: EngineEntry, position: number) =>
      entry.id === this.#entries[position]?.id || (position === current && current === this.#current);
    const isNewBranch = this.#entries.length > 0 && (entries.length !== this.#entries.length || !entries.every(isSame));
    if (isNewBranch) this.#after = [];
    this.#settle(entries, current);
  }

  arrivedAlone(entry: EngineEntry, { before, after }: NonNullable<Step['around']>): void {
    this.#before = before;
    this.#after = after;
    this.#documentFrom = 0;
    this.#settle([entry], 0);
  }

  #settle(entries: EngineEntry[], current: number): void {
    this.#entries = entries;
    this.#current = current;
    this.#at = this.#before.length + current;
  }

  #all(): string[] {
    return [...this.#before, ...this.#entries.map(({ url }) => tabUrl(fromEngineAddress(url))), ...this.#after];
  }
}
