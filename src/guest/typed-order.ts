/**
 * While the keyboard moves from the frame to this page, the frame passes on what is typed, and the letters pressed next may be here
 * first. Such a late letter is put before them, as long as nothing but letters has come since.
 */
import { passedOn } from '../shared/page-key.ts';

type Typed = { letter: string; time: number };

/** Longer than a letter is on its way. */
const KEPT_MS = 3000;

let last: Typed[] = [];
/** A letter that is passed on to us now, since its event tells when it was sent and not when it was pressed. */
let expected: Typed | null = null;

declare global {
  var quibInsertEarlier: (typed: [letter: string, time: number]) => boolean;
}

globalThis.quibInsertEarlier = ([letter, time]) => {
  const later = last.filter((typed) => typed.time > time);
  if (later.length > 0 && insertBefore(later.map((typed) => typed.letter).join(''), letter)) {
    last.splice(last.length - later.length, 0, { letter, time });
    return true;
  }
  expected = { letter, time };
  return false;
};

export function noteTyped(event: KeyboardEvent): void {
  const now = performance.timeOrigin + event.timeStamp;
  const letter = passedOn(event)?.text;
  const typed = expected?.letter === letter ? expected : null;
  expected = null;
  if (!letter || letter === '\r') last = [];
  else last = [...last.filter(({ time }) => now - time < KEPT_MS), typed ?? { letter, time: now }];
}

addEventListener('mousedown', () => (last = []), { capture: true, passive: true });

/** False when the letters are not what stands before the caret: the page has made something else of them. */
function insertBefore(typed: string, letter: string): boolean {
  const selection = getSelection();
  if (!selection || selection.type !== 'Caret') return false;
  for (const _ of typed) selection.modify('extend', 'backward', 'character');
  if (selection.toString() !== typed) {
    selection.modify('move', 'forward', 'character'); // to where it was
    return false;
  }
  selection.modify('move', 'backward', 'character');
  document.execCommand('insertText', false, letter);
  for (const _ of typed) selection.modify('move', 'forward', 'character');
  return true;
}
