/**
 * The mouse of a page that has locked it, as games and maps do. The engine locks it to our element only, and then gives mouse and keys
 * to this document. So they are passed on until the user presses Escape or the page releases the mouse.
 */
import type { LockedInput } from '../../shared/page-questions.ts';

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
  for (const type of MOUSE)
    addEventListener(
      type,
      (event) => {
        if (!isOurs()) return;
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
        if (!isOurs() || pressed.ctrlKey || pressed.metaKey) return; // browser shortcuts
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
      element.focus();
    },
    { signal: end.signal },
  );
}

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
}: WheelEvent) => ({
  type,
  movementX,
  movementY,
  button,
  buttons,
  shiftKey,
  altKey,
  ...(type === 'wheel' && { deltaX, deltaY, deltaMode }),
});

const keyOf = ({ type, key, code, location, repeat, keyCode, shiftKey, altKey }: KeyboardEvent) => ({
  type,
  key,
  code,
  location,
  repeat,
  keyCode,
  shiftKey,
  altKey,
});
