/**
 * A page that is part of the frame, such as the chat, and was asked for by the user: what they type next is for it. Until it has a
 * field for that the frame takes the keyboard, and keeps what is typed.
 */
import { passedOn, type TimedKey } from '../../../shared/page-key.ts';
import type { GuestView } from '../guest-view.ts';
import { giveKeyboard } from './focus.ts';

const PRESS_MS = 600;
const PRESS_LOOKS = 10;

/** Some have none: then they get the keyboard all the same. */
const CARET = `new Promise((resolve) => {
  const end = performance.now() + 1500;
  const look = () => {
    const { activeElement, body } = document;
    if ((activeElement && activeElement !== body) || performance.now() > end) resolve();
    else setTimeout(look, 20);
  };
  look();
})`;

/** `box` can have the focus. Answers what gives all of it to the page, or to nobody. */
export function waitForPage(box: HTMLElement): { give(view: GuestView): void; stop(): void } {
  const ends = new AbortController();
  const { signal } = ends;
  const typed: TimedKey[] = [];
  const keep = (event: KeyboardEvent) => {
    // On its way here the keyboard is nobody's for a moment.
    const isHere = event.target === box || event.target === document.body;
    const key = isHere ? passedOn(event) : null;
    if (!key || key.key === 'Tab' || key.key === 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    typed.push({ key, time: performance.timeOrigin + event.timeStamp });
  };
  addEventListener('keydown', keep, { capture: true, signal });
  const take = () => box.focus({ preventScroll: true });
  take();
  signal.addEventListener(
    'abort',
    afterPress(() => document.activeElement === document.body && take()),
  );
  return {
    async give(view) {
      await view.run(CARET).catch(() => {}); // the page went on to another document
      const isLeft = !box.contains(document.activeElement) && document.activeElement !== document.body;
      if (signal.aborted || isLeft) return ends.abort();
      giveAfterPress(view.element);
      for (const key of typed.splice(0)) view.press(key);
      ends.abort();
    },
    stop: () => ends.abort(),
  };
}

/** The press that asked for the page gives the keyboard to this document, a moment later. */
function giveAfterPress(element: HTMLElement): () => void {
  giveKeyboard(element);
  const stop = afterPress(() => {
    if (document.activeElement !== element) stop();
    else if (document.hasFocus()) giveKeyboard(element, { isAstray: true });
  });
  return stop;
}

function afterPress(look: () => void): () => void {
  let looks = 0;
  const timer = setInterval(() => {
    if (++looks === PRESS_LOOKS) clearInterval(timer);
    else look();
  }, PRESS_MS / PRESS_LOOKS);
  return () => clearInterval(timer);
}
