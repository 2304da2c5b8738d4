/**
 * Who has the keyboard: this document, or the page in one of its guest elements. Chromium 156 moves it in steps that can cross if both
 * sides ask at the same moment. Then each believes that the other has it: the guest's element is the active one here, yet keys come to
 * this document and would be lost. The same happens for a few milliseconds during every move. Such keys are sent on to the page. A key
 * that follows within those milliseconds may get there first; only holding back every key would prevent that.
 */

import { sharedTime } from '../../../shared/press-time.ts';
import { focusPage } from '../../ui/focus-page.ts';

/** How long the engine gets to move the keyboard. Asking again sooner would only start the steps anew. */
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
/** Ends the hold of the field that `holdKeyboard` keeps the keyboard for. */
let letGo = () => {};

/**
 * Keeps the keyboard in a field of the frame that was just asked for. A page that has come at the same moment takes the keyboard late,
 * and then each side believes that the other has it. Returns the function that ends the hold.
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
    // The user may have pressed in the page, and the news of that be on its way.
    if (!isAstray) return void (isAstray = true);
    if (focused instanceof HTMLElement) focused.blur(); // otherwise the engine sees no change and does not move the keyboard
    field.focus();
  }, MOVE_MS);
  const end = () => clearInterval(timer);
  addEventListener('pointerdown', end, { once: true, capture: true });
  letGo = end;
  return end;
}

/** Ends the hold when somebody has pressed in a page, since the frame's own document hears nothing of such a press. */
export const letFieldGo = (): void => letGo();

/** Longer than it takes until a tab is there that was asked for by a press. */
const PRESS_MS = 500;
let pressed = -PRESS_MS;
/** When the hand did it. A busy window hears of that late. */
let pressedAt = 0;

const isOnButton = (target: EventTarget | null): target is Element =>
  target instanceof Element &&
  target.closest('.sb, .topbar') !== null &&
  !target.closest('input, textarea, [contenteditable]');

/** Remembers the press of a button in the frame. */
export function notePress({ target, timeStamp }: PointerEvent): void {
  if (!isOnButton(target)) return;
  pressed = performance.now();
  pressedAt = timeStamp;
}

/** Whoever presses a button in the frame with the mouse goes on typing in the page. */
export function leaveKeyboard(event: MouseEvent): void {
  if (isOnButton(event.target) && !event.target.closest('[draggable=true]')) event.preventDefault();
}

/** When the user asked for the part of the frame that is just opening, in milliseconds since the epoch. */
export const pressedSince = (): number => sharedTime(isPressedFor() ? pressedAt : performance.now());

/**
 * Whether the user has just pressed in the sidebar or the top bar, so that a tab which comes to the front now is the one they meant.
 */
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

/** Whether the element has the keyboard, as far as the engine has told. */
export const hasKeyboard = (element: HTMLElement): boolean => document.activeElement === element && !isHere;

/** `isAstray`: a key has just shown that the element does not have what it seems to have. */
export function giveKeyboard(element: HTMLElement, { isAstray = false } = {}): void {
  if (document.activeElement === element) {
    if (!isAstray && !isHere) return lookAgain(element, MOVE_MS); // it may be here all the same, and tells nobody
    if (performance.now() - moved < MOVE_MS) return;
    element.blur(); // otherwise the engine sees no change and does not move the keyboard
  }
  moved = performance.now();
  element.focus();
  lookAgain(element, MOVE_MS);
}

let looking: ReturnType<typeof setTimeout> | undefined;
/** A busy machine moves the keyboard late, so each look comes later than the one before. */
const LAST_LOOK_MS = MOVE_MS * 2 ** 4;

/** Who reads has typed nothing yet that would show that the page does not have the keyboard, and would look for its caret in vain. */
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
