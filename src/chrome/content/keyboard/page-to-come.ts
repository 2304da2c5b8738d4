/**
 * A page inside the frame, such as the chat, that the user has asked for: whatever they type next is meant for it. Until it has a text
 * field, the frame takes the keyboard and keeps what is typed.
 */
import { passedOn, type TimedKey } from '../../../shared/page-key.ts';
import { pastTime, sharedTime } from '../../../shared/press-time.ts';
import { navRef } from '../../state/refs.ts';
import type { GuestView } from '../guest-view.ts';
import { DRAWN } from '../../../shared/page-scripts.ts';
import { giveKeyboard, pressedSince } from './focus.ts';
import { isForNobody } from './under-question.ts';

/** How long the visited page may take focus back on its own. After that, it was the user. */
const CONTESTED_MS = 1200;
const LOOK_MS = 60;
/**
 * Barcode scanners press the next key much sooner, and their Enter must not overtake a digit. Documents don't agree exactly on when a key was
 * pressed, so which keys are next is only clear in a pause.
 */
const PAUSE_MS = 50;
/** A key that is held down repeats without a pause. */
const MOST_PAUSES = 10;

/**
 * Waits until a field in the page has the caret. Pages without a field get focus after a moment anyway, and PDFs at once, since their fields
 * are not in this document. Before the page's own scripts have run, Enter would submit its form to nowhere.
 */
const CARET = `new Promise((resolve) => {
  const start = performance.now();
  const look = () => {
    const { activeElement, body, contentType } = document;
    const ready = performance.getEntriesByType('navigation')[0]?.domContentLoadedEventEnd ?? start;
    const hasCaret = (activeElement && activeElement !== body) || contentType === 'application/pdf';
    const end = ready ? Math.max(start, ready) + 1500 : start + 10_000;
    if ((ready && hasCaret) || performance.now() > end) resolve();
    else setTimeout(look, 20);
  };
  look();
})`;

/**
 * Waits until the page has focus. Of several keys sent while focus is moving, the first would come back here and the last would reach the
 * page before it.
 */
const HAS_KEYBOARD = `new Promise((resolve) => {
  if (document.hasFocus()) return resolve();
  addEventListener('focus', resolve, { once: true });
  setTimeout(resolve, 2000);
})`;

/** Resolves when a page can take what was typed for it, or has moved on to another document. */
export const takesWords = (view: GuestView): Promise<unknown> =>
  view.run(`${CARET}.then(() => ${DRAWN})`).catch(() => {});

/** Resolves when the page has the focus that it was just given. */
export const takesKeyboard = (view: GuestView): Promise<unknown> => view.run(HAS_KEYBOARD).catch(() => {});

const delay = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

let keptAt = Number.NEGATIVE_INFINITY;
/** When the last key was kept for a page that is still loading, by this document's clock. */
export const lastKept = (): number => keptAt;

/** The last requested page, until it has focus for good. */
let current: PageToCome | null = null;

/** Gives a key to the pending page. False if there is none. */
export function takeForPage(key: TimedKey): boolean {
  current?.hear(key);
  return current !== null;
}

/** Forwards keys pressed after one that led from a frame field to a page. */
export function passToPage(keys: TimedKey[]): void {
  for (const key of keys.sort((one, other) => one.time - other.time))
    if (!takeForPage(key)) navRef.current?.takeBack(key);
}

/** The user went elsewhere at `since`. Returns what they typed from then on, which is meant for the new place. */
export const leavePageToCome = (since?: number): TimedKey[] => current?.stop(since) ?? [];

/** Waits for a page beside the visited one, which may still receive what is typed. */
export function waitBesidePage(box: HTMLElement): PageToCome {
  const waiting = new PageToCome(box);
  navRef.current?.sendKeys(pressedSince());
  return waiting;
}

type Told = {
  /** What the page has yet to receive when the user goes elsewhere. */
  left(typed: TimedKey[]): void;
  /** A key given to the page. The engine may still deliver it elsewhere. */
  given(key: TimedKey): void;
};

export class PageToCome {
  readonly #box: HTMLElement;
  readonly #told: Told | undefined;
  /** What was typed for the page but not sent to it yet. */
  readonly #typed: TimedKey[] = [];
  #heardAt = Number.NEGATIVE_INFINITY;
  /** The page, once it is being sent what was typed. */
  #view: GuestView | null = null;
  /** Since when the page has returned what it hears, so that it takes its turn here. */
  #returnsSince = 0;
  /** The engine was told to move focus to the page. Until it does, keys still arrive here. */
  #isHandedOver = false;
  /** The page has the keyboard and everything that was typed. */
  #isThere = false;
  #ending: ReturnType<typeof setTimeout> | undefined;
  readonly #end = new AbortController();
  readonly #stopTaking: () => void;

