/**
 * Keeps keys from overtaking a click. While anything of the browser lies over the page, such as a notice, the engine asks the window's own
 * page who gets a click, and keys don't wait for the answer (seen in 156). After the computer has stood still for a moment, the field that
 * had the focus before the click would get what was typed after it. So a key that arrives late waits in the main process until every click
 * has arrived, and those behind it take their turn.
 */
import { LATE_KEY } from '../shared/guest-wire.ts';
import { isPassed, LATE_LOCATION, MODIFIERS, type PageKey, passedOn, type TimedKey } from '../shared/page-key.ts';
import { LATE_MS, sharedTime } from '../shared/press-time.ts';

/** Nobody clicks between two keys that follow each other faster than this. */
const PAUSE_MS = 250;
const TEXT_FIELD = 'input:not([type="checkbox"], [type="radio"], [type="button"]), textarea, [contenteditable]';

let waiting = 0;
let last = Number.NEGATIVE_INFINITY;
/** Keys that wait and have not been released yet. */
const down = new Set<string>();

/** Whether the key waits. It will be pressed again, wherever the focus is by then. */
export function waitsForClicks(event: KeyboardEvent, key: PageKey | null): boolean {
  if (!key || isPassed(event)) return false;
  const pause = event.timeStamp - last;
  last = event.timeStamp;
  const isLate = pause >= PAUSE_MS && performance.now() - event.timeStamp >= LATE_MS;
  if (waiting === 0 && !(isLate && document.hasFocus())) return false; // otherwise the focus is on its way here, and the key might miss it
  keep(event, key, false);
  down.add(key.code);
  return true;
}

/** The same for its release. */
export function releaseWaits(event: KeyboardEvent): boolean {
  const key = waiting > 0 && down.delete(event.code) ? passedOn(event) : null;
  if (key) keep(event, key, true);
  return key !== null;
}

function keep(event: KeyboardEvent, key: PageKey, isReleased: boolean): void {
  event.preventDefault();
  event.stopImmediatePropagation();
  pressLater({ key, time: sharedTime(event.timeStamp) }, isReleased);
}

/** Presses or releases the key once the clicks and keys before it have arrived. */
export function pressLater(key: TimedKey, isReleased: boolean): void {
  if (waiting++ === 0) down.clear();
  const ends = () => void waiting--;
  quibHost.invoke(LATE_KEY, key, isReleased).then(ends, ends);
}

/**
 * In the window's own page: only text fields take such keys. A visited page whose process was taken over could otherwise answer its own
 * prompts with them.
 */
export function takeLateKeysOnlyInFields(): void {
  const refuse = (event: KeyboardEvent) => {
    const { target, location, key } = event;
    if (location !== LATE_LOCATION || MODIFIERS.has(key) || target === document.body) return;
    if (target instanceof Element && target.matches(TEXT_FIELD)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of ['keydown', 'keyup'] as const) addEventListener(type, refuse, true);
}
