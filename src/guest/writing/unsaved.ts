/** Text that an earlier page of the tab has lost: whether this page has it, and which of its fields can be filled with it. */
import type { WrittenField } from '../../shared/writing.ts';
import { ownDocuments, setValue } from '../passwords/fields.ts';
import { report } from '../report.ts';
import { isInSight } from './cells.ts';
import { allPlaces, BOX, calledOf, find, valueOf } from './places.ts';
import { FORM_TEXT, isInStorage } from './stored.ts';
import { type Place, textOf, written } from './written.ts';

/**
 * Whether the page has saved the text. What the user has typed here since does not count, unless they have probably pasted the text. Pages
 * that save while someone types may miss the last word.
 */
export function isThere(fields: WrittenField[], isPasted = false): boolean {
  const texts = fields.filter(({ text }) => text.trim());
  const long = texts.filter(({ text }) => plain(text).length >= FORM_TEXT);
  const values = inPlaces(isPasted);
  if (long.length === 0) return texts.length > 0 && texts.every(({ text }) => values.includes(plain(text)));
  const shown = [...values, ...onPages(isPasted)];
  return long.every(({ text }) => {
    const { length } = plain(text);
    const most = plain(text).slice(0, length - Math.min(FORM_TEXT, Math.floor(length / 10)));
    return shown.some((one) => one.includes(most)) || isInStorage(text.split('\n'));
  });
}

const inPlaces = (isPasted: boolean): string[] =>
  allPlaces().map((place) => plain((isPasted ? null : written().get(place)) ?? textOf(place)));

function onPages(isPasted: boolean): string[] {
  const typed = isPasted
    ? []
    : [...written().keys()].filter((place) => place.isContentEditable).map((place) => plain(textOf(place)));
  return ownDocuments().map(({ body }) =>
    typed.reduce((page, text) => page.replace(text, ''), plain(body?.textContent ?? '')),
  );
}

/** Where the first line that the page does not show begins in each text. */
export function lackFrom(fields: WrittenField[]): number[] {
  const shown = [...inPlaces(false), ...onPages(false)];
  return fields.map(({ text }) => {
    const ends = [...text.matchAll(/\n|$/g)].map(({ index }) => index);
    const lines = (count: number) => text.slice(0, ends[count - 1]);
    let [there, lacked] = [0, ends.length + 1]; // the page shows this many lines, but not that many
    while (lacked - there > 1) {
      const middle = Math.floor((there + lacked) / 2);
      const start = plain(lines(middle));
      if (shown.some((one) => one.includes(start))) there = middle;
      else lacked = middle;
    }
    const isChance = there === 0 || plain(lines(there)).length < FORM_TEXT;
    return isChance ? 0 : lines(there).length;
  });
}

const plain = (text: string): string => text.replace(/[\s\u200b\ufeff]/g, '').toLowerCase();

/** The fields, by index, that are on the page and still as they were before the user typed there. */
export function fitting(fields: WrittenField[]): number[] {
  const all = allPlaces();
  return fields.flatMap((field, index) => (placeFor(field, all) ? index : []));
}

function placeFor(field: WrittenField, all: Place[]): Place | null {
  const { value, before } = field;
  const place = value === undefined ? null : find(field, all);
  if (!place || place.matches(':disabled, [readonly]') || !isSeen(place)) return null;
  const now = valueOf(place);
  if (place.matches(BOX)) return now !== value && !written().has(place) ? place : null;
  if (place.matches('select'))
    return now !== value && !written().has(place) && isUnchosen(place as HTMLSelectElement) ? place : null;
  return now === '' || (now === before && !written().has(place)) ? place : null;
}

/** Text in a closed form would come up when the user answers someone else there. Boxes may be drawn by their labels. */
const isSeen = (place: Place): boolean =>
  isInSight(place) || (place.matches(BOX) && [...((place as HTMLInputElement).labels ?? [])].some(isInSight));

const isUnchosen = ({ options, selectedIndex }: HTMLSelectElement): boolean =>
  selectedIndex <= 0 || options[selectedIndex]!.defaultSelected;

/** Fills what fits, and returns the fields that have the text by now. */
export function restore(fields: WrittenField[]): number[] {
  const all = allPlaces();
  for (const field of fields) {
    const place = placeFor(field, all);
    if (!place) continue;
    const before = place.matches(BOX) ? '' : textOf(place); // a box has the same text whether it is checked or not
    fill(place, field.value!);
    written().set(place, before); // closing the page asks about it
    report('quib:written');
  }
  return fields.flatMap((field, index) => {
    const place = field.value === undefined ? null : find(field, all);
    return place && valueOf(place) === field.value ? index : [];
  });
}

/**
 * Counts what the engine has filled in again after a step through the history as typed, and returns these fields. Left out are those that a
 * server had stored, or has sent with the page.
 */
export function takeRefilled(fields: WrittenField[]): number[] {
  const all = allPlaces();
  const refilled = fields.flatMap(({ called, value, before = '', isSaved }, index) => {
    const isRefilled = (place: Place) =>
      calledOf(place) === called &&
      (written().get(place) ?? valueOf(place)) === value &&
      (place as HTMLInputElement).defaultValue !== value;
    const places = isSaved ? [] : all.filter(isRefilled);
    for (const place of places) written().set(place, before);
    return places.length > 0 ? index : [];
  });
  if (refilled.length > 0) report('quib:written');
  return refilled;
}

function fill(place: Place, value: string): void {
  if (place.matches(BOX)) return place.click();
  if (!place.matches('select')) return setValue(place as HTMLInputElement, value);
  const values = value.split('\n');
  for (const option of (place as HTMLSelectElement).options) option.selected = values.includes(option.value);
  for (const type of ['input', 'change']) place.dispatchEvent(new Event(type, { bubbles: true, composed: true }));
}
