/**
 * Makes sure that nothing the user typed is lost without a question. The engine closes embedded pages without asking their listeners, so
 * this script does: they get the same event, and their answer counts.
 */
import { LEAVE_QUESTION } from '../shared/guest-reports.ts';
import { noteWriting, type Place, textOf, written } from './writing/written.ts';

/** Where the page is to go: steps through its history, or an address. Nothing for a page that is closed or loaded anew. */
export type Way = number | string | null;

declare global {
  var quibMinds: (way: Way) => boolean;
  var quibHoldsWork: () => boolean;
  var quibWouldMiss: (way: Way) => boolean;
  /** Whether the page has heard of its end from us. Frames of one site find it in each other. */
  var quibTold: boolean | undefined;
}

/** The engine's own event comes after ours all the same, and pages would do twice what they do at their end. */
export function tellEndOnce(): void {
  addEventListener(
    'beforeunload',
    (event) => {
      if (!event.isTrusted) return;
      if (globalThis.quibTold) event.stopImmediatePropagation();
      globalThis.quibTold = false;
    },
    { capture: true },
  );
}

export function guardWork(): void {
  globalThis.quibMinds = (way) => !staysHere(way) && wantsToStay();
  globalThis.quibHoldsWork = () => wantsToStay() || hasFilledField();
  globalThis.quibWouldMiss = (way) => !staysHere(way) && (wantsToStay() || hasFilledForm());
  noteWriting();
  // The frame has asked before it sends the page away. This is for links, forms and scripts of the page's own.
  navigation.addEventListener('navigate', (event) => {
    const { cancelable, defaultPrevented, destination, downloadRequest } = event;
    if (
      !cancelable ||
      defaultPrevented ||
      destination.sameDocument ||
      downloadRequest !== null ||
      !/^https?:/.test(destination.url)
    )
      return;
    if (wantsToStay() && !confirm(LEAVE_QUESTION)) event.preventDefault();
  });
}

/** Whether the page objects to being left. It may go right after that, so what stands in it is told first. */
function wantsToStay(): boolean {
  globalThis.quibTellWriting?.();
  return objects(window);
}

/** Asks the page and the frames of its own site in it; others cannot be reached from here. */
function objects(view: Window): boolean {
  if (!view.navigator.userActivation.hasBeenActive) return false;
  (view as unknown as typeof globalThis).quibTold = true;
  const event = view.document.createEvent('BeforeUnloadEvent') as BeforeUnloadEvent;
  event.initEvent('beforeunload', false, true);
  view.dispatchEvent(event);
  return (
    event.defaultPrevented ||
    String(event.returnValue) !== '' ||
    Array.from({ length: view.length }, (_, index) => view[index]!).some((frame) => {
      try {
        return objects(frame);
      } catch {
        return false;
      }
    })
  );
}

type Field = HTMLInputElement | HTMLTextAreaElement;

/** Asked before the browser takes the page away by itself: most pages do not object, and yet somebody may have typed into them. */
const hasFilledField = (): boolean =>
  texts().length > 0 ||
  [...document.querySelectorAll<Field>('input, textarea')].some(
    (field) => field.value !== field.defaultValue && field.checkVisibility(),
  );

/** Worth a question when the page is led elsewhere or its window closes: nobody misses a search, a login or a word in a filter. */
function hasFilledForm(): boolean {
  const missed = texts().filter(
    (place) => !place.matches(PASSING_FIELDS) && !place.closest('form')?.querySelector('[type=password]'),
  );
  return missed.length >= FORM_FIELDS || missed.map((place) => textOf(place).trim()).join('').length >= FORM_TEXT;
}
const PASSING_FIELDS =
  '[type=password], [type=search], [role=searchbox], [role=combobox], [name=q], [role=search] *, search *';
const FORM_FIELDS = 3;
const FORM_TEXT = 12;

/** Where words of the user stand that would go with the page. Most editors of rich text send them off as one writes. */
const texts = (): Place[] =>
  [...written()].flatMap(([place, before]) => {
    const text = place.matches('select, [type=checkbox], [type=radio]') ? '' : textOf(place);
    const isSent = place.isContentEditable && globalThis.quibSavedWriting?.() === true;
    const isMissed = text.trim() !== '' && text !== before && !isSent && place.checkVisibility() && !isStored(text);
    return isMissed ? place : [];
  });

/** Notes and drafts that the page has stored by itself are not lost with it. */
function isStored(text: string): boolean {
  if (text.length < FORM_TEXT) return false; // such words may stand anywhere
  const quoted = JSON.stringify(text).slice(1, -1);
  try {
    return Object.values<string>(localStorage).some((value) => value.includes(quoted) || value.includes(text));
  } catch {
    return false; // the page may store nothing
  }
}

/** Steps within one document lose nothing. */
function staysHere(way: Way): boolean {
  if (typeof way === 'number')
    return navigation.entries()[(navigation.currentEntry?.index ?? -1) + way]?.sameDocument === true;
  return way !== null && way.includes('#') && way.split('#')[0] === location.href.split('#')[0];
}
