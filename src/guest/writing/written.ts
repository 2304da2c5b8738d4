/** Where someone has typed in this document. Whatever asks about their text, or keeps it, looks here. */
import { report } from '../report.ts';

/** Anything to type in, check, or select: a field, or the element that contains rich text. */
export type Place = HTMLElement;

declare global {
  interface HTMLElement {
    /** Receives the keys for an editor that renders its own text. */
    readonly editContext?: object | null;
  }
  /** What each place contained before the user typed there. Shared with scripts that load later. */
  var quibWritten: Map<Place, string> | undefined;
  /** Forms that were submitted after the user last typed in them, and when. Pages that send them with a script stay as they are. */
  var quibSubmitted: WeakMap<Element, number> | undefined;
  /** Whether the page has sent something to its server since the last keystroke. Only defined once the user has typed. */
  var quibSavedWriting: (() => boolean) | undefined;
  /** Whether a server has stored what is in a field. Only defined once the user has typed. */
  var quibSavedField: ((place: Place) => boolean) | undefined;
  /** Immediately reports what is in the fields to the main process. Only defined once the user has typed. */
  var quibTellWriting: (() => void) | undefined;
}

/** Plain fields that say that their page saves what the user types. */
export const UPLOADED = '[data-autosave]';

export const written = (): Map<Place, string> => (globalThis.quibWritten ??= new Map());
export const submitted = (): WeakMap<Element, number> => (globalThis.quibSubmitted ??= new WeakMap());

/** Some editors have a frame of their own in the form. */
export function formAround(place: Element): Element | null {
  const frame = place.ownerDocument.defaultView?.frameElement;
  return (place as HTMLInputElement).form ?? place.closest('form') ?? (frame ? formAround(frame) : null);
}

/** Whether the text is part of a form, also from a frame in it. Whatever the page sends before, it is lost unless the form is submitted. */
export function isForSubmit(place: Element): boolean {
  const buttons = [...(place.closest('form')?.elements ?? [])];
  if (buttons.some((button) => (button as HTMLButtonElement).type === 'submit')) return true;
  const frame = place.ownerDocument.defaultView?.frameElement;
  return frame ? isForSubmit(frame) : false;
}

/** Tracks where the user types, also in the documents of frames that can be accessed from here. */
export function noteWriting(view: Window = window): void {
  const hear = (event: Event) => {
    const place = event.isTrusted && placeOf(event.composedPath()[0]);
    const places = written();
    if (place && event.type !== 'keydown') submitted().delete(formAround(place) ?? place);
    if (!place || places.has(place)) return;
    for (const old of places.keys()) if (!isOnPage(old)) places.delete(old);
    const heardBefore = (place.ownerDocument.defaultView as typeof globalThis | null)?.quibWritten?.get(place); // in its own frame
    const before = heardBefore ?? (event.type === 'input' ? '' : textOf(place));
    const add = () => places.set(place, before);
    if (event.type !== 'keydown' || place.isContentEditable) add();
    else whenTaken(event as KeyboardEvent, () => !places.has(place) && add());
  };
  view.addEventListener('keydown', hear, { capture: true, passive: true }); // some editors take out what is selected before the engine does
  view.addEventListener('beforeinput', hear, { capture: true, passive: true });
  view.addEventListener('input', hear, { capture: true, passive: true }); // checkboxes, lists, and dates only fire this one
  for (const name of GIVEN) view.addEventListener(name, hear, { capture: true, passive: true }); // editors may do it themselves
  const noteSubmitted = ({ isTrusted, target }: Event) =>
    void (isTrusted && submitted().set(target as Element, performance.now()));
  view.addEventListener('submit', noteSubmitted, { capture: true, passive: true });
}

/** What is in a frame stays connected to its own document when the page removes the frame. */
export const isOnPage = (place: Place): boolean => place.isConnected && place.ownerDocument.defaultView !== null;

/** What changes a text without typing. */
export const GIVEN = ['paste', 'cut', 'drop'] as const;

/** Reports once per document that the user has typed, selected, or checked something there. */
export function tellWriting(): void {
  const events = ['beforeinput', 'input', 'keydown', ...GIVEN] as const;
  const hear = (event: Event) => {
    if (!event.isTrusted || !writes(event) || isInPdfToolbar(event)) return;
    for (const name of events) removeEventListener(name, hear, true);
    report('quib:written');
  };
  for (const name of events) addEventListener(name, hear, { capture: true, passive: true });
}

/** The engine's viewer has fields for the page number, the size and the file's password. What is written onto the pages is no such field. */
const isInPdfToolbar = (event: Event): boolean =>
  location.protocol === 'chrome-extension:' && event.composedPath()[0] instanceof HTMLInputElement;

/** Runs `act` after the key's event if the page has inserted the letter itself. */
export function whenTaken(event: KeyboardEvent, act: () => void): void {
  if (writes(event)) setTimeout(() => event.defaultPrevented && act());
}

/** Some editors block the default action of keys and pastes, and insert the text themselves. */
function writes(event: Event): boolean {
  if (event instanceof InputEvent || event.type === 'input') return true;
  if (event instanceof KeyboardEvent) {
    const { key, ctrlKey, metaKey } = event;
    if ((key.length !== 1 && key !== 'Process') || ctrlKey || metaKey) return false;
  }
  return placeOf(event.composedPath()[0]) !== null;
}

/** Elements in frames have different classes than those here, so we go by their properties. */
export function placeOf(target: EventTarget | undefined): Place | null {
  let element = target as HTMLElement | null;
  if (element?.nodeType !== Node.ELEMENT_NODE) return null;
  if (element.matches('input, textarea, select') || element.editContext) return element;
  if (!element.isContentEditable) return null;
  if (element.ownerDocument.designMode === 'on') return element.ownerDocument.body;
  while (element.parentElement?.isContentEditable) element = element.parentElement;
  return element;
}

export const textOf = (place: Place): string =>
  'value' in place ? (place as HTMLInputElement).value : (place.textContent ?? '');
