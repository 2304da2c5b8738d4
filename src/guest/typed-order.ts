/**
 * While the keyboard moves from the frame to this page, the frame passes on what is typed, and the letters pressed next may be here
 * first. A letter that arrives late is inserted before them, as long as only letters have come since.
 */
import { type PageKey, passedOn, type TimedKey } from '../shared/page-key.ts';

/** Longer than a letter is on its way. */
const KEPT_MS = 3000;

const MODIFIERS: ReadonlySet<string> = new Set(['Shift', 'AltGraph', 'CapsLock', 'Control', 'Alt', 'Meta']);

type Letter = { key: PageKey; letter: string; time: number };
/** The letters typed last, in the order in which they stand in the text. */
let last: Letter[] = [];
/** The letter that is just being pressed. Whoever else hears the key may keep it from the text. */
let pressed: Letter | null = null;

export function keepTypedOrder(): void {
  addEventListener('mousedown', () => (last = []), { capture: true, passive: true });
  addEventListener('beforeinput', putInOrder, true);
}

export function noteTyped(event: KeyboardEvent): void {
  const time = event.timeStamp; // of the press, also for a letter that was passed on
  if (MODIFIERS.has(event.key)) return; // it is on its way to a letter
  const key = passedOn(event);
  pressed = key?.text && key.text !== '\r' ? { key, letter: key.text, time } : null;
  if (!pressed) last = [];
}

function putInOrder(event: InputEvent): void {
  const typed = pressed;
  pressed = null;
  if (!event.isTrusted || !typed || event.data !== typed.letter) return;
  const { letter, time } = typed;
  last = last.filter((other) => time - other.time < KEPT_MS);
  const place = last.findLastIndex((typed) => typed.time <= time) + 1;
  const later = last.slice(place).map((typed) => typed.letter);
  if (later.length > 0 && insertBefore(later.join(''), letter)) {
    event.preventDefault();
    event.stopImmediatePropagation(); // editors would insert it too
  }
  last.splice(place, 0, typed);
}

/** Takes letters out of the text again that were meant for another place: all since that time, as long as they stand before the caret. */
export function takeTypedSince(time: number): TimedKey[] {
  const first = last.findIndex((typed) => typed.time >= time);
  const taken = first < 0 ? [] : last.slice(first);
  if (taken.length === 0 || !selectBefore(taken.map(({ letter }) => letter).join(''))) return [];
  last = last.slice(0, first);
  document.execCommand('delete');
  return taken;
}

/**
 * Puts a late letter before those that were typed. False when these do not stand before the caret: the page has made something else of
 * them.
 */
function insertBefore(typed: string, letter: string): boolean {
  if (!selectBefore(typed)) return false;
  const selection = getSelection()!;
  selection.modify('move', 'backward', 'character'); // to its start
  if (!document.execCommand('insertText', false, letter)) return false;
  for (const _ of typed) selection.modify('move', 'forward', 'character');
  return true;
}

/** Selects what was typed last. False when something else stands before the caret. */
function selectBefore(typed: string): boolean {
  const selection = getSelection();
  if (selection?.type !== 'Caret') return false;
  for (const _ of typed) selection.modify('extend', 'backward', 'character');
  const isThere = selection.toString().replaceAll('\u00a0', ' ') === typed; // editors keep a space at the end as such a one
  if (!isThere) selection.modify('move', 'forward', 'character'); // back to its end
  return isThere;
}
