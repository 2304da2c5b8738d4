/**
 * Letters typed into fields that the page has taken away since, as spreadsheets do with the field of each cell: the text is now elsewhere on
 * the page, where we can't tell it from the page's own.
 */
import { isHiddenEar } from './ears.ts';
import { type Place, placeOf, textOf } from './written.ts';

/** `text`: what a plain field contained last, since pages empty their dialogs. */
const letters = new Map<Place, { count: number; text: string }>();
/** Fields that were in sight during typing. Others always are hidden, as in terminals. */
const seen = new WeakSet<Place>();
/** What was in fields that are no longer part of the page. */
let gone: string[] = [];
let path = '';

/** `passes`: selects fields that nobody misses. */
export function noteCells(passes: string): void {
  const hear = (event: Event) => {
    const place = event.isTrusted && event.target instanceof Element && placeOf(event.composedPath()[0]);
    if (!place) return;
    if (location.pathname !== path) forget(); // the page shows something else, such as what was searched for
    if (!letters.has(place)) {
      if (place.matches(passes)) return;
      for (const old of letters.keys()) {
        if (old.isConnected) continue;
        if (seen.has(old)) gone.push(textOf(old));
        letters.delete(old);
      }
      setTimeout(() => isInSight(place) && seen.add(place)); // not while the key is being handled
    }
    const text = 'value' in place ? textOf(place) : '';
    letters.set(place, { count: (letters.get(place)?.count ?? 0) + 1, text });
  };
  // By the time of the input, the page has something new to save.
  const begin = () => globalThis.quibSavedWriting?.() && forget();
  addEventListener('beforeinput', begin, { capture: true, passive: true });
  addEventListener('input', hear, { capture: true, passive: true });
}

export function lettersInCells(): number {
  if (location.pathname !== path) forget();
  const hidden = [...letters].filter(([place]) => seen.has(place) && !isInSight(place));
  const texts = [...gone];
  let inCells = 0;
  for (const [place, { count, text }] of hidden)
    if (!place.isConnected) texts.push(textOf(place));
    else if (isInClosedDialog(place)) texts.push(text);
    else inCells += count;
  const page = texts.length > 0 ? (document.body?.textContent ?? '') : '';
  const taken = texts.filter((text) => page.includes(text)); // the others were in dialogs that the user canceled
  return taken.join('').length + inCells;
}

/** Many pages keep their dialogs, and only hide them. */
function isInClosedDialog(place: Place): boolean {
  for (let box = place.parentElement; box && !box.checkVisibility(SIGHT); box = box.parentElement)
    if (box.matches(DIALOG) || (getComputedStyle(box).position === 'fixed' && box.querySelector(BUTTON))) return true;
  return false;
}
const DIALOG = 'dialog, [role=dialog], [role=alertdialog], [aria-modal=true]';
const BUTTON = 'button, [role=button], [type=button], [type=submit]';
const SIGHT = { opacityProperty: true, visibilityProperty: true };

const isInSight = (place: Place): boolean =>
  place.isConnected && !isOffPage(place) && place.checkVisibility(SIGHT) && !isHiddenEar(place);

/** Whether it is where nobody can scroll to, above the page or to its left. */
function isOffPage(place: Place): boolean {
  let [bottom, right] = [place.offsetHeight, place.offsetWidth];
  for (let box: Place | null = place; box; box = box.offsetParent as Place | null) {
    bottom += box.offsetTop;
    right += box.offsetLeft;
  }
  return bottom < 0 || right < 0;
}

function forget(): void {
  letters.clear();
  gone = [];
  path = location.pathname;
}
