import type { TimedKey } from '../../shared/page-key.ts';
import type { FrameRecord } from './frames.ts';
import type { Page } from './page.ts';

type Frame = Pick<FrameRecord, 'id' | 'top'>;
type KeyPage = Pick<Page, 'sendTo' | 'press' | 'frameSwappedAt'>;

/** From a page's return until the engine has moved the keyboard to its top document. On a busy machine that takes long. */
const RETURN_MS = 2000;

/**
 * Remembers in which frame of a page somebody types. When the page gets the keyboard back, the engine gives it to that frame and then to
 * the top document, and sometimes it does the latter while the page is being left, or when another site's frame arrives in it (Chromium
 * 156). So an editor in a frame would lose it with each change of tabs.
 */
export class FrameKeyboard {
  readonly #frames = new WeakMap<KeyPage, string>();
  #last: KeyPage | null = null;
  #backAt = -RETURN_MS;
  /** The user's last press leads away from the page: whatever moves the keyboard within it now, they do not. */
  #isLeaving = false;
  /** The frame that was told to take the keyboard again, and what was typed before it had done so. */
  #owed: { page: KeyPage; frame: string; since: number; keys: TimedKey[]; isThere: boolean } | null = null;

  came(page: KeyPage, { id, top }: Frame): void {
    const now = performance.now();
    if (this.#last !== page) {
      this.#last = page;
      this.#backAt = now;
      this.#isLeaving = false;
    }
    const before = this.#frames.get(page);
    if (top && before && before !== id) {
      this.#owed = null;
      if (this.#isLeaving) return;
      if (now - Math.max(this.#backAt, page.frameSwappedAt) < RETURN_MS) {
        page.frameSwappedAt = -RETURN_MS;
        this.#backAt = -RETURN_MS; // it does so once, and who goes there next means it
        this.#owed = { page, frame: before, since: now, keys: [], isThere: false };
        return page.sendTo(before, 'quib:focus-again');
      }
    }
    this.#frames.set(page, id);
    const owed = this.#owedIn(page);
    if (owed?.frame !== id) this.#owed = null;
    else {
      owed.isThere = true;
      for (const key of owed.keys.splice(0)) page.press(key);
    }
  }

  /**
   * The keyboard has left the window's own page. The frame there gives it to a visited page more than once, since the engine may be late,
   * and so takes it away for a moment of which we hear nothing else.
   */
  leftWindow(frame: KeyPage): void {
    if (frame !== this.#last) this.#backAt = performance.now();
  }

  /** The Tab key may lead out of the frame, and who presses it means that. */
  tabbed(page: KeyPage): void {
    this.#backAt = -RETURN_MS;
    page.frameSwappedAt = -RETURN_MS;
  }

  /** The user has pressed in a page. We hear of the press before the focus that it brings. */
  pressed(page: KeyPage, { id }: Frame): void {
    this.#isLeaving = page !== this.#last;
    this.#backAt = -RETURN_MS;
    this.#owed = null;
    this.#frames.set(page, id);
  }

  /** The user has pressed a shortcut after which they mean another place than this page. */
  leaves(page: KeyPage): void {
    if (page === this.#last) this.#isLeaving = true;
  }

  /** A key came to a top document that has no field for it. It is the frame's if that was about to get the keyboard. */
  strayed(page: KeyPage, key: TimedKey): void {
    const owed = this.#owedIn(page);
    if (owed?.isThere) page.press(key);
    else owed?.keys.push(key);
  }

  /** A frame that does not take the keyboard may be gone, and nothing is kept for it. */
  #owedIn(page: KeyPage) {
    if (this.#owed && performance.now() - this.#owed.since > RETURN_MS) this.#owed = null;
    return this.#owed?.page === page ? this.#owed : null;
  }
}
