/**
 * Makes sure that nothing the user typed or recorded is lost without a question. The engine closes embedded pages without asking their listeners, so
 * this script does: they get the same event, and their answer counts.
 */
import { LEAVE_QUESTION, RELOAD_QUESTION } from '../shared/guest-reports.ts';
import type { LeaveQuestion } from '../shared/guest-wire.ts';
import { PDF_IS_CHANGED } from '../shared/page-questions.ts';
import { ownDocuments } from './passwords/fields.ts';
import { unsavedRecordings } from './recordings.ts';
import { hasSentFile, hearOfUploads, isUploading } from './uploads.ts';
import { lettersInCells, noteCells } from './writing/cells.ts';
import { isHiddenEar, writtenIn } from './writing/ears.ts';
import { hasMovedText } from './writing/moved.ts';
import { hasPictures } from './writing/pictures.ts';
import { FORM_TEXT, isInStorage } from './writing/stored.ts';
import { lettersTaken, noteTaken } from './writing/taken.ts';
import { isForSubmit, noteWriting, type Place, UPLOADED, written } from './writing/written.ts';

/** The destination: steps through the history, or an address. Null if the page is closed or reloaded. */
export type Way = number | string | null;

declare global {
  var quibMinds: (way: Way) => boolean | Promise<boolean>;
  var quibHoldsWork: () => boolean | Promise<boolean>;
  var quibWouldMiss: (way: Way) => boolean | Promise<boolean>;
  var quibStaysHere: (way: Way) => boolean;
  /** The same question to a document of another site in the page, which the page's main document can't reach. */
  var quibFrameMinds: () => boolean;
  /** Whether the user has typed something in a form or a letter that they would miss. */
  var quibHoldsLetter: (() => boolean) | undefined;
  /** Whether there is an editor with text, whoever wrote it. */
  var quibHoldsText: () => boolean;
  /** Whether we have already sent the page its "beforeunload". Frames of the same site read this from each other. */
  var quibTold: boolean | undefined;
}

/** The engine still sends its own event after ours, and pages would run their handlers twice. */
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
  // A closed tab can be brought back as it was, unless its camera or microphone was on. After a while, the text in its fields can, but neither a
  // changed PDF, nor photos in a letter, nor the text in an editor that renders it itself.
  globalThis.quibMinds = (way) =>
    !staysHere(way) &&
    (wantsToStay() ||
      isUploading() ||
      unsavedRecordings().includes('live') ||
      isLongText(texts().filter(isHiddenEar)) ||
      hasPictures() ||
      isChangedPdf());
  globalThis.quibHoldsWork = () =>
    wantsToStay() || isUploading() || hasFilledField() || unsavedRecordings().length > 0 || isChangedPdf();
  globalThis.quibStaysHere = staysHere;
  globalThis.quibWouldMiss = (way) =>
    !staysHere(way) &&
    (wantsToStay() || isUploading() || hasFilledForm() || unsavedRecordings().length > 0 || isChangedPdf());
  globalThis.quibHoldsText = () => holdsText(window);
  // Some pages delete their own copy when they are left, and some servers take a form only to say that it failed.
  globalThis.quibHoldsLetter = () => hasFilledForm(texts(() => false));
  for (const question of ['quibMinds', 'quibWouldMiss'] satisfies LeaveQuestion[])
    addEventListener(question, (event) => {
      if (globalThis[question]((event as CustomEvent<Way>).detail) === true) event.preventDefault();
    });
  hearOfUploads();
  noteWriting();
  noteCells(PASSING_FIELDS);
  noteTaken();
  // The frame asks before it navigates the page. This covers the page's own links, forms, and scripts.
  navigation.addEventListener('navigate', (event) => {
    const { cancelable, defaultPrevented, destination, downloadRequest, formData, navigationType, userInitiated } =
      event;
    if (
      !cancelable ||
      defaultPrevented ||
      destination.sameDocument ||
      downloadRequest !== null ||
      !/^https?:/.test(destination.url)
    )
      return;
    // Pages go on by themselves after an upload, and people click twice to send a form.
    const endsWork = userInitiated && !formData && (isUploading() || hasPictures() || globalThis.quibHoldsFiles?.());
    if ((wantsToStay() || endsWork) && !confirm(navigationType === 'reload' ? RELOAD_QUESTION : LEAVE_QUESTION))
      event.preventDefault();
  });
}

/**
 * In a frame. Frames that belong to the site around them are asked by it. A closed tab does not keep a page whose microphone is on, and so a
 * recording counts even if it has ended.
 */
