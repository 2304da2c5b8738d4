/**
 * Whether pages can be left: for another address, for sleep, or for good. Pages that have something to lose are asked, and so is the
 * user.
 */
import { paneOf } from '../../shared/split.ts';
import { ask } from '../host/vantle.ts';
import { dockOf, selectTab } from '../state/app-model.ts';
import { say } from '../state/command.ts';
import type { ChromeStore } from '../state/store.ts';
import type { KeyboardTurn } from './keyboard/turn.ts';
import { isAskedToLeave } from './page-dialog.ts';
import type { End } from './page-work.ts';
import type { TabPage } from './tab-page.ts';

type Pages = { store: ChromeStore; keyboard: KeyboardTurn; of(tabId: string): TabPage | undefined };

/** How long a page may take to respond before others are asked first. */
const PROMPT_MS = 300;

export class Leaving {
  readonly #pages: Pages;

  constructor(pages: Pages) {
    this.#pages = pages;
  }

  /** Navigates the page, after a question if needed. The page first receives what was typed for it, unless an address was typed since. */
  leave(page: TabPage, way: string | number | null, go: () => void): void {
    const leave = () => page.leave(way, go, (may) => this.#pages.keyboard.answered(page, may));
    const given = typeof way === 'string' ? null : this.#pages.keyboard.giveAll(page);
    if (given) void given.then(leave);
    else leave();
  }

  mayClose(tabIds: string[], end: End = 'tab', asking = () => {}): Promise<boolean> | null {
    const { store } = this.#pages;
    const show = ({ tabId }: TabPage) => {
      asking();
      store.dispatch(selectTab(dockOf(store.getState()), tabId));
    };
    // Closing a tab again answers its question, since the tab can be brought back. A window can't, and its key may just be held down.
    const asked = tabIds.map((id) => this.#pages.of(id)).find((page) => page && isAskedToLeave(page.frame));
    if (asked && end !== 'tab') {
      show(asked);
      return Promise.resolve(false);
    }
    const pages = tabIds.flatMap((id) => {
      const page = this.#pages.of(id);
      const given = page ? this.#pages.keyboard.giveAll(page) : null;
      return page && (given || page.mayObject) ? { page, given } : [];
    });
    if (pages.length === 0) return null;
    return (async () => {
      for (const { page, given } of await busyLast(pages)) {
        await given;
        if (!(await page.mayEnd(() => show(page), end))) return false;
      }
      return true;
    })();
  }

  /**
   * Returns the tabs that stay awake. If the user chose a single tab, they are asked about it. Of several tabs, visible ones and those with
   * something to lose stay awake.
   */
  keepAwake(tabIds: string[]): Promise<string[]> | null {
    const { store } = this.#pages;
    const pages = tabIds.flatMap((id) => this.#pages.of(id) ?? []);
    if (pages.length === 0) return null;
    return (async () => {
      const atWork = (await ask('pages-at-work'))?.all ?? [];
      const isInUse = (page: TabPage) =>
        page.floats || page.isAmong(atWork) || paneOf(store.getState(), page.tabId) !== null;
      if (tabIds.length > 1) {
        const stay = await Promise.all(pages.map(async (page) => isInUse(page) || (await page.hasWork())));
        return pages.filter((_, index) => stay[index]).map(({ tabId }) => tabId);
      }
      if (pages.some(isInUse)) {
        say('stays-awake', 'The tab stays awake', 'It is visible, playing something, or busy.');
        return tabIds;
      }
      const before = store.getState().activeTabId;
      if ((await this.mayClose(tabIds, 'sleep')) === false) return tabIds;
      if (before) store.dispatch((state) => selectTab(dockOf(state), before)); // the question has made the other tab active
      return [];
    })();
  }
}

/** A busy page takes seconds to say what it would lose. Meanwhile, the user can decide about the others. */
async function busyLast<Asked extends { page: TabPage }>(pages: Asked[]): Promise<Asked[]> {
  if (pages.length === 1) return pages;
  const late = new Promise<false>((resolve) => setTimeout(resolve, PROMPT_MS, false));
  const arePrompt = await Promise.all(pages.map(({ page }) => Promise.race([page.responds(), late])));
  return [...pages.filter((_, at) => arePrompt[at]), ...pages.filter((_, at) => !arePrompt[at])];
}
