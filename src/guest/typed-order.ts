/**
 * While the keyboard moves from the frame to this page, the frame passes on what is typed, and the letters pressed next may be here
 * first. A letter that arrives late is inserted before them, as long as only letters have come since.
 */
import { MODIFIERS, type PageKey, passedOn, type TimedKey } from '../shared/page-key.ts';
import { sharedTime } from '../shared/press-time.ts';
import { pressLater } from './late-keys.ts';
import { focusedIn } from './passwords/fields.ts';

/** Longer than a letter can be in flight. */
const KEPT_MS = 3000;

type Letter = { key: PageKey; letter: string; time: number };
/** The most recently typed letters, in text order. */
let last: Letter[] = [];
/** The letter being pressed right now. Other listeners may still keep it out of the text. */
let pressed: Letter | null = null;

export function keepTypedOrder(): void {
  addEventListener('mousedown', pressWhereClicked, { capture: true, passive: true });
  addEventListener('beforeinput', putInOrder, true);
}

/** A busy window holds up clicks, but not keys: letters typed after the click may be here already, in the field that had the focus before. */
function pressWhereClicked(click: MouseEvent): void {
  const typed = click.isTrusted ? takeTypedSince(click.timeStamp) : [];
  for (const { key, time } of typed)
    for (const isReleased of [false, true]) pressLater({ key, time: sharedTime(time) }, isReleased);
  last = [];
}

export function noteTyped(event: KeyboardEvent): void {
  const time = event.timeStamp; // when the key was pressed, even if the letter was passed on
  if (MODIFIERS.has(event.key)) return;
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
    event.stopImmediatePropagation(); // otherwise, editors would insert it too
  }
  last.splice(place, 0, typed);
}

/** Removes letters that were meant for another place: all since that time, provided they are right before the caret. */
export function takeTypedSince(time: number): TimedKey[] {
  const first = last.findIndex((typed) => typed.time >= time);
  const taken = first < 0 ? [] : last.slice(first);
  if (taken.length === 0 || !selectBefore(taken.map(({ letter }) => letter).join(''))) return [];
  last = last.slice(0, first);
  document.execCommand('delete');
  return taken;
}

/**
 * Inserts a late letter before the ones typed after it. Returns false if those are not right before the caret: the page has changed them.
 */
function insertBefore(typed: string, letter: string): boolean {
  if (!selectBefore(typed)) return false;
  const selection = getSelection()!;
  selection.modify('move', 'backward', 'character'); // to its start
  if (!document.execCommand('insertText', false, letter)) return false;
  for (const _ of typed) selection.modify('move', 'forward', 'character');
  return true;
}

/** Selects the text typed last. Returns false if something else is before the caret. */
function selectBefore(typed: string): boolean {
  const selection = getSelection();
  if (selection?.type !== 'Caret') return false;
  for (const _ of typed) selection.modify('extend', 'backward', 'character');
  const isThere = selectedText(selection) === typed;
  if (!isThere) selection.modify('move', 'forward', 'character'); // back to the caret
  return isThere;
}

function selectedText(selection: Selection): string {
  const field = focusedIn(document) as HTMLInputElement | null;
  if (field?.type === 'password') return field.value.slice(field.selectionStart!, field.selectionEnd!); // the selection itself has dots
  return selection.toString().replaceAll('\u00a0', ' '); // editors turn a trailing space into a non-breaking one
}
