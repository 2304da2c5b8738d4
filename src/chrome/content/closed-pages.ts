/**
 * Pages of tabs that were just closed. As long as the tab can still be brought back, its page stays alive out of sight, as the user left
 * it.
 */
import { ask } from '../host/vantle.ts';
import type { TabPage } from './tab-page.ts';

export class ClosedPages<Held extends { page: TabPage }> {
  readonly #wanted = new Set<string>();
  readonly #held = new Map<string, Held>();
  readonly #end: (held: Held) => void;

  constructor(end: (held: Held) => void) {
    this.#end = end;
  }

  /** Call this before these tabs close, to keep their pages. */
  want(tabIds: string[]): void {
    for (const id of tabIds) this.#wanted.add(id);
  }

  /** Keeps the page of a closed tab. False for a page that a reload would restore completely, which is not worth keeping. */
  add(tabId: string, held: Held): boolean {
    const { page } = held;
    if (!this.#wanted.has(tabId) || page.hangs || !page.mayObject) return false;
    this.#held.set(tabId, held);
    page.view.rest(true);
    // Closing a tab hangs up its call. It also ends a video, unless that would lose text written in the page.
    void ask('pages-at-work').then((atWork) => {
      const ends = page.isAmong((page.written ? atWork?.live : atWork?.all) ?? []);
      if (ends && this.#held.get(tabId) === held) this.end([tabId]);
    });
    return true;
  }

  wants(tabId: string): boolean {
    return this.#wanted.has(tabId);
  }

  has(tabId: string): boolean {
    return this.#held.has(tabId);
  }

  get(tabId: string): Held | undefined {
    return this.#held.get(tabId);
  }

  /** Returns the kept page of a reopened tab. */
  take(tabId: string): Held | undefined {
    const held = this.#forget(tabId);
    held?.page.view.rest(false);
    return held;
  }

  end(tabIds = [...this.#held.keys()]): void {
    for (const id of tabIds) {
      const held = this.#forget(id);
      if (held) this.#end(held);
    }
  }

  #forget(tabId: string): Held | undefined {
    const held = this.#held.get(tabId);
    this.#held.delete(tabId);
    this.#wanted.delete(tabId);
    return held;
  }
}
