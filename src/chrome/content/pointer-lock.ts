/**
 * The mouse of a page that has locked it, as games and maps do. The engine locks it to our element only, and then gives mouse and keys
 * to this document. So they are passed on until the user presses Escape or the page releases the mouse.
 */
import { habitualCommand, keyToCommand, opensWindow } from '../../shared/keys.ts';
import type { LockedInput } from '../../shared/page-questions.ts';
import { isMac } from '../ui/keys.ts';
import { isPageCovered } from '../ui/page-covered.ts';
import { answerField } from './page-dialog.ts';

type Hear = (input: LockedInput) => void;

const MOUSE = ['mousemove', 'mousedown', 'mouseup', 'wheel'];
const KEYS = ['keydown', 'keyup'];

const isAsked = (element: HTMLElement) => answerField(element.parentElement!) !== null;
/** A question or the address field is open over the page, and the user needs the mouse there. */
const isNeededHere = (element: HTMLElement) => isPageCovered() || isAsked(element);

/** `keeps`: whether the page gets a key even if it belongs to a shortcut. */
export function lockPointer(element: HTMLElement, hear: Hear, keeps: (code: string) => boolean): void {
  if (isAsked(element)) return hear({ state: 'free' }); // or the page could keep its user from leaving it
  element.requestPointerLock().then(
    () => {
      passOn(element, hear, keeps);
      // The first click would take the keyboard here anyway. Until then, the mouse would stay in the game if the user turned to another
      // window: the engine frees it when this document loses the keyboard.
      element.blur();
      window.focus();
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

function passOn(element: HTMLElement, hear: Hear, keeps: (code: string) => boolean): void {
  const held = new Map<string, KeyboardEvent>();
  const end = new AbortController();
  const options = { capture: true, passive: false, signal: end.signal };
  const isOurs = () => document.pointerLockElement === element;
  const isReturned = () => {
    const isNeeded = isNeededHere(element);
    if (isNeeded) document.exitPointerLock();
    return isNeeded;
  };
  for (const type of MOUSE)
    addEventListener(
      type,
      (event) => {
        if (!isOurs() || isReturned()) return;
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
        const isCommand = type === 'keydown' && isShortcut(pressed) && !keeps(pressed.code);
        if (!isOurs() || isReturned() || isCommand) return;
        stop(event);
        if (type === 'keydown') held.set(pressed.code, pressed);
        else held.delete(pressed.code);
        hear({ key: keyOf(pressed) });
      },
      options,
    );
  document.addEventListener(
    'pointerlockchange',
    () => {
      if (isOurs()) return;
      end.abort();
      for (const key of held.values()) hear({ key: { ...keyOf(key), type: 'keyup' } }); // another window may hear of their end
      hear({ state: 'free' });
      if (!isNeededHere(element)) element.focus();
    },
    { signal: end.signal },
  );
}

/** Games also use Ctrl, to duck for example. They must hear of every key that is released, or they would go on as if it were held. */
function isShortcut(event: KeyboardEvent): boolean {
  const command = keyToCommand(event) ?? habitualCommand(event, isMac);
  const isWanted = command !== null && command !== 'download-file'; // with Ctrl+S, the player ducks and walks backward
  return (event.ctrlKey || event.metaKey) && (isWanted || opensWindow(event, isMac));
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
