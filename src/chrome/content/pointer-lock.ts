/**
 * The mouse of a page that has locked it, as games and maps do. The engine locks it to our element only, and then gives mouse and keys
 * to this document. So they are passed on until the user presses Escape or the page releases the mouse.
 */
import { habitualCommand, keyToCommand, opensWindow } from '../../shared/keys.ts';
import type { LockedInput } from '../../shared/page-questions.ts';
import { isMac } from '../ui/keys.ts';
import { isPageCovered } from '../ui/page-covered.ts';

type Hear = (input: LockedInput) => void;

const MOUSE = ['mousemove', 'mousedown', 'mouseup', 'wheel'];
const KEYS = ['keydown', 'keyup'];

export function lockPointer(element: HTMLElement, hear: Hear): void {
  element.requestPointerLock().then(
    () => {
      passOn(element, hear);
      hear({ state: 'locked' });
    },
    () => hear({ state: 'free' }),
  );
}

export function freePointer(element: HTMLElement): void {
  if (document.pointerLockElement === element) document.exitPointerLock();
}

/** Leaves Escape to the full-screen page, or takes the key back. */
export function keepEscape(isWanted: boolean): void {
  const { keyboard } = navigator as unknown as { keyboard: { lock(keys: string[]): Promise<void>; unlock(): void } };
  if (isWanted)
    keyboard.lock(['Escape']).catch(() => {}); // without that lock, Escape leaves full screen as usual
  else keyboard.unlock();
}

function passOn(element: HTMLElement, hear: Hear): void {
  const end = new AbortController();
  const options = { capture: true, passive: false, signal: end.signal };
  const isOurs = () => document.pointerLockElement === element;
  /** A question or the address field has opened over the page. */
  const isNeededHere = () => {
    const isCovered = isPageCovered();
    if (isCovered) document.exitPointerLock();
    return isCovered;
  };
  for (const type of MOUSE)
    addEventListener(
      type,
      (event) => {
        if (!isOurs() || isNeededHere()) return;
        stop(event);
        hear({ mouse: mouseOf(event as WheelEvent) });
      },
      options,
    );
  for (const type of KEYS)
    addEventListener(
      type,
      (event) => {
        const pressed = event as KeyboardEvent;
        if (!isOurs() || isNeededHere() || (type === 'keydown' && isShortcut(pressed))) return;
        stop(event);
        hear({ key: keyOf(pressed) });
      },
      options,
    );
  document.addEventListener(
    'pointerlockchange',
    () => {
      if (isOurs()) return;
      end.abort();
      hear({ state: 'free' });
      if (!isPageCovered()) element.focus();
    },
    { signal: end.signal },
  );
}

/** Games also use Ctrl, to duck for example. They must hear of every key that is released, or they would go on as if it were held. */
const isShortcut = (event: KeyboardEvent): boolean =>
  (event.ctrlKey || event.metaKey) &&
  (keyToCommand(event) !== null || habitualCommand(event, isMac) !== null || opensWindow(event, isMac));

function stop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

const mouseOf = ({
  type,
  movementX,
  movementY,
  button,
  buttons,
  deltaX,
  deltaY,
  deltaMode,
  shiftKey,
  altKey,
  ctrlKey,
}: WheelEvent) => ({
  type,
  movementX,
  movementY,
  button,
  buttons,
  shiftKey,
  altKey,
  ctrlKey,
  ...(type === 'wheel' && { deltaX, deltaY, deltaMode }),
});

const keyOf = ({ type, key, code, location, repeat, keyCode, shiftKey, altKey, ctrlKey }: KeyboardEvent) => ({
  type,
  key,
  code,
  location,
  repeat,
  keyCode,
  shiftKey,
  altKey,
  ctrlKey,
});
