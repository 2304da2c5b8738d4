/**
 * Who has the keyboard: this document, or the page in one of its guest elements. Chromium 156 moves it in steps that cross each
 * other when both sides ask at the same moment. Then each believes that the other has it: the guest's element is the active one
 * here, yet keys come to this document and would go nowhere. The same happens for the milliseconds of every move. Such keys are
 * sent after the page. One that follows within those milliseconds may be there first; nothing short of holding every key helps.
 */

/** Sooner the engine has not moved it yet, and asking again would only start the steps anew. */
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

/** Who presses a button of the frame with the mouse goes on typing in the page. */
export function leaveKeyboard(event: MouseEvent): void {
  const { target } = event;
  if (
    target instanceof Element &&
    target.closest('.sb, .topbar') &&
    !target.closest('input, textarea, [contenteditable], [draggable=true]')
  )
    event.preventDefault();
}

/** As far as the engine has told. */
export const hasKeyboard = (element: HTMLElement): boolean => document.activeElement === element && !isHere;

/** `isAstray`: a key has just shown that the element does not have what it seems to have. */
export function giveKeyboard(element: HTMLElement, { isAstray = false } = {}): void {
  if (document.activeElement === element) {
    if (!isAstray && !isHere) return;
    if (performance.now() - moved < MOVE_MS) return;
    element.blur(); // or the engine has nothing to do
  }
  moved = performance.now();
  element.focus();
}
