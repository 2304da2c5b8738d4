/**
 * Where the user wants to type: in a half of a split view, or in a field of the frame. Only the user decides that, with a click, a key or a
 * command, and the last one counts, even if we hear of an earlier one later. That a page has the keyboard doesn't mean that the user wants
 * it there: Chromium 156 answers each click outside the page in use with several moves of the keyboard. On a busy machine they cross, and
 * the last one may lead back to where the user came from. Then we undo it.
 */
import { pastTime, sharedTime } from '../../../shared/press-time.ts';
import { dockOf, selectTab } from '../../state/app-model.ts';
import type { ChromeStore } from '../../state/store.ts';
import type { TabPage } from '../tab-page.ts';
import { noteLate, takeTypedSince } from './overtaken-click.ts';
import { passToPage, takesKeyboard } from './page-to-come.ts';

type Options = {
  store: ChromeStore;
  of(tabId: string): TabPage | undefined;
  /** Gives the keyboard to the half in use, unless something in the frame has it. `from`: the tab that has it now. */
  give(from: string | null): void;
};

/** After this time, a page without a click has the keyboard from a screen reader, and not from the engine's answer to the last click. */
const SETTLING_MS = 5000;

export class ChosenPlace {
  readonly #options: Options;
  readonly #listeners = new AbortController();
  /** When the user chose, by `sharedTime`. */
  #at = 0;
  /** The field of the frame that the user has clicked, until they do anything but write there. */
  #field: HTMLElement | null = null;

  constructor(options: Options) {
    this.#options = options;
    const first = { capture: true, signal: this.#listeners.signal };
    addEventListener('pointerdown', this.#hearPress, first);
    addEventListener('keydown', this.#hearKey, first);
    for (const type of ['focus', 'blur']) addEventListener(type, () => setTimeout(this.#look), first);
  }

  end(): void {
    this.#listeners.abort();
  }

  /** The user has gone elsewhere, such as to a new tab. */
  leave(at: number): void {
    this.#at = Math.max(pastTime(this.#at), at);
    this.#field = null;
  }

  /** The user has clicked in a tab's page, or moved there with a key. */
  choose(tabId: string | null, at: number): void {
    if (at < pastTime(this.#at)) return; // they have since gone on
    this.leave(at);
    this.#select(tabId);
    const page = this.#options.of(tabId ?? '');
    const typed = page ? takeTypedSince(at) : [];
    if (page && typed.length > 0) void takesKeyboard(page.front).then(() => passToPage(typed));
  }

  /** A tab's page has the keyboard. */
  async came(tabId: string, at: number): Promise<void> {
    const page = this.#options.of(tabId);
    const isAstray = () => this.#isOther(tabId) || this.#field !== null;
    if (!page || !isAstray()) return;
    if (at > pastTime(this.#at) + SETTLING_MS) return this.#select(tabId);
    await page.front.run('0').catch(() => {}); // a click is reported right after the move that it causes
    if (isAstray()) this.#takeBack();
  }

  readonly #hearPress = ({ target, timeStamp }: PointerEvent): void => {
    if (!(target instanceof Element)) return;
    this.leave(sharedTime(timeStamp));
    this.#field = target.closest<HTMLElement>('input, textarea, [contenteditable]');
    // Questions and popups lie over their page and belong to its half.
    this.#select(tabOf(target));
  };

  readonly #hearKey = (event: KeyboardEvent): void => {
    const { target, key, ctrlKey, altKey, metaKey } = event;
    noteLate(event);
    if (key.length > 1 || ctrlKey || altKey || metaKey) this.#field = null;
    // The Tab key may have led to a question over the other half. A page's own element only says where the engine has left the keyboard.
    if (target instanceof Element && target.localName !== 'controlledframe') this.#select(tabOf(target));
  };

  /** If keys come to the frame although a page seems to have them, moves of the keyboard have crossed. */
  readonly #look = async (): Promise<void> => {
    const { activeElement: focused } = document;
    const tabId = tabOf(focused);
    const isAstray = () =>
      document.hasFocus() &&
      document.activeElement === focused &&
      focused?.localName === 'controlledframe' &&
      (this.#field !== null || this.#isOther(tabId));
    if (!isAstray()) return;
    await this.#options.of(tabId ?? '')?.view.answers(); // during every move, it looks like that for a moment
    if (isAstray()) this.#takeBack();
  };

  #takeBack(): void {
    if (this.#field?.checkVisibility()) return this.#field.focus();
    this.#field = null;
    this.#options.give(tabOf(document.activeElement));
  }

  /** Whether the tab is in the half that is not in use. */
  #isOther(tabId: string | null): boolean {
    const { activeTabId, split } = this.#options.store.getState();
    return tabId !== null && tabId !== activeTabId && (tabId === split?.left || tabId === split?.right);
  }

  #select(tabId: string | null): void {
    const { store } = this.#options;
    if (tabId !== null && this.#isOther(tabId)) store.dispatch(selectTab(dockOf(store.getState()), tabId));
  }
}

const tabOf = (element: Element | null): string | null =>
  element?.closest<HTMLElement>('[data-tab-frame]')?.dataset.tabFrame ?? null;
