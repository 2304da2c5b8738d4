/**
 * Reports what the user has typed in the page, so that it can be offered again if the page ends without their doing. It looks at most once a
 * second, only while someone is typing and never while a key is being handled, and once more before the page is left.
 */
import { carries, carriesField, isCoded } from '../../shared/carried.ts';
import type { Sent } from '../../shared/guest-wire.ts';
import { SAME_PRESS_MS, sharedTime } from '../../shared/press-time.ts';
import { type Typing, WRITTEN_FIELDS, type WrittenField } from '../../shared/writing.ts';
import { ownDocuments } from '../passwords/fields.ts';
import { hearAllUploads, hearSocketTexts } from '../sent.ts';
import { isHiddenEar, TYPED, wordsOf, writtenIn } from './ears.ts';
import { MOST_TEXT, withoutPictures } from './pictures.ts';
import { asksForLogin, calledOf, isOfLogin, isSecretPlace, isSecretText, labelOf, valueOf } from './places.ts';
import {
  formAround,
  GIVEN,
  isForSubmit,
  isOnPage,
  noteWriting,
  type Place,
  placeOf,
  submitted,
  textOf,
  UPLOADED,
  written,
} from './written.ts';

const PAUSE_MS = 1000;
/** Checking the fields may take at most 1/`SHARE` of the time. */
const SHARE = 50;
/** Long texts take the engine long to transfer, so they are reported less often: this many characters per millisecond. */
const PACE = 50;
/** A page may clear its fields a while after submitting them. */
const WATCHED_MS = 30_000;
const MOST_FIELDS = 200;
/** How many letters typed since the text was last saved are remembered. */
const MOST_TYPED = 100;
/** How long a page may take to send a form that was submitted. */
const LATEST_MS = 10_000;

export class Keeper {
  readonly #watched = new WeakSet<Document>();
  /** Whether the text in a place may be kept, decided when the user began to type there. */
  readonly #isKept = new WeakMap<Place, boolean>();
  readonly #isForLogin = new WeakMap<Place, boolean>();
  #told = '';
  #activeAt = 0;
  #writtenAt = 0;
  /** Where the user has typed last. */
  #last: Place | null = null;
  #typed: { at: number; words: string }[] = [];
  /** When the page last sent the text successfully. */
  #savedAt = -1;
  /** What was in fields when a server took it. */
  readonly #savedFields = new WeakMap<Place, string>();
  /** What the form contains that the page is sending. The answer may take long, and until then this page stays. */
  #sent: Set<Place> | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor() {
    for (const place of written().keys()) {
      this.#touch(place);
      this.#typed.push({ at: 0, words: `${writtenIn(place)}\n` });
    }
    for (const { at, words } of globalThis.quibTaken ?? []) this.#typed.push({ at, words: `${words}\n` });
    hearAllUploads((sent) => {
      const { at, isRefused, text, isBeacon } = sent;
      const isUnreadable = text === null || isCoded(text);
      if (!isRefused && !(isBeacon && isUnreadable)) this.#noteSaved(at, text); // statistics are often packed
      if (!isRefused) this.#noteFields(sent);
    });
    hearSocketTexts((at, text) => this.#noteSaved(at, text, SAME_PRESS_MS)); // the window's clock may be behind
    globalThis.quibSavedWriting = () =>
      this.#savedAt > Math.max(this.#writtenAt, globalThis.quibTaken?.at(-1)?.at ?? 0);
    globalThis.quibSavedField = (place) =>
      this.#savedFields.get(place) === linesIn(place) && !formAround(place)?.querySelector('[aria-invalid=true]');
    globalThis.quibTellWriting = () => void this.#tell();
    navigation.addEventListener('navigate', ({ formData, sourceElement, destination }) => {
      if (destination.sameDocument) return;
      const isSent = !formData && globalThis.quibSavedWriting!(); // by a script, which now goes on
      const form = formData && formOf(sourceElement);
      this.#sent = form && new Set([...written().keys()].filter((place) => hasText(form, place)));
      this.#tell(isSent);
    });
  }

