/**
 * Letters typed into fields that the page has taken away since, as spreadsheets do with the field of each cell: the text is now elsewhere on
 * the page, where we can't tell it from the page's own.
 */
import { isHiddenEar } from './ears.ts';
import { isValueInStorage } from './stored.ts';
import { type Place, placeOf, textOf } from './written.ts';

/** `text`: what a plain field contained last, since pages empty their dialogs. */
const letters = new Map<Place, { count: number; text: string; spot: Spot }>();
/** Fields that were in sight during typing. Others always are hidden, as in terminals. */
const seen = new WeakSet<Place>();
/** What was in fields that are no longer part of the page. */
let gone: Gone[] = [];
type Gone = { text: string; spot: Spot };
/** Where a field is: the elements around it, from the inside out, and all fields that were there with it. */
type Spot = { around: Element[]; fields: WeakSet<Element> };
const FIELDS = 'input:not([type=button], [type=submit]), textarea, select, [contenteditable]';
let path = '';

/** `passes`: selects fields that nobody misses. */
export function noteCells(passes: string): void {
  let unseen: Place | null = null;
  const look = () => {
    if (unseen && isInSight(unseen)) seen.add(unseen);
    unseen = null;
  };
  const hear = (event: Event) => {
    const place = event.isTrusted && event.target instanceof Element && placeOf(event.composedPath()[0]);
    if (!place) return;
    if (location.pathname !== path) forget(); // the page shows something else, such as what was searched for
    if (!letters.has(place)) {
      if (place.matches(passes) && !place.isContentEditable) return; // the rich text of a cell may be a combo box, for its formulas
      for (const [old, { spot }] of letters) {
        if (old.isConnected) continue;
        if (seen.has(old)) gone.push(goneFrom(old, spot));
        letters.delete(old);
      }
      unseen = place;
      setTimeout(() => {
        look();
        gone = gone.filter(isUnsaved); // the page may soon save something else in its place
      }); // not while the key is being handled
    }
    const text = 'value' in place ? textOf(place) : '';
    const known = letters.get(place);
    const { inputType = '', data } = event as InputEvent;
    const added = /^insertFrom/.test(inputType) ? (data?.length ?? 1) : 1;
    letters.set(place, { count: (known?.count ?? 0) + added, text, spot: known?.spot ?? spotOf(place) });
  };
  // By the time of the input, the page has something new to save.
  const begin = () => globalThis.quibSavedWriting?.() && forget();
  addEventListener('beforeinput', begin, { capture: true, passive: true });
  // On a busy machine, the next keys come before the timer, and the last one may end the cell.
  addEventListener('keydown', look, { capture: true, passive: true });
  addEventListener('input', hear, { capture: true, passive: true });
}

export function lettersInCells(): number {
  if (location.pathname !== path) forget();
  const hidden = [...letters].filter(([place]) => seen.has(place) && !isInSight(place));
  const left = [...gone];
  const texts: string[] = [];
  let inCells = 0;
  for (const [place, { count, text, spot }] of hidden)
    if (!place.isConnected) left.push(goneFrom(place, spot));
    else if (isInClosedDialog(place)) texts.push(text);
    else inCells += count;
  const unsaved = left.filter(isUnsaved);
  const answers = unsaved.filter(({ spot }) => hasNextStep(spot));
  texts.push(...unsaved.filter((one) => !answers.includes(one)).map(({ text }) => text));
  const page = texts.length > 0 ? (document.body?.textContent ?? '') : '';
  const taken = texts.filter((text) => page.includes(text)); // the others were in dialogs that the user canceled
  return [...taken, ...answers.map(({ text }) => text)].join('').length + inCells;
}

const isUnsaved = ({ text }: Gone): boolean => !isValueInStorage(text);

/** A choice has no text that anyone typed. */
const goneFrom = (place: Place, spot: Spot): Gone => ({
  text: place.matches('[type=radio], [type=checkbox]') ? '' : textOf(place),
  spot,
});

function spotOf(place: Place): Spot {
  const around: Element[] = [];
  for (let box = place.parentElement; box && box !== document.body; box = box.parentElement) around.push(box);
  return { around, fields: new WeakSet(document.querySelectorAll(FIELDS)) };
}

/** Whether the page now shows other fields there, as in a form with several steps. After a canceled dialog, it does not. */
function hasNextStep({ around, fields }: Spot): boolean {
  const box = around.find((element) => element.isConnected);
  return [...(box?.querySelectorAll<Place>(FIELDS) ?? [])].some((field) => !fields.has(field) && isInSight(field));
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

export const isInSight = (place: Place): boolean =>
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
