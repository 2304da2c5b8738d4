/**
 * What the user typed must not be lost without a word. The engine lets embedded pages go without the question that they may
 * have for this, so it is put here: their listeners hear the same event, and what they answer counts.
 */
import { LEAVE_QUESTION } from '../shared/guest-reports.ts';
import { report } from './report.ts';

/** Where the page is to go: steps through its history, or an address. Nothing for a page that is closed or loaded anew. */
export type Way = number | string | null;

declare global {
  var quibMinds: (way: Way) => boolean;
  var quibHoldsWork: () => boolean;
  var quibWouldMiss: (way: Way) => boolean;
}

export function guardWork(): void {
  globalThis.quibMinds = (way) => !staysHere(way) && wantsToStay();
  globalThis.quibHoldsWork = () => wantsToStay() || hasFilledField();
  globalThis.quibWouldMiss = (way) => !staysHere(way) && (wantsToStay() || hasFilledForm());
  rememberFields();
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
  const [place] = event.composedPath();
  return (
    (key.length === 1 || key === 'Process') &&
    !ctrlKey &&
    !metaKey &&
    place instanceof HTMLElement &&
    (place.isContentEditable || place.matches('input, textarea') || place.ownerDocument.designMode === 'on')
  );
}

/** Asks the page and the frames of its own site in it; others cannot be reached from here. */
function wantsToStay(view: Window = window): boolean {
  if (!view.navigator.userActivation.hasBeenActive) return false;
  const event = view.document.createEvent('BeforeUnloadEvent') as BeforeUnloadEvent;
  event.initEvent('beforeunload', false, true);
  view.dispatchEvent(event);
  return (
    event.defaultPrevented ||
    String(event.returnValue) !== '' ||
    Array.from({ length: view.length }, (_, index) => view[index]!).some((frame) => {
      try {
        return wantsToStay(frame);
      } catch {
        return false;
      }
    })
  );
}

type Field = HTMLInputElement | HTMLTextAreaElement;
/** What stood in each field before the user wrote there. */
const filled = new Map<Field, string>();

function rememberFields(): void {
  addEventListener(
    'beforeinput',
    (event) => {
      const [field] = event.composedPath() as [Field];
      if (!event.isTrusted || !(field instanceof HTMLElement) || !field.matches('input, textarea') || filled.has(field))
        return;
      for (const old of filled.keys()) if (!old.isConnected) filled.delete(old);
      filled.set(field, field.value);
    },
    { capture: true, passive: true },
  );
}

/** Asked before the browser takes the page away by itself: most pages do not object, and yet somebody may have typed into them. */
const hasFilledField = (): boolean =>
  texts().length > 0 ||
  [...document.querySelectorAll<Field>('input, textarea')].some(
    (field) => field.value !== field.defaultValue && field.checkVisibility(),
  );

/** Worth a question when the page is led elsewhere or its window closes: nobody misses a search, a login or a word in a filter. */
function hasFilledForm(): boolean {
  const written = texts().filter(
    (field) => !field.matches(PASSING_FIELDS) && !field.form?.querySelector('[type=password]'),
  );
  return written.length >= FORM_FIELDS || written.map(({ value }) => value.trim()).join('').length >= FORM_TEXT;
}
const PASSING_FIELDS =
  '[type=password], [type=search], [role=searchbox], [role=combobox], [name=q], [role=search] *, search *';
const FORM_FIELDS = 3;
const FORM_TEXT = 12;

/** The fields that hold what the user wrote there. */
const texts = (): Field[] =>
  [...filled].flatMap(([field, before]) =>
    field.value.trim() !== '' && field.value !== before && field.checkVisibility() ? field : [],
  );

/** Steps within one document lose nothing. */
function staysHere(way: Way): boolean {
  if (typeof way === 'number')
    return navigation.entries()[(navigation.currentEntry?.index ?? -1) + way]?.sameDocument === true;
  return way !== null && way.includes('#') && way.split('#')[0] === location.href.split('#')[0];
}