  /** Moves focus to `box`, which must be focusable, and keeps what is typed. */
  constructor(box: HTMLElement, told?: Told) {
    current?.stop();
    current = this;
    this.#box = box;
    this.#told = told;
    addEventListener('keydown', this.#keep, { capture: true, signal: this.#end.signal });
    this.takeKeyboard();
    this.#stopTaking = lookAgain(() => {
      const { activeElement: focused } = document;
      if (focused !== document.body && (focused?.localName !== 'controlledframe' || box.contains(focused))) return;
      (focused as HTMLElement).blur();
      this.takeKeyboard();
    });
  }

  get isOpen(): boolean {
    return !this.#isThere && !this.#end.signal.aborted;
  }

  /** Whether something was typed for the page. */
  get isTyped(): boolean {
    return this.#typed.length > 0;
  }

  /** Also called again after a question had focus. */
  takeKeyboard(): void {
    this.#box.focus({ preventScroll: true });
  }

  hear(key: TimedKey): void {
    this.#heardAt = performance.now();
    this.#typed.push(key);
    if (!this.#isThere) return;
    // A click has moved the keyboard here again.
    this.#isThere = false;
    clearTimeout(this.#ending);
    void this.#handOver(this.#view!, true);
  }

  readonly #keep = (event: KeyboardEvent): void => {
    // While focus moves here, nothing has it for a moment.
    const places: unknown[] = [this.#box, document.body, this.#isHandedOver && this.#view?.element];
    const key = places.includes(event.target) ? passedOn(event) : null;
    const isWriting = this.isTyped || this.#isHandedOver; // then Tab moves to the next field there
    if (!key || key.key === 'Escape' || (key.key === 'Tab' && !isWriting)) return;
    event.preventDefault();
    event.stopPropagation();
    if (!this.#isThere) keptAt = event.timeStamp;
    this.hear({ key, time: sharedTime(event.timeStamp) });
  };

  /** Gives the page focus and everything that was typed. */
  async give(view: GuestView): Promise<void> {
    if (this.#view) return;
    this.#view = view;
    await takesWords(view);
    await this.#handOver(view);
  }

  async #handOver(view: GuestView, isAgain = false): Promise<void> {
    const [first] = this.#typed;
    if (first) view.sendKeys((this.#returnsSince = first.time));
    let since: number;
    do {
      since = await this.#pause();
      // Until the page has all of these, it may get the next key directly. That key comes back here and waits its turn.
      if (this.isTyped) {
        this.#returnsSince = since;
        view.sendKeys(since);
        await isTold(view);
      }
      if (!this.#isHandedOver) {
        if (!this.isOpen || !this.#box.contains(document.activeElement)) return void this.stop();
        this.#stopTaking();
        this.#isHandedOver = true;
        giveForGood(view.element);
        if (this.isTyped) await takesKeyboard(view);
      } else if (isAgain) {
        isAgain = false;
        giveForGood(view.element);
        await takesKeyboard(view);
      }
      const next = this.#takeUntil(since);
      for (const key of next) this.#press(key);
      if (next.length > 0) await isTold(view);
    } while (this.isTyped);
    if (!this.isOpen) return;
    this.#isThere = true;
    keptAt = Number.NEGATIVE_INFINITY;
    view.keepKeys(since); // not from now on: the user may just have pressed a shortcut there that we have yet to hear about
    this.#ending = setTimeout(() => this.stop(), CONTESTED_MS);
  }

  /** Waits until no key has come for a moment, and returns a time within that moment. */
  async #pause(): Promise<number> {
    if (!this.isTyped) return sharedTime();
    for (let pauses = 0; pauses < MOST_PAUSES; pauses++) {
      const left = this.#heardAt + PAUSE_MS - performance.now();
      if (left <= 0) break;
      await delay(left);
    }
    return sharedTime() - PAUSE_MS / 2;
  }

  #takeUntil(time: number): TimedKey[] {
    this.#typed.sort((one, other) => one.time - other.time);
    const later = this.#typed.findIndex((key) => pastTime(key.time) >= time);
    const next = this.#typed.splice(0, later < 0 ? this.#typed.length : later);
    return next.filter((key) => !isForNobody(key.time, this.#box));
  }

  #press(key: TimedKey): void {
    this.#told?.given(key);
    this.#view!.press(key);
  }

  /** Ends the wait. Returns what was typed from `since` on, which is meant for another place. */
  stop(since = Number.POSITIVE_INFINITY): TimedKey[] {
    if (current === this) {
      current = null;
      keptAt = Number.NEGATIVE_INFINITY;
    }
    this.#stopTaking();
    this.#end.abort();
    // Otherwise, the page would also return what is left to give to it. If the user went elsewhere, it has been told since when.
    const isElsewhere = since < Number.POSITIVE_INFINITY;
    if (!isElsewhere && !this.#isThere && this.#returnsSince) this.#view?.keepKeys(this.#returnsSince);
    const unheard = this.#typed.splice(0);
    this.#told?.left(unheard.filter(({ time }) => time < since));
    return unheard.filter(({ time }) => time >= since);
  }
}

/** Resolves when the page has received what it was sent. It may have moved on to another document. */
const isTold = (view: GuestView): Promise<unknown> => view.run('0').catch(() => {});

/** Focuses the page repeatedly, because the click that requested it moves focus to this document a moment later. */
function giveForGood(element: HTMLElement): void {
  giveKeyboard(element);
  const stop = lookAgain(() => {
    if (document.activeElement !== element) stop();
    else if (document.hasFocus()) giveKeyboard(element, { isAstray: true });
  });
  addEventListener('pointerdown', stop, { once: true, capture: true }); // the user now wants something else
}

function lookAgain(look: () => void): () => void {
  const end = performance.now() + CONTESTED_MS;
  const timer = setInterval(() => {
    if (performance.now() > end) clearInterval(timer);
    else look();
  }, LOOK_MS);
  return () => clearInterval(timer);
}
