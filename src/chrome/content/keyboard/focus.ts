/**
 * Who has the keyboard: this document, or the page in one of its guest elements. Chromium 156 moves it in steps that can cross if both
 * sides ask at the same moment. Then each believes that the other has it: the guest's element is the active one here, yet keys come to
 * this document and would be lost. The same happens for a few milliseconds during every move. Such keys are passed on to the page
 * (`takeKey` in `turn.ts`).
 */

import { sharedTime } from '../../../shared/press-time.ts';
import { focusPage } from '../../ui/focus-page.ts';

/** How long the engine gets to move focus. Asking again sooner would only restart the move. */
const MOVE_MS = 300;

let isHere = true;
let moved = -MOVE_MS;
addEventListener(
  'focus',
  ({ target }) => {
    if (target === window) isHere = true;
  },
  true,
);
addEventListener(
  'blur',
  ({ target }) => {
    if (target === window) isHere = false;
  },
  true,
);

const RETAKES = 5;
/** Releases the field that `holdKeyboard` keeps focused. */
let letGo = () => {};

/**
 * Keeps focus in a frame field that was just opened. A page that loads at the same moment takes focus late, and then each side believes
 * that the other has it. Returns a function that ends the hold.
 */
export function holdKeyboard(field: HTMLElement): () => void {
  letGo();
  field.focus();
  let looks = 0;
  let isAstray = false;
  const timer = setInterval(() => {
    const { activeElement: focused } = document;
    const isOthers = focused !== field && focused !== document.body && focused?.localName !== 'controlledframe';
    if (isOthers || ++looks > RETAKES) return clearInterval(timer);
    if (focused === field && isHere) return void (isAstray = false);
    // The user may have clicked in the page, and the event may still be on its way.
    if (!isAstray) return void (isAstray = true);
    if (focused instanceof HTMLElement) focused.blur(); // otherwise, the engine sees no change and doesn't move focus
    field.focus();
  }, MOVE_MS);
  const end = () => clearInterval(timer);
  addEventListener('pointerdown', end, { once: true, capture: true });
  letGo = end;
  return end;
}

/** Ends the hold after a click in a page, since the frame's own document doesn't receive such clicks. */
export const letFieldGo = (): void => letGo();

/** Longer than it takes for a requested tab to appear after the click. */
const PRESS_MS = 500;
let pressed = -PRESS_MS;
/** When the press happened. A busy window gets the event late. */
let pressedAt = 0;

const isOnButton = (target: EventTarget | null): target is Element =>
  target instanceof Element &&
  target.closest('.sb, .topbar, .unsaved') !== null &&
  !target.closest('input, textarea, [contenteditable]');

/** Records a press on a button in the frame. */
export function notePress({ target, timeStamp }: PointerEvent): void {
  if (!isOnButton(target)) return;
  clearTimeout(looking); // what this press opens may take the keyboard, and people type for it right away
  pressed = performance.now();
  pressedAt = timeStamp;
}

/** After clicking a button in the frame, the user continues typing in the page. */
export function leaveKeyboard(event: MouseEvent): void {
  if (isOnButton(event.target) && !event.target.closest('[draggable=true]')) event.preventDefault();
}

/** When the user requested the part of the frame that is now opening, in milliseconds since the epoch. */
export const pressedSince = (): number => sharedTime(isPressedFor() ? pressedAt : performance.now());

/** Whether the user just clicked in the sidebar or the top bar, so that a tab that becomes active now is the one they meant. */
export const isPressedFor = (): boolean => performance.now() - pressed < PRESS_MS;

/** Who goes to another tab means its page with what they type next, whichever field, button or panel of the frame they come from. */
export function leaveField(): void {
  letGo();
  const focused = document.activeElement;
  if (focused instanceof HTMLElement && !focused.closest('.guest-frame, .cmdk, .dialog')) focused.blur();
}

/** Escape leads from the buttons around the page back into it: by the Tab key the way there can be long. */
export function leaveButtons(): void {
  if (!isOnButton(document.activeElement)) return;
  leaveField();
  focusPage();
}

/** Whether the element has focus, as far as the engine has reported. */
export const hasKeyboard = (element: HTMLElement): boolean => document.activeElement === element && !isHere;

/** `isAstray`: a key has just shown that the element doesn't have the focus it seems to have. */
export function giveKeyboard(element: HTMLElement, { isAstray = false } = {}): void {
  if (document.activeElement === element) {
    if (!isAstray && !isHere) return lookAgain(element, MOVE_MS); // focus may still be here, without any event
    if (performance.now() - moved < MOVE_MS) return;
    element.blur(); // otherwise, the engine sees no change and doesn't move focus
  }
  moved = performance.now();
  element.focus();
  lookAgain(element, MOVE_MS);
}

let looking: ReturnType<typeof setTimeout> | undefined;
/** A busy machine moves focus late, so each check waits longer than the one before. */
const LAST_LOOK_MS = MOVE_MS * 2 ** 4;

/** A user who is reading presses no key that would reveal lost focus, but would miss the caret. */
function lookAgain(element: HTMLElement, ms: number): void {
  clearTimeout(looking);
  looking = setTimeout(() => {
    if (document.activeElement !== element || !document.hasFocus()) return;
    element.blur();
    moved = performance.now();
    element.focus();
    if (ms < LAST_LOOK_MS) lookAgain(element, ms * 2);
  }, ms);
}
