/**
 * Editors that render their own text receive keys through a hidden field, or through none. It contains a piece of the text at most, so we
 * remember what was typed there.
 */
import { type Place, placeOf, textOf, whenTaken } from './written.ts';

declare global {
  /** What the user last typed or pasted into long texts, with a line break wherever they pressed another key. */
  var quibHeard: WeakMap<Place, string> | undefined;
  /** The same for all long texts of the document, rich ones included. */
  var quibHeardLast: string | undefined;
}

/** In characters. */
const MOST_HEARD = 1000;
/** Terminals take single lines, and pass on each one. */
const LONG_TEXT = 'textarea:not([aria-multiline=false])';
const OTHER_KEY = /^(Enter|Tab|Backspace|Delete|Home|End|Page|Arrow)/;
/** In pixels. A lower field is not meant for typing. */
const LEAST_HEIGHT = 5;

/** The events of which `wordsOf` knows what was typed. */
export const TYPED = ['keydown', 'beforeinput', 'compositionend', 'paste', 'drop'];

export function listenToEars(): void {
  const hear = (event: Event) => {
    const place = event.isTrusted && placeOf(event.composedPath()[0]);
    if (!place || !(place.matches(LONG_TEXT) || place.editContext || place.isContentEditable)) return;
    add(place, wordsOf(event));
    if (event.type !== 'keydown' || place.isContentEditable) return;
    const { key } = event as KeyboardEvent;
    whenTaken(event as KeyboardEvent, () => key.length === 1 && add(place, key));
  };
  const add = (place: Place, words: string) => {
    globalThis.quibHeardLast = ((globalThis.quibHeardLast ?? '') + words).slice(-MOST_HEARD);
    if (place.isContentEditable) return;
    globalThis.quibHeard ??= new WeakMap();
    globalThis.quibHeard.set(place, (heardBy(place) + words).slice(-MOST_HEARD));
  };
  for (const name of TYPED) addEventListener(name, hear, { capture: true, passive: true });
}

export function wordsOf(event: Event): string {
  if (event.type === 'paste') return (event as ClipboardEvent).clipboardData?.getData('text/plain') ?? '';
  if (event.type === 'drop') return (event as DragEvent).dataTransfer?.getData('text/plain') ?? '';
  if (event.type === 'keydown') return OTHER_KEY.test((event as KeyboardEvent).key) ? '\n' : '';
  return (event as InputEvent).inputType === 'insertCompositionText' ? '' : ((event as InputEvent).data ?? '');
}

const heardBy = (place: Place): string =>
  (place.ownerDocument.defaultView as typeof globalThis | null)?.quibHeard?.get(place) ?? '';

/** What the user has written there, as far as it is known. */
export const writtenIn = (place: Place): string => (isHiddenEar(place) ? heardBy(place) : textOf(place));

/** Anything put into such a field would be inserted into the text again. */
export function isHiddenEar(place: Place): boolean {
  if (place.editContext) return true;
  if (!place.matches('textarea, input:not([type=checkbox], [type=radio])') || !place.checkVisibility()) return false;
  const box = place.parentElement;
  const isCut = box !== null && getComputedStyle(box).overflowY !== 'visible' && isLow(box);
  return isCut || isLow(place) || !place.checkVisibility({ opacityProperty: true });
}
const isLow = (element: Element): boolean => element.getBoundingClientRect().height < LEAST_HEIGHT;
