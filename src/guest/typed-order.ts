/**
 * While the keyboard moves from the frame to this page, the frame passes on what is typed, and the letters pressed next may be here
 * first. Such a late letter is put before them, as long as nothing but letters has come since.
 */
import { passedOn } from '../shared/page-key.ts';

/** Longer than a letter is on its way. */
const KEPT_MS = 3000;

const MODIFIERS: ReadonlySet<string> = new Set(['Shift', 'AltGraph', 'CapsLock', 'Control', 'Alt', 'Meta']);

type Letter = { letter: string; time: number };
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
  const letter = passedOn(event)?.text;
  pressed = letter && letter !== '\r' ? { letter, time } : null;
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
  last.splice(place, 0, { letter, time });
}

/**
 * Puts a late letter before those that were typed. False when these do not stand before the caret: the page has made something else of
 * them.
 */
function insertBefore(typed: string, letter: string): boolean {
  const selection = getSelection();
  if (selection?.type !== 'Caret') return false;
  for (const _ of typed) selection.modify('extend', 'backward', 'character');
  const isThere = selection.toString().replaceAll('\u00a0', ' ') === typed; // editors keep a space at the end as such a one
  selection.modify('move', isThere ? 'backward' : 'forward', 'character'); // to one end
  if (!isThere || !document.execCommand('insertText', false, letter)) return false;
  for (const _ of typed) selection.modify('move', 'forward', 'character');
  return true;
}
