/** Whether someone is typing in a text field of the frame. A field that only still has the keyboard holds nothing up. */

/** Elements that accept text. */
export const FIELDS =
  'input:not([type=button], [type=checkbox], [type=radio], [type=range], [type=submit]), textarea, [contenteditable]';
/** Longer than people pause before the next word. */
const PAUSE_MS = 5000;

let typed = -PAUSE_MS;
addEventListener('keydown', () => (typed = performance.now()), true);
// A user who goes on with the mouse has finished typing.
addEventListener('pointerdown', ({ target }) => (target as Element).matches?.(FIELDS) || (typed = -PAUSE_MS), true);

export const isWritten = (): boolean =>
  document.hasFocus() && document.activeElement?.matches(FIELDS) === true && performance.now() - typed < PAUSE_MS;

const written = new WeakSet<EventTarget>();
addEventListener('input', ({ target }) => target && written.add(target), true);

/** Whether closing the box would lose text that the user typed in a form there. */
export const holdsWriting = (box: Element): boolean =>
  [...box.querySelectorAll<HTMLInputElement>(`form :is(${FIELDS}):not([type=search])`)].some(
    (field) => written.has(field) && field.value !== '',
  );
