/**
 * Presses keys again that have arrived late in a page. Clicks that are older may still be on their way, because the engine asks the window's
 * own page who gets them (see `src/guest/late-keys.ts`).
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { TimedKey } from '../../shared/page-key.ts';
import type { EngineWindow } from './engine-window.ts';
import type { Page } from './page.ts';

/** How long a page that hangs over its keys may hold up what the user does next. */
const HEARD_MS = 1000;

export class LateKeys {
  /** By the window's own page: resolves once its clicks have arrived. */
  readonly #clicks = new WeakMap<Page, Promise<void>>();
  /** By the window's own page: resolves once the last key has been received. */
  readonly #last = new WeakMap<Page, Promise<void>>();

  /** Resolves once a document has received the key: the one that has the focus after the clicks and keys before it. */
  press(page: Page, key: TimedKey, isReleased: boolean): Promise<void> {
    const frame = frameOf(page);
    const clicks = this.#clicks.get(frame) ?? frame.hearClicks().finally(() => this.#clicks.delete(frame));
    this.#clicks.set(frame, clicks);
    const pressed = clicks.then(() => frame.pressNow(key, isReleased));
    const heard = clicks.then(() => Promise.race([pressed, delay(HEARD_MS, undefined, { ref: false })]));
    const ends = () => void (this.#last.get(frame) === heard && this.#last.delete(frame));
    this.#last.set(frame, heard);
    heard.then(ends, ends);
    return pressed;
  }

  /** Acts once the late keys of the page's window have been received: closing a page asks about what was typed. */
  inTurn(page: Page, act: () => void): void {
    const last = this.#last.get(frameOf(page));
    if (last) last.then(act, act);
    else act();
  }
}

const frameOf = (page: Page): Page => (page.window as EngineWindow | null)?.frame ?? page;