export function guardFrame(): void {
  globalThis.quibFrameMinds = () =>
    !isWithinReach(window.parent) && (objects(window) || unsavedRecordings().length > 0);
}

const isWithinReach = (view: Window): boolean => {
  try {
    return Boolean(view.document);
  } catch {
    return false;
  }
};

/** Whether the page objects to being left. It may close right afterwards, so typed text is reported first. */
function wantsToStay(): boolean {
  globalThis.quibTellWriting?.();
  return objects(window) || unsavedRecordings().includes('running');
}

/** Asks the page and its same-site frames. The main process asks the others (`quibFrameMinds`). */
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

/** The engine's viewer shows the file in a frame that we can't reach from here. */
const isChangedPdf = (): boolean | Promise<boolean> =>
  ownDocuments().some(({ contentType }) => contentType === 'application/pdf') &&
  (quibHost.invoke(PDF_IS_CHANGED) as Promise<boolean>);

type Field = HTMLInputElement | HTMLTextAreaElement;

/** Checked before the browser discards a page on its own: most pages do not object, even if the user has typed something. */
const hasFilledField = (): boolean =>
  texts().length > 0 ||
  hasUnsentCells() ||
  hasMovedText() ||
  hasPictures() ||
  globalThis.quibHoldsFiles?.() === true ||
  [...document.querySelectorAll<Field>('input, textarea')].some(
    (field) => field.value !== field.defaultValue && field.checkVisibility() && !hasSentFile(field),
  );

/** Whether to ask before navigating or closing the window: nobody misses a search, a login, or a word in a filter. */
function hasFilledForm(typed = texts()): boolean {
  const missed = typed.filter(
    (place) => !place.matches(PASSING_FIELDS) && !place.closest('form')?.querySelector('[type=password]'),
  );
  if (hasUnsentCells() || hasMovedText() || hasPictures() || globalThis.quibHoldsFiles?.()) return true;
  return missed.length >= FORM_FIELDS || isLongText(missed);
}
const isLongText = (places: Place[]): boolean =>
  places.map((place) => writtenIn(place).trim()).join('').length >= FORM_TEXT;
const hasUnsentCells = (): boolean =>
  globalThis.quibSavedWriting?.() !== true && lettersInCells() + lettersTaken() >= FORM_TEXT;

/** A page can move a letter that someone is writing into a popup, and the popup's own page then knows of no typing. */
function holdsText(view: Window): boolean {
  if (globalThis.quibSavedWriting?.() === true) return false;
  try {
    const places = [
      ...view.document.querySelectorAll<Place>('textarea:enabled:read-write, [contenteditable]:read-write'),
    ];
    return (
      places.some((place) => place.checkVisibility() && writtenIn(place).trim().length >= FORM_TEXT) ||
      Array.from({ length: view.length }, (_, index) => view[index]!).some(holdsText)
    );
  } catch {
    return false; // a frame of another site
  }
}

const PASSING_FIELDS =
  '[type=password], [type=search], [role=searchbox], [role=combobox], [name=q], [role=search] *, search *';
const FORM_FIELDS = 3;
/** The places with the user's text that would be lost with the page. `isKept`: whether the page or a server has it. */
const texts = (isKept = isStored): Place[] =>
  [...written()].flatMap(([place, before]) => {
    const text = place.matches('select, [type=checkbox], [type=radio]') ? '' : writtenIn(place);
    const isEditor = place.isContentEditable || isHiddenEar(place);
    const isUploaded = (isEditor && !isForSubmit(place)) || place.matches(UPLOADED); // pages upload what is typed in most rich text editors
    const isSent = isUploaded && globalThis.quibSavedWriting?.() === true;
    const isMissed =
      text.trim() !== '' &&
      text !== before &&
      !isSent &&
      !hasSentFile(place) &&
      place.checkVisibility() &&
      !isKept(place);
    return isMissed ? place : [];
  });

/** Of what was typed into an editor, the longest line is enough. */
const isStored = (place: Place): boolean =>
  globalThis.quibSavedField?.(place) === true ||
  isInStorage(isHiddenEar(place) ? writtenIn(place).split('\n') : [writtenIn(place)]);

/** Navigating within one document loses nothing. */
function staysHere(way: Way): boolean {
  if (typeof way === 'number')
    return navigation.entries()[(navigation.currentEntry?.index ?? -1) + way]?.sameDocument === true;
  return way !== null && way.includes('#') && way.split('#')[0] === location.href.split('#')[0];
}
