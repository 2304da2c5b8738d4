/** Where someone has typed in this document. Whatever asks about their text, or keeps it, looks here. */
import { report } from '../report.ts';

/** Something to write in, tick or choose: a field, or the element that holds a rich text. */
export type Place = HTMLElement;

declare global {
  /** What stood in each place before the user wrote there. Scripts that are loaded later share it. */
  var quibWritten: Map<Place, string> | undefined;
  /** Whether the page has sent something to its server since the last letter. Only there once somebody has written. */
  var quibSavedWriting: (() => boolean) | undefined;
  /** Tells the main process at once what stands in the fields. Only there once somebody has written. */
  var quibTellWriting: (() => void) | undefined;
}

export const written = (): Map<Place, string> => (globalThis.quibWritten ??= new Map());

/** Hears where the user writes, also in the document of a frame that can be reached from here. */
export function noteWriting(view: Window = window): void {
  const hear = (event: Event) => {
    const place = event.isTrusted && placeOf(event.composedPath()[0]);
    const places = written();
    if (!place || places.has(place) || (event.type === 'keydown' && !place.isContentEditable)) return;
    for (const old of places.keys()) if (!old.isConnected) places.delete(old);
    const heardBefore = (place.ownerDocument.defaultView as typeof globalThis | null)?.quibWritten?.get(place); // in its own frame
    places.set(place, heardBefore ?? (event.type === 'input' ? '' : textOf(place)));
  };
  view.addEventListener('keydown', hear, { capture: true, passive: true }); // some editors take out what is selected before the engine does
  view.addEventListener('beforeinput', hear, { capture: true, passive: true });
  view.addEventListener('input', hear, { capture: true, passive: true }); // boxes, lists and dates have only this one
}

/** Tells once of each document that somebody has written there, or picked or ticked something. */
export function tellWriting(): void {
  const events = ['beforeinput', 'input', 'keydown'] as const;
  const hear = (event: Event) => {
    if (!event.isTrusted || (event instanceof KeyboardEvent && !writes(event))) return;
    for (const name of events) removeEventListener(name, hear, true);
    report('quib:written');
  };
  for (const name of events) addEventListener(name, hear, { capture: true, passive: true });
}

/** Some editors keep the key from the engine and put its letter there themselves. */
function writes(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey } = event;
  const [target] = event.composedPath();
  return (key.length === 1 || key === 'Process') && !ctrlKey && !metaKey && placeOf(target) !== null;
}

/** Elements of frames are of other classes than those here, so they are told by what they have. */
export function placeOf(target: EventTarget | undefined): Place | null {
  let element = target as HTMLElement | null;
  if (element?.nodeType !== Node.ELEMENT_NODE) return null;
  if (element.matches('input, textarea, select')) return element;
  if (!element.isContentEditable) return null;
  if (element.ownerDocument.designMode === 'on') return element.ownerDocument.body;
  while (element.parentElement?.isContentEditable) element = element.parentElement;
  return element;
}

export const textOf = (place: Place): string =>
  'value' in place ? (place as HTMLInputElement).value : (place.textContent ?? '');
