/** Fields of the frame that a command opens. The page that was left may still hear what is typed for them, and sends it here. */
import { flushSync } from 'react-dom';
import { passedOn, type TimedKey } from '../../../shared/page-key.ts';
import { sharedTime } from '../../../shared/press-time.ts';
import { lettersToCome } from './left-page.ts';
import { passToPage } from './page-to-come.ts';
import { dropTyped } from './typed-ahead.ts';

const fields = new Map<string, (key: TimedKey) => void>();

/** A field that was asked for and is not drawn yet, and what was typed for it. */
let coming: { command: string; until: number; typed: TimedKey[] } | null = null;
/** Longer than a field takes to be drawn. */
const DRAWN_MS = 3000;

/** Notes that the command is about to draw its field. */
export function awaitField(command: string): void {
  coming = fields.has(command) ? null : { command, until: performance.now() + DRAWN_MS, typed: [] };
}

/** Hands a key to the field that the command has opened or is just opening. False when there is none. */
export function takeForField(command: string, key: TimedKey): boolean {
  const take = fields.get(command);
  take?.(key);
  return take !== undefined || keepForComing(command, key);
}

/** Keeps a key that the frame itself has heard before the field was drawn. */
export function keepForField(command: string, event: KeyboardEvent): boolean {
  const key = event.target === document.body ? passedOn(event) : null;
  return key !== null && keepForComing(command, { key, time: timeOf(event) });
}

function keepForComing(command: string, key: TimedKey): boolean {
  if (coming?.command !== command || performance.now() > coming.until) return false;
  coming.typed.push(key);
  return true;
}

/** Lets a field have what is typed after its command. `change` draws another text in it. */
export function hearFor(command: string, field: HTMLInputElement, change: (text: string) => void) {
  /** How many letters came from the page. They were pressed before those that the field has heard itself. */
  let early = 0;
  /** An Enter that waits for letters, and what was pressed after it. */
  let entered: { time: number; later: TimedKey[] } | null = null;
  /** When the key that is just being handed to the field was pressed. */
  let pressed = 0;
  let escaped = 0;
  /** When Escape has closed the field. On a busy machine it is still here for a while, and what was pressed later is for the page. */
  let closed = Infinity;
  /** What the field has heard itself. An Enter or Escape that comes from the page may be older. */
  const heard: TimedKey[] = [];
  const heardAfter = (time: number) => heard.splice(0).filter((typed) => typed.time > time);
  const isLater = (typed: TimedKey): boolean => {
    if (!entered || typed.time <= entered.time) return false;
    entered.later.push(typed);
    return true;
  };
  const take = (typed: TimedKey) => {
    if (typed.time > closed) return passToPage([typed]);
    if (isLater(typed)) return;
    const { key, time } = typed;
    const { value, selectionStart, selectionEnd } = field;
    const old = selectionStart === 0 && selectionEnd === value.length ? '' : value; // typing takes the place of the last words
    const isLetter = key.text !== undefined && key.text !== '\r';
    if (isLetter) flushSync(() => change(old.slice(0, early) + key.text + old.slice(early++)));
    else if (key.key === 'Backspace') {
      early = Math.max(0, early - 1);
      flushSync(() => change(old.slice(0, early) + old.slice(early + 1)));
    } else {
      pressed = time;
      if (key.key === 'Escape') escaped = time;
      field.dispatchEvent(new KeyboardEvent('keydown', { key: key.key, bubbles: true, cancelable: true }));
      pressed = 0;
      if (key.key !== 'Escape') return;
      closed = time;
      passToPage(heardAfter(time));
    }
  };
  const hear = (event: KeyboardEvent) => {
    if (event.isTrusted && event.key === 'Escape') {
      escaped = timeOf(event);
      if (event.target === field && !event.isComposing) closed = escaped;
    }
    const key = event.isTrusted ? passedOn(event) : null;
    if (!key) return;
    const typed = { key, time: timeOf(event) };
    if (event.target === field) heard.push(typed);
    if (!isLater(typed)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  fields.set(command, take);
  const typed = coming?.command === command ? coming.typed : [];
  coming = null;
  queueMicrotask(() => typed.forEach(take)); // not within this render
  addEventListener('keydown', hear, true);
  return {
    /** The field is asked for once more. */
    again() {
      early = 0;
      closed = Infinity;
    },
    /** Acts on Enter once all letters before it have come. What is pressed after it is for the page that it brings. */
    enter(event: KeyboardEvent, act: () => void): void {
      if (entered) return;
      const time = pressed || timeOf(event);
      entered = { time, later: heardAfter(time) };
      if (entered.later.length > 0) flushSync(() => change(field.value.slice(0, early)));
      const go = () => {
        const { later } = entered!;
        entered = null;
        if (!field.isConnected) return;
        act();
        passToPage(later);
      };
      const letters = lettersToCome();
      if (letters) void letters.then(go);
      else go();
    },
    stop() {
      if (fields.get(command) === take) fields.delete(command);
      removeEventListener('keydown', hear, true);
      dropTyped(escaped); // what was meant for the field is not for the page
    },
  };
}

const timeOf = (event: KeyboardEvent): number => sharedTime(event.timeStamp);
