/**
 * A page that is part of the frame, such as the chat, and was asked for by the user: what they type next is for it. Until it has a
 * field for that the frame takes the keyboard, and keeps what is typed.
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

/** Gets the keys that the visited page has heard too late, and sends on to the frame. */
let receiver: ((key: TimedKey) => void) | null = null;

let keptAt = Number.NEGATIVE_INFINITY;
/** When the last key was kept for a page that is on its way, by this document's clock. */
export const lastKept = (): number => keptAt;

/** Hands a key to the page that is waited for. False when there is none. */
export function takeForPage(key: TimedKey): boolean {
  receiver?.(key);
  return receiver !== null;
}

/** Hands on what was pressed after a key that has led from a field of the frame to a page. */
export function passToPage(keys: TimedKey[]): void {
  for (const key of keys.sort((one, other) => one.time - other.time))
    if (!takeForPage(key)) navRef.current?.takeBack(key);
}

/** Ends the wait for the page that was asked for last. */
let leave = (_since?: number): TimedKey[] => [];

/** The user has gone on to another place, at the moment `since`: what they typed from then on is for that, and is returned. */
export const leavePageToCome = (since?: number): TimedKey[] => leave(since);

export type PageToCome = {
  readonly isOpen: boolean;
  /** Whether something was typed for the page. */
  readonly isTyped: boolean;
  /** Takes the keyboard once more: a question has had it. */
  take(): void;
  /** Hands the keyboard to the page, and all that was typed. */
  give(view: GuestView): void;
  stop(): void;
};

/** Waits for a page that stands beside the visited one, which may still hear what is typed. */
export function waitBesidePage(box: HTMLElement): PageToCome {
  const waiting = waitForPage(box);
  navRef.current?.sendKeys(pressedSince());
  return waiting;
}

type Told = {
  /** What the page has yet to hear when the user goes on to another place. */
  left(typed: TimedKey[]): void;
  /** A key that the page is given. The engine may still hand it to somebody else. */
  given(key: TimedKey): void;
};

/** Takes the keyboard into `box`, which must be able to have the focus, and keeps what is typed. */
export function waitForPage(box: HTMLElement, told?: Told): PageToCome {
  leave();
  const ends = new AbortController();
  const { signal } = ends;
  const keeps = new AbortController();
  /** The page's element, once the engine was told to move the keyboard there. Until it has done so, keys still come here. */
  let given: HTMLElement | null = null;
  const typed: TimedKey[] = [];
  const receive = (key: TimedKey): void => void typed.push(key);
  let own = receive;
  let isGiven = false;
  let isOver = false;
  const end = (since = Number.POSITIVE_INFINITY): TimedKey[] => {
    isOver = true;
    if (receiver === own) receiver = null;
    ends.abort();
    keeps.abort();
    const unheard = typed.splice(0);
    told?.left(unheard.filter(({ time }) => time < since));
    return unheard.filter(({ time }) => time >= since);
  };
  receiver = receive;
  leave = end;
  const keep = (event: KeyboardEvent) => {
    // On its way here the keyboard is nobody's for a moment.
    const isHere = event.target === box || event.target === document.body || event.target === given;
    const key = isHere ? passedOn(event) : null;
    const isWriting = typed.length > 0 || given !== null; // and Tab leads to the next field there
    if (!key || key.key === 'Escape' || (key.key === 'Tab' && !isWriting)) return;
    event.preventDefault();
    event.stopPropagation();
    keptAt = event.timeStamp;
    own({ key, time: sharedTime(event.timeStamp) });
  };
  addEventListener('keydown', keep, { capture: true, signal: keeps.signal });
  const isAstray = () => {
    const { activeElement: focused } = document;
    return focused === document.body || (focused?.localName === 'controlledframe' && !box.contains(focused));
  };
  box.focus({ preventScroll: true });
  signal.addEventListener(
    'abort',
    lookAgain(() => {
      if (!isAstray()) return;
      (document.activeElement as HTMLElement).blur();
      box.focus({ preventScroll: true });
    }),
  );
  return {
    get isOpen() {
      return !isOver;
    },
    get isTyped() {
      return typed.length > 0;
    },
    take: () => box.focus({ preventScroll: true }),
    async give(view) {
      if (isGiven) return;
      isGiven = true;
      const press = (key: TimedKey) => {
        told?.given(key);
        view.press(key);
      };
      await takesWords(view);
      const takeUntil = (time: number) => {
        typed.sort((one, other) => one.time - other.time);
        const later = typed.findIndex((key) => pastTime(key.time) >= time);
        return typed.splice(0, later < 0 ? typed.length : later);
      };
      do {
        const since = sharedTime();
        // Before the page has all of these it may hear the next key by itself. That one comes back here, and takes its turn.
        if (typed.length > 0) {
          view.sendKeys(since);
          await isTold(view);
        }
        if (!given) {
          if (signal.aborted || !box.contains(document.activeElement)) return void end();
          ends.abort();
          given = view.element;
          giveForGood(given);
          if (typed.length > 0) await takesKeyboard(view);
        }
        const next = takeUntil(since);
        next.forEach(press);
        if (next.length > 0) await isTold(view);
      } while (typed.length > 0);
      if (keeps.signal.aborted) return;
      isOver = true;
      view.keepKeys(sharedTime());
      own = press;
      receiver = own;
      setTimeout(end, CONTESTED_MS);
    },
    stop: () => void end(),
  };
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
