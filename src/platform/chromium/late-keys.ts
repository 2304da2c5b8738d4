/**
 * Presses keys again that have arrived late in a page. Clicks that are older may still be on their way, because the engine asks the window's
 * own page who gets them (see `src/guest/late-keys.ts`).
 */
import type { TimedKey } from '../../shared/page-key.ts';
import type { EngineWindow } from './engine-window.ts';
import type { Page } from './page.ts';

export class LateKeys {
  /** By the window's own page: resolves once its clicks have arrived. */
  readonly #clicks = new WeakMap<Page, Promise<void>>();

  /** Resolves once a document has received the key: the one that has the focus after the clicks and keys before it. */
  press(page: Page, key: TimedKey, isReleased: boolean): Promise<void> {
    const frame = frameOf(page);
    const clicks = this.#clicks.get(frame) ?? frame.hearClicks().finally(() => this.#clicks.delete(frame));
    this.#clicks.set(frame, clicks);
    return clicks.then(() => frame.pressNow(key, isReleased));
  }

  /** Acts after the late keys of the page's window. */
  inTurn(page: Page, act: () => void): void {
    const clicks = this.#clicks.get(frameOf(page));
    if (clicks) clicks.then(act, act);
    else act();
  }
}

const frameOf = (page: Page): Page => (page.window as EngineWindow | null)?.frame ?? page;
