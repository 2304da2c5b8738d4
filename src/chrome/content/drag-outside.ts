/**
 * Chromium 156 tells an embedded page nothing about the mouse beyond the page's edge, even while a button is held. Someone who selects text
 * or moves a plot, and lets go over the sidebar, would still be dragging on returning to the page. So the rest of such a drag is passed on.
 */
import type { DragOutside } from '../../shared/guest-wire.ts';

/** With what each of them adds to `buttons`, in the order of `button`. */
const BUTTONS = { left: 1, middle: 4, right: 2, back: 8, forward: 16 };
const NAMES = Object.keys(BUTTONS) as (keyof typeof BUTTONS)[];

/** Pages that a drag from another page has reached. Until it ends, the frame hears of the mouse there too. */
const passed = new Set<HTMLElement>();

export function letDragPass(page: HTMLElement): void {
  page.style.pointerEvents = 'none';
  passed.add(page);
}

function endDrag(): void {
  for (const page of passed) page.style.pointerEvents = '';
  passed.clear();
}

/**
 * `hear` gets the moves of a mouse that was pressed in a page, and its release. `press` gets each press in the frame, and returns whether it
 * has passed it on to a page.
 */
export function watchDragsOutside(hear: (event: MouseEvent) => void, press: (event: MouseEvent) => boolean): void {
  let isOurs = false;
  const options = { capture: true, passive: true };
  addEventListener('mousedown', (event) => (isOurs = !press(event)), options);
  const follow = (event: MouseEvent) => {
    const isHeld = event.buttons !== 0;
    if (!isOurs && (isHeld || event.type === 'mouseup') && !document.pointerLockElement) hear(event);
    if (isHeld) return;
    isOurs = false;
    endDrag();
  };
  addEventListener('mousemove', follow, options);
  addEventListener('mouseup', follow, options);
  // What is dragged turns out to be a picture or text, which the other page may take.
  addEventListener('dragover', endDrag, options);
}

export function dragOutside(event: MouseEvent, element: HTMLElement): DragOutside {
  const { type, clientX, clientY, button, buttons, altKey, ctrlKey, metaKey, shiftKey } = event;
  const { left, top } = element.getBoundingClientRect();
  const isReleased = type === 'mouseup';
  return {
    type: isReleased ? 'mouseReleased' : type === 'mousedown' ? 'mousePressed' : 'mouseMoved',
    x: (clientX - left) / element.currentCSSZoom,
    y: (clientY - top) / element.currentCSSZoom,
    button: isReleased ? NAMES[button] : NAMES.find((name) => buttons & BUTTONS[name]),
    buttons,
    modifiers: Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey),
  };
}
