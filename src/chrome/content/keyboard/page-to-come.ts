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

/** For so long the visited page may take the keyboard back by itself; later it is the user who goes there. */
const CONTESTED_MS = 1200;
const LOOK_MS = 60;

/**
 * Waits until a field of the page has the caret. Some pages have no field: after a moment they get the keyboard all the same. Before the
 * page's own scripts have run, an Enter would send its form to nowhere.
 */
const CARET = `new Promise((resolve) => {
  const start = performance.now();
  const look = () => {
    const { activeElement, body } = document;
    const ready = performance.getEntriesByType('navigation')[0]?.domContentLoadedEventEnd ?? start;
    const hasCaret = activeElement && activeElement !== body;
    const end = ready ? Math.max(start, ready) + 1500 : start + 10_000;
    if ((ready && hasCaret) || performance.now() > end) resolve();
    else setTimeout(look, 20);
  };
  look();
})`;

/**
 * Waits until the page has the keyboard. Of several keys that are sent while it is on its way, the first would come back here and the last
 * be in the page before them.
 */
const HAS_KEYBOARD = `new Promise((resolve) => {
  if (document.hasFocus()) return resolve();
  addEventListener('focus', resolve, { once: true });
  setTimeout(resolve, 2000);
})`;

/** Resolves when a page can take what was typed for it, or when it has gone on to another document. */
export const takesWords = (view: GuestView): Promise<unknown> =>
  view.run(`${CARET}.then(() => ${DRAWN})`).catch(() => {});

/** Resolves when the page has the keyboard that it was just given. */
export const takesKeyboard = (view: GuestView): Promise<unknown> => view.run(HAS_KEYBOARD).catch(() => {});

let keptAt = Number.NEGATIVE_INFINITY;
/** When the last key was kept for a page that is on its way, by this document's clock. */
export const lastKept = (): number => keptAt;

/** The page that was asked for last, until it has the keyboard for good. */
let current: PageToCome | null = null;

/** Hands a key to the page that is waited for. False when there is none. */
export function takeForPage(key: TimedKey): boolean {
  current?.hear(key);
  return current !== null;
}

/** Hands on what was pressed after a key that has led from a field of the frame to a page. */
export function passToPage(keys: TimedKey[]): void {
  for (const key of keys.sort((one, other) => one.time - other.time))
    if (!takeForPage(key)) navRef.current?.takeBack(key);
}

/** The user has gone on to another place, at the moment `since`: what they typed from then on is for that, and is returned. */
export const leavePageToCome = (since?: number): TimedKey[] => current?.stop(since) ?? [];

/** Waits for a page that stands beside the visited one, which may still hear what is typed. */
export function waitBesidePage(box: HTMLElement): PageToCome {
  const waiting = new PageToCome(box);
  navRef.current?.sendKeys(pressedSince());
  return waiting;
}

type Told = {
  /** What the page has yet to hear when the user goes on to another place. */
  left(typed: TimedKey[]): void;
  /** A key that the page is given. The engine may still hand it to somebody else. */
  given(key: TimedKey): void;
};

export class PageToCome {
  readonly #box: HTMLElement;
  readonly #told: Told | undefined;
  /** What was typed for the page and not given to it yet. */
  readonly #typed: TimedKey[] = [];
  /** The page, once it is given what was typed. */
  #view: GuestView | null = null;
  /** The engine was told to move the keyboard to the page. Until it has done so, keys still come here. */
  #isHandedOver = false;
  /** The page has all that was typed. What still comes here for a while is given to it at once. */
  #isThere = false;
  readonly #end = new AbortController();
  readonly #stopTaking: () => void;

  /** Takes the keyboard into `box`, which must be able to have the focus, and keeps what is typed. */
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

  /** Also once more when a question has had the keyboard. */
  takeKeyboard(): void {
    this.#box.focus({ preventScroll: true });
  }

  hear(key: TimedKey): void {
    if (this.#isThere) this.#press(key);
    else this.#typed.push(key);
  }

  readonly #keep = (event: KeyboardEvent): void => {
    // On its way here the keyboard is nobody's for a moment.
    const places: unknown[] = [this.#box, document.body, this.#isHandedOver && this.#view?.element];
    const key = places.includes(event.target) ? passedOn(event) : null;
    const isWriting = this.isTyped || this.#isHandedOver; // and Tab leads to the next field there
    if (!key || key.key === 'Escape' || (key.key === 'Tab' && !isWriting)) return;
    event.preventDefault();
    event.stopPropagation();
    keptAt = event.timeStamp;
    this.hear({ key, time: sharedTime(event.timeStamp) });
  };

  /** Hands the keyboard to the page, and all that was typed. */
  async give(view: GuestView): Promise<void> {
    if (this.#view) return;
    this.#view = view;
    await takesWords(view);
    do {
      const since = sharedTime();
      // Before the page has all of these it may hear the next key by itself. That one comes back here, and takes its turn.
      if (this.isTyped) {
        view.sendKeys(since);
        await isTold(view);
      }
      if (!this.#isHandedOver) {
        if (!this.isOpen || !this.#box.contains(document.activeElement)) return void this.stop();
        this.#stopTaking();
        this.#isHandedOver = true;
        giveForGood(view.element);
        if (this.isTyped) await takesKeyboard(view);
      }
      const next = this.#takeUntil(since);
      for (const key of next) this.#press(key);
      if (next.length > 0) await isTold(view);
    } while (this.isTyped);
    if (!this.isOpen) return;
    this.#isThere = true;
    view.keepKeys(sharedTime());
    setTimeout(() => this.stop(), CONTESTED_MS);
  }

  #takeUntil(time: number): TimedKey[] {
    this.#typed.sort((one, other) => one.time - other.time);
    const later = this.#typed.findIndex((key) => pastTime(key.time) >= time);
    return this.#typed.splice(0, later < 0 ? this.#typed.length : later);
  }

  #press(key: TimedKey): void {
    this.#told?.given(key);
    this.#view!.press(key);
  }

  /** Ends the wait. What was typed from the moment `since` on is for another place, and is returned. */
  stop(since = Number.POSITIVE_INFINITY): TimedKey[] {
    if (current === this) current = null;
    this.#stopTaking();
    this.#end.abort();
    const unheard = this.#typed.splice(0);
    this.#told?.left(unheard.filter(({ time }) => time < since));
    return unheard.filter(({ time }) => time >= since);
  }
}

/** Resolves when the page has heard what it was told. It may have gone on to another document. */
const isTold = (view: GuestView): Promise<unknown> => view.run('0').catch(() => {});

/** Gives the page the keyboard more than once: the press that asked for the page gives the keyboard to this document a moment later. */
function giveForGood(element: HTMLElement): void {
  giveKeyboard(element);
  const stop = lookAgain(() => {
    if (document.activeElement !== element) stop();
    else if (document.hasFocus()) giveKeyboard(element, { isAstray: true });
  });
}

function lookAgain(look: () => void): () => void {
  const end = performance.now() + CONTESTED_MS;
  const timer = setInterval(() => {
    if (performance.now() > end) clearInterval(timer);
    else look();
  }, LOOK_MS);
  return () => clearInterval(timer);
}
