/**
 * Text that was pasted or dropped where there is no field to type in, and that the page has taken: cells of a spreadsheet, a card on a board,
 * a note in a drawing.
 */
import { REFUSED } from '../../shared/guest-wire.ts';
import { report } from '../report.ts';
import { focusedIn } from '../passwords/fields.ts';
import { isInSight } from './cells.ts';
import { wordsOf } from './ears.ts';
import { isInStorage } from './stored.ts';
import { type Place, placeOf, textOf, written } from './written.ts';

declare global {
  /** Shared with scripts that load later. `at`: on the document's clock. */
  var quibTaken: Taken[] | undefined;
}
/** `isFirst`: nobody was listening yet for what the page sends. */
type Taken = { at: number; words: string; path: string; isFirst: boolean };

/** In characters. */
const MOST_TEXT = 10_000;
const MOST_TAKEN = 100;
/** How long it takes until someone listens. */
const EARLY_MS = 200;
/** Terminals pass on each line. */
const TERMINAL = '[aria-multiline=false]';

export function noteTaken(): void {
  let isOwnDrag = false;
  const hear = (event: Event) => {
    const place = placeOf(event.composedPath()[0]);
    if (!event.isTrusted || (place && (place.matches(TERMINAL) || isInSight(place)))) return;
    if (event.type === 'drop' && isOwnDrag) return; // it has only been moved
    const words = wordsOf(event).slice(0, MOST_TEXT);
    const lines = linesOf(words);
    if (lines.length === 0) return;
    const at = performance.now(); // the page may send it right away
    setTimeout(() => {
      if (!place && !event.defaultPrevented) return;
      const field = placeInUse();
      const isInField = field !== null && isInSight(field) && textOf(field).includes(lines[0]!.trim());
      // Chats take what is pasted anywhere into their field, which the user may empty or send.
      if (isInField && !written().has(field)) written().set(field, '');
      if (!isInField) {
        const before = globalThis.quibSavedWriting?.() ? [] : (globalThis.quibTaken ?? []);
        const taken = { at, words, path: location.pathname, isFirst: !globalThis.quibSavedWriting };
        globalThis.quibTaken = [...before.slice(1 - MOST_TAKEN), taken];
      }
      report('quib:written');
    });
  };
  const options = { capture: true, passive: true };
  for (const name of ['paste', 'drop']) addEventListener(name, hear, options);
  for (const name of ['dragstart', 'dragend'])
    addEventListener(name, () => (isOwnDrag = name === 'dragstart'), options);
}

/** How much of it would be lost with the page. Pages also ignore what is pasted, or search for it. */
export function lettersTaken(): number {
  const taken = (globalThis.quibTaken ?? []).filter((one) => one.path === location.pathname && !isSentAtOnce(one));
  const lines = taken.flatMap(({ words }) => linesOf(words));
  if (lines.length === 0 || isInStorage(lines)) return 0;
  const isDrawn = [...document.querySelectorAll('canvas')].some((canvas) => canvas.checkVisibility());
  return (isDrawn ? lines : onPage(lines)).join('').length;
}

function placeInUse(): Place | null {
  let element = focusedIn(document);
  while (element?.matches('iframe, frame')) {
    const inside = (element as HTMLIFrameElement).contentDocument; // null if it belongs to another site
    if (!inside) return null;
    element = focusedIn(inside);
  }
  return element && placeOf(element);
}

const isSentAtOnce = ({ isFirst, at }: Taken): boolean =>
  isFirst &&
  (performance.getEntriesByType('resource') as PerformanceResourceTiming[]).some(
    ({ initiatorType, startTime, responseStatus }) =>
      /^(fetch|xmlhttprequest)$/.test(initiatorType) &&
      startTime >= at &&
      startTime < at + EARLY_MS &&
      responseStatus < REFUSED,
  );

/** Each cell counts as a line. */
const linesOf = (words: string): string[] => words.split(/[\t\r\n]+/).filter((line) => line.trim());

function onPage(lines: string[]): string[] {
  const page = document.body?.textContent ?? '';
  return lines.filter((line) => page.includes(line.trim()));
}
