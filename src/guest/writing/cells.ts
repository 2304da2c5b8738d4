/**
 * Letters typed into fields that the page has taken away since, as spreadsheets do with the field of each cell: the text is now elsewhere on
 * the page, where we can't tell it from the page's own.
 */
import { isHiddenEar } from './ears.ts';
import { type Place, placeOf, textOf } from './written.ts';

const letters = new Map<Place, number>();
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
    letters.set(place, (letters.get(place) ?? 0) + 1);
  };
  // By the time of the input, the page has something new to save.
  const begin = () => globalThis.quibSavedWriting?.() && forget();
  addEventListener('beforeinput', begin, { capture: true, passive: true });
  addEventListener('input', hear, { capture: true, passive: true });
}

export function lettersInCells(): number {
  if (location.pathname !== path) forget();
  const hidden = [...letters].filter(([place]) => seen.has(place) && !isInSight(place));
  const texts = [...gone, ...hidden.flatMap(([place]) => (place.isConnected ? [] : textOf(place)))];
  const page = texts.length > 0 ? (document.body?.textContent ?? '') : '';
  const taken = texts.filter((text) => page.includes(text)); // the others were in dialogs that the user canceled
  return taken.join('').length + hidden.reduce((sum, [place, count]) => sum + (place.isConnected ? count : 0), 0);
}

const isInSight = (place: Place): boolean =>
  place.isConnected &&
  place.checkVisibility({ opacityProperty: true, visibilityProperty: true }) &&
  !isHiddenEar(place);

function forget(): void {
  letters.clear();
  gone = [];
  path = location.pathname;
}
