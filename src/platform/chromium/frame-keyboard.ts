import type { TimedKey } from '../../shared/page-key.ts';
import type { FrameRecord } from './frames.ts';
import type { Page } from './page.ts';

type Frame = Pick<FrameRecord, 'id' | 'top'>;
type KeyPage = Pick<Page, 'sendTo' | 'press' | 'frameSwappedAt'>;

/** How long after the page's return the engine may take to move the focus to its top document. On a busy machine that takes a while. */
const RETURN_MS = 2000;
/** How long after a focus change the click that caused it may be reported, by a frame in another process. */
const CLICK_MS = 100;

/**
 * Remembers which frame of a page the user types in. When the page regains the focus, the engine gives it to that frame and then to the top
 * document. Sometimes it does the latter while the page is being left, or when a cross-site frame arrives in it (Chromium 156). An editor
 * in a frame would thus lose the focus with each tab switch.
 */
export class FrameKeyboard {
  readonly #frames = new WeakMap<KeyPage, string>();
  #last: KeyPage | null = null;
  #backAt = -RETURN_MS;
  /** Set if the user's last click or key press leads away from the page: focus changes within it are then not the user's doing. */
  #isLeaving = false;
  /** The frame that was told to take the focus again, and the keys pressed before it had done so. */
  #owed: { page: KeyPage; frame: string; since: number; keys: TimedKey[]; isThere: boolean } | null = null;
  #telling: NodeJS.Timeout | undefined;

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
        this.#backAt = -RETURN_MS; // the engine does it once, so a second time it is the user
        this.#owed = { page, frame: before, since: now, keys: [], isThere: false };
        clearTimeout(this.#telling);
        this.#telling = setTimeout(() => page.sendTo(before, 'quib:focus-again'), CLICK_MS);
        return;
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
   * The focus has left the window's own page. The frame there may focus a visited page more than once, since the engine may be late, and
   * each time takes the focus away for a moment that nothing else tells us about.
   */
  leftWindow(frame: KeyPage): void {
    if (frame !== this.#last) this.#backAt = performance.now();
  }

  /** The Tab key may lead out of the frame, and then the user means it. */
  tabbed(page: KeyPage): void {
    this.#backAt = -RETURN_MS;
    page.frameSwappedAt = -RETURN_MS;
  }

  /**
   * The user clicked in a page. The click is reported before the focus change that it causes, or soon after. If it has also brought the page
   * the focus, the engine may still move that to the top document.
   */
  pressed(page: KeyPage, { id }: Frame): void {
    clearTimeout(this.#telling);
    this.#isLeaving = page !== this.#last;
    this.#owed = null;
    this.#frames.set(page, id);
  }

  /** The user pressed a shortcut that leads away from this page. */
  leaves(page: KeyPage): void {
    if (page === this.#last) this.#isLeaving = true;
  }

  /** A key reached a top document that has no field for it. It belongs to the frame if that was about to get the focus. */
  strayed(page: KeyPage, key: TimedKey): void {
    const owed = this.#owedIn(page);
    if (owed?.isThere) page.press(key);
    else owed?.keys.push(key);
  }

  /** A frame that does not take the focus may be gone, so nothing is kept for it after a while. */
  #owedIn(page: KeyPage) {
    if (this.#owed && performance.now() - this.#owed.since > RETURN_MS) this.#owed = null;
    return this.#owed?.page === page ? this.#owed : null;
  }
}
