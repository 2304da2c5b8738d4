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

  /** Asks for the pages of these tabs to be kept, before the tabs go. */
  want(tabIds: string[]): void {
    for (const id of tabIds) this.#wanted.add(id);
  }

  /** Keeps the page of a closed tab. False for a page that would be the same when loaded anew, which is not worth keeping. */
  add(tabId: string, held: Held): boolean {
    const { page } = held;
    if (!this.#wanted.has(tabId) || page.hangs || !page.mayObject) return false;
    this.#held.set(tabId, held);
    page.view.rest(true);
    // Closing the tab of a call hangs up. A film ends with its tab too, unless something written in the page would go with it.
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

  /** Hands over the page of a tab that is there again. */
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