  #noteSaved(at: number, sent: string | null, late = 0): void {
    const typed = this.#typed.filter((one) => one.at <= at).map(({ words }) => words);
    if (at + late <= this.#savedAt || !carries(sent, this.#last ? linesIn(this.#last) : '', typed.join(''))) return;
    this.#savedAt = at + late;
    this.#typed = this.#typed.slice(typed.length);
    this.#lookSoon(); // some pages save long after the last letter
  }

  /**
   * Before a form is submitted, pages may send just a draft of it, or ask for a preview. Afterward, a script sends what is in its fields, or the
   * engine does, into a frame. Without a form, the page has to say that it wants something stored.
   */
  #noteFields({ at, text, size, hasFile, isForm, storedAt }: Sent): void {
    const isUnknown = text === null && (isForm || hasFile || size !== null); // a file of the form, or statistics
    const isAll = at >= this.#writtenAt;
    for (const place of isUnknown ? [] : written().keys()) {
      const form = formAround(place);
      const submittedAt = (form && submitted().get(form)) ?? Number.POSITIVE_INFINITY;
      const isSubmitted = at >= submittedAt && at < submittedAt + LATEST_MS; // later, the page may not have sent the form at all
      const isStored = isForm ? form !== null : Boolean(storedAt) && text !== null && !isForSubmit(place);
      const lines = linesIn(place);
      if ((isSubmitted || (isAll && isStored)) && carriesField(text, lines)) this.#savedFields.set(place, lines);
    }
  }

  /** Watches the page and its same-site frames. Called again when the user types in another frame. */
  watch(): void {
    for (const one of ownDocuments()) {
      if (this.#watched.has(one)) continue;
      this.#watched.add(one);
      if (one !== document) this.#takeOver(one.defaultView!);
      for (const name of ['beforeinput', 'input', ...GIVEN, 'keydown', 'pointerdown', 'click'])
        one.addEventListener(name, this.#hear, { capture: true, passive: true });
      for (const name of TYPED) one.addEventListener(name, this.#noteTyped, { capture: true, passive: true });
    }
    for (const place of written().keys()) {
      if (this.#isKept.has(place) || this.#isInLogin(place)) continue;
      this.#touch(place);
      this.#writtenAt = performance.now(); // text that was just restored, and that the page can't have saved before
    }
    this.#lookSoon();
  }

  #takeOver(frame: Window): void {
    noteWriting(frame);
    for (const [place, before] of (frame as unknown as typeof globalThis).quibWritten ?? []) {
      if (written().has(place)) continue;
      written().set(place, before);
      this.#touch(place);
    }
  }

  #hear = (event: Event) => {
    if (!event.isTrusted) return;
    const place = placeOf(event.composedPath()[0]);
    const isWritten = event.type.endsWith('input') || (place && GIVEN.some((name) => name === event.type));
    if (isWritten && !this.#isInLogin(place)) {
      this.#writtenAt = performance.now();
      if (place) this.#touch(place);
    }
    this.#lookSoon();
  };

  #noteTyped = (event: Event) => {
    const isWritten = event.isTrusted && !this.#isInLogin(placeOf(event.composedPath()[0]));
    const words = isWritten ? wordsOf(event) : '';
    const isBreak = words === '\n' && this.#typed.at(-1)?.words === words;
    if (words && !isBreak) this.#typed = [...this.#typed.slice(1 - MOST_TYPED), { at: performance.now(), words }];
  };

  #touch(place: Place): void {
    if (!this.#isInLogin(place)) this.#last = place;
    this.#mayKeep(place);
  }

  /** Sites ask for a new login above what someone is writing. What is typed there is never in what they save afterward. */
  #isInLogin(place: Place | null): boolean {
    if (!place) return false;
    const isIn = this.#isForLogin.get(place) ?? (place.matches('[type=password]') || isOfLogin(place));
    this.#isForLogin.set(place, isIn);
    return isIn;
  }

  #mayKeep(place: Place): boolean {
    const may = this.#isKept.get(place) ?? (!isHiddenEar(place) && !isSecretPlace(place) && !isOfLogin(place));
    this.#isKept.set(place, may);
    return may;
  }

  #lookSoon(): void {
    this.#activeAt = performance.now();
    this.#timer ??= setTimeout(() => this.#look(), PAUSE_MS);
  }

  #look(): void {
    const start = performance.now();
    const size = this.#tell();
    const end = performance.now();
    const isWatched = end - this.#activeAt < WATCHED_MS;
    const pause = Math.max(PAUSE_MS, (end - start) * SHARE, size / PACE);
    this.#timer = isWatched ? setTimeout(() => this.#look(), pause) : undefined;
  }

  /** Returns the number of characters. */
  #tell(isSaved = false): number {
    const fields = !isSaved && globalThis.quibHoldsLetter?.() ? this.#fields() : [];
    const told = JSON.stringify(fields);
    const typing: Typing = { at: sharedTime(this.#writtenAt), asksForLogin: ownDocuments().some(asksForLogin) };
    if (told !== this.#told) quibHost.send(WRITTEN_FIELDS, fields, typing);
    this.#told = told;
    return told.length;
  }

  #fields(): WrittenField[] {
    let room = MOST_TEXT;
    const fields: WrittenField[] = [];
    for (const [place, before] of [...written()].sort(([one], [other]) => order(one, other))) {
      if (fields.length >= MOST_FIELDS || !isOnPage(place) || textOf(place) === before) continue;
      if (!this.#mayKeep(place) || place.matches('[type=password], [type=radio]:not(:checked)')) continue;
      const isRich = !('value' in place);
      const text = isRich ? richText(place) : shownIn(place);
      const value = isRich ? undefined : valueOf(place);
      if (!(value || text.trim()) || text.length > room || isSecretText(place, text)) continue;
      room -= text.length;
      const markup = isRich ? withoutPictures(place.innerHTML, room) : undefined;
      room -= markup?.length ?? 0;
      fields.push({
        ...{ called: calledOf(place), id: place.id, label: labelOf(place), text },
        ...(markup && { markup }),
        ...(value !== undefined && { value, before }),
        ...(this.#sent?.has(place) === false && { isAside: true }),
        ...(isSaved(place) && { isSaved: true }),
      });
    }
    return fields;
  }
}

const isSaved = (place: Place): boolean =>
  globalThis.quibSavedField?.(place) === true || (place.matches(UPLOADED) && globalThis.quibSavedWriting?.() === true);

const order = (one: Place, other: Place): number =>
  one.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1;

/** Nothing for boxes: what they say is their label. */
function shownIn(place: Place): string {
  if (place.matches('[type=checkbox], [type=radio]')) return '';
  const options = (place as HTMLSelectElement).selectedOptions as HTMLCollectionOf<HTMLOptionElement> | undefined;
  return options ? Array.from(options, ({ text }) => text).join(', ') : textOf(place);
}

/** An empty line in an editor is a block with a line break, which the engine counts as two lines. */
function richText(place: Place): string {
  const text = place.innerText;
  if (!place.querySelector(':is(div, p) > br:only-child')) return text;
  return text.replace(/\n{3,}/g, ({ length }) => '\n'.repeat(Math.ceil((length + 1) / 2)));
}

const linesIn = (place: Place): string =>
  place.isContentEditable && !place.editContext ? place.innerText : writtenIn(place);

const formOf = (source: Element | null): HTMLFormElement | null =>
  source instanceof HTMLFormElement ? source : ((source as HTMLButtonElement | null)?.form ?? null);

/**
 * Whether the form contains the text of this place. Pages copy it into a hidden field if it was typed outside of the form, and may convert it if
 * it is rich. A caption may well repeat a word or two.
 */
function hasText(form: HTMLFormElement, place: Place): boolean {
  if (form.contains(place) || (place as HTMLInputElement).form === form) return true;
  const texts = [...new FormData(form).values()].filter((value) => typeof value === 'string');
  const text = linesIn(place).trim();
  const isPlain = 'value' in place && !isHiddenEar(place);
  return isPlain ? texts.some((one) => one.includes(text)) : carriesField(texts.join('\n'), text);
}
