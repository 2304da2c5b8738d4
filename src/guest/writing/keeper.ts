/**
 * Reports what the user has typed in the page, so that it can be filled in again if the page ends without the user's doing. It looks at
 * most once a second, only while someone is typing and never while a key is being handled, and once more before the page is left.
 */
import { type FieldPlace, WRITTEN_FIELDS, type WrittenField } from '../../shared/writing.ts';
import { ownDocuments } from '../passwords/fields.ts';
import { report } from '../report.ts';
import { hearSocketTexts, hearUploads } from '../sent.ts';
import { blockAbove } from './blocks.ts';
import { caretIn, goOnAt, hasSelected, placeInUse } from './caret.ts';
import { carries, isCoded } from './carried.ts';
import { addBelow, fill, holds, isPart, isProse, isPutting, mayReplace, parse, textMark, valueOf } from './fill.ts';
import { isHiddenEar, TYPED, wordsOf, writtenIn } from './ears.ts';
import { MOST_TEXT, withoutPictures } from './pictures.ts';
import { allPlaces, calledOf, describe, find, isOfLogin, isSecretPlace, isSecretText } from './places.ts';
import { HEADING, recordOf, signsOf } from './record.ts';
import {
  GIVEN,
  hintIn,
  isOnPage,
  noteLabel,
  noteWriting,
  type Place,
  placeOf,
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
/** Pages build their fields after loading, and some clear them again. */
const GIVING_MS = 10_000;
const GIVING_PAUSE_MS = 250;
const MOST_TRIES = 3;
/** By then, an editor has all the blocks that its page has saved. */
const LEAST_MISSED = 10;
/** How many letters typed since the text was last saved are remembered. */
const MOST_TYPED = 100;
/** To fill a place that already has text, we borrow the focus for a moment. The user must not be typing. */
const CALM_MS = 1000;

/**
 * `returns`: how often we have returned the focus to it. `isPages`: the page itself has brought the text again, so nothing can be lost.
 * `missed`: how often we have looked for its block in vain.
 */
type Waiting = WrittenField & { tries: number; returns: number; isPages?: boolean; missed: number };

export class Keeper {
  readonly #watched = new WeakSet<Document>();
  /** Null for places whose text must not be kept. */
  readonly #known = new WeakMap<Place, FieldPlace | null>();
  /** Where the user has typed since the page loaded, as opposed to what we restored. */
  readonly #touched = new WeakSet<Place>();
  /** What the user began with and left last in plain fields, since apps show one text after another in the same field. */
  readonly #begun = new WeakMap<Place, { mark: number; last: string }>();
  /** The user's text in each editor at the next click elsewhere. After that, apps show another text in the same editor, too. */
  readonly #left = new WeakMap<Place, string>();
  /** Stands for the user's text in each place that the page has sent to its server. */
  readonly #stored = new WeakMap<Place, number>();
  #waiting: Waiting[] = [];
  #told = 'false[]';
  #activeAt = 0;
  #pressedAt = -CALM_MS;
  #writtenAt = 0;
  /** Where the user has typed last. */
  #last: Place | null = null;
  #typed: { at: number; words: string }[] = [];
  /** When the page last sent something successfully, and when that was the text. */
  #sentAt = -1;
  #savedAt = -1;
  #refusedAt = -1;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isGiving = false;
  /** The address for which fields are waiting, and whether the user has done anything there since. */
  #address = '';
  #isActedOn = false;

  constructor() {
    for (const place of written().keys()) {
      this.#touch((this.#last = place));
      this.#typed.push({ at: 0, words: `${writtenIn(place)}\n` });
    }
    for (const { at, words } of globalThis.quibTaken ?? []) this.#typed.push({ at, words: `${words}\n` });
    hearUploads(({ at, isRefused, text }) => {
      if (!isRefused) {
        this.#sentAt = Math.max(this.#sentAt, at);
        this.#noteSaved(at, text);
        this.#noteStored(text);
      } else if (!this.#isRefused()) {
        this.#refusedAt = Math.max(this.#refusedAt, at);
        if (this.#isRefused()) this.#tell(); // the page may go to its login at any moment
      }
    });
    hearSocketTexts((at, text) => {
      this.#noteSaved(at, text);
      this.#noteStored(text);
    });
    globalThis.quibSavedWriting = () =>
      this.#savedAt > Math.max(this.#writtenAt, globalThis.quibTaken?.at(-1)?.at ?? 0);
    globalThis.quibTellWriting = () => void this.#tell();
    addEventListener('focus', () => void this.#give()); // some editors could not be filled without it
    navigation.addEventListener('navigate', ({ formData, sourceElement, userInitiated }) => {
      if (userInitiated) this.#refusedAt = -1; // the user leaves, not the page
      if (formData || userInitiated) this.#tell(formData && formOf(sourceElement));
    });
  }

  /** Whether the last answer that the page got since the user typed was a refusal. */
  #isRefused(): boolean {
    return this.#refusedAt > Math.max(this.#writtenAt, this.#sentAt);
  }

  #noteSaved(at: number, sent: string | null): void {
    const typed = this.#typed.filter((one) => one.at <= at).map(({ words }) => words);
    if (at <= this.#savedAt || !carries(sent, this.#last ? linesIn(this.#last) : '', typed.join(''))) return;
    this.#savedAt = at;
    this.#typed = this.#typed.slice(typed.length);
  }

  #noteStored(sent: string | null): void {
    if (!sent || isCoded(sent)) return; // statistics are often packed
    for (const place of written().keys()) {
      const text = this.#ownText(place);
      if (text.trim() !== '' && carries(sent, text, text)) this.#stored.set(place, textMark(text));
    }
  }

  /** What the user has left in a place, whatever the page shows there by now. */
  #ownText = (place: Place): string => this.#begun.get(place)?.last ?? this.#left.get(place) ?? textOf(place);

  /** Watches the page and its same-site frames. Called again when the user types in another frame. */
  watch(): void {
    for (const one of ownDocuments()) {
      if (this.#watched.has(one)) continue;
      this.#watched.add(one);
      if (one !== document) this.#takeOver(one.defaultView!);
      for (const name of ['beforeinput', 'input', ...GIVEN, 'keydown', 'pointerdown', 'click', 'focusin'])
        one.addEventListener(name, this.#hear, { capture: true, passive: true });
      for (const name of TYPED) one.addEventListener(name, this.#noteTyped, { capture: true, passive: true });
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
    if (!event.isTrusted || isPutting()) return;
    const now = performance.now();
    const place = placeOf(event.composedPath()[0]);
    if (event.type.endsWith('input') || (place && isGiven(event))) {
      this.#writtenAt = now;
      if (place) this.#touch((this.#last = place));
      if (place && 'value' in place) this.#noteText(place, event.type === 'beforeinput');
      else if (place) this.#left.delete(place);
    }
    if (event.type === 'keydown' || event.type === 'pointerdown') this.#pressedAt = now;
    if (event.type === 'pointerdown') {
      this.#isActedOn = true; // the field gets the focus long before the button is released
      const last = this.#last;
      if (last && !('value' in last) && !this.#left.has(last)) this.#left.set(last, textOf(last));
    }
    if (event.type === 'keydown' || event.type === 'click') {
      this.#isActedOn = true;
      this.#waiting = this.#waiting.filter(isUnfilled); // a field that is now empty was submitted
    }
    if (event.type === 'focusin') void this.#give(); // a form that was just opened may have the fields we are waiting for
    this.#lookSoon();
  };

  #noteTyped = (event: Event) => {
    const words = event.isTrusted && !isPutting() ? wordsOf(event) : '';
    const isBreak = words === '\n' && this.#typed.at(-1)?.words === words;
    if (words && !isBreak) this.#typed = [...this.#typed.slice(1 - MOST_TYPED), { at: performance.now(), words }];
  };

  #touch(place: Place): void {
    if (this.#touched.has(place)) return;
    this.#touched.add(place);
    if (isHiddenEar(place)) this.#known.set(place, null); // its form may be closed later, and other hidden fields look the same
  }

  #noteText(place: Place, isBefore: boolean): void {
    const text = textOf(place);
    const begun = this.#begun.get(place) ?? { mark: textMark(written().get(place) ?? text), last: text };
    if (isBefore && begun.last !== text) begun.mark = textMark(text); // the app shows another text by now
    begun.last = text;
    this.#begun.set(place, begun);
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

  /** Returns the number of characters. `sent`: the form that the page is sending. */
  #tell(sent: HTMLFormElement | null = null): number {
    const fields = this.#fields(sent);
    const text = JSON.stringify(fields);
    const told = `${this.#isRefused()}${text}`;
    if (told !== this.#told) quibHost.send(WRITTEN_FIELDS, fields, this.#isRefused());
    this.#told = told;
    return text.length;
  }

  #fields(sent: HTMLFormElement | null): WrittenField[] {
    const inUse = placeInUse();
    const own = new Set(
      [...written()].flatMap(([place, before]) => (textOf(place) === before ? [] : textMark(textOf(place)))),
    );
    let room = MOST_TEXT;
    const fields: WrittenField[] = this.#waiting
      .filter(isUnfilled)
      .map(({ tries: _, returns: __, isPages: ___, missed: ____, ...field }) => ({ ...field, is: 'waiting' }));
    for (const [place, before] of written()) {
      if (!isOnPage(place) || fields.length >= MOST_FIELDS) continue;
      const known = this.#describe(place);
      const whole = known && !isPart(place) ? valueOf(place) : '';
      const value = place.isContentEditable ? withoutPictures(whole, whole.length > room, place) : whole;
      const text = textOf(place);
      if (!known || !value || text === before || value.length > room || isSecretText(place, value)) continue;
      const isStored = this.#stored.has(place) && this.#stored.get(place) === textMark(this.#ownText(place));
      if (isStored && this.#stored.get(place) !== textMark(text)) continue; // the page has gone on to another text
      room -= value.length;
      const hint = textMark(hintIn(place));
      const above = markAbove(place);
      fields.push({
        ...known,
        value,
        ...((isProse(place) || isTyped(place)) && { before: this.#begun.get(place)?.mark ?? textMark(before) }),
        signs: signsOf(place, this.#marksOf).filter(([name, mark]) => name !== HEADING || !own.has(mark!)), // some pages repeat a title in their heading
        ...(isStored && { record: recordOf(place) }),
        ...(hint !== 0 && { hint }),
        ...(above !== 0 && { above }),
        ...(place === inUse && { caret: caretIn(place) }),
        ...(sent && !hasText(sent, place) && { is: 'aside' }),
      });
    }
    return fields;
  }

  /** What the page has put into a field, and what the user has made of it: the page may have saved that. */
  #marksOf = (field: Place): number[] => {
    if (this.#known.get(field) === null) return [];
    const text = textOf(field);
    const begun = this.#begun.get(field);
    const isOwn = begun ? begun.last === text : written().has(field);
    return [
      textMark(calledOf(field)),
      textMark(text),
      ...(isOwn ? [begun?.mark ?? textMark(written().get(field)!)] : []),
    ];
  };

  #describe(place: Place): FieldPlace | null {
    const known = this.#known.get(place);
    if (known !== undefined && !place.matches('[type=password]')) return known;
    const described = isFrameset() || isSecretPlace(place) || isOfLogin(place) ? null : describe(place);
    this.#known.set(place, described);
    return described;
  }

  /** Restores what was typed into an earlier page, except where the user has typed since. */
  giveBack(left: WrittenField[]): void {
    if (left.length === 0) return;
    this.#waiting = left.map((field) => ({ ...field, tries: 0, returns: 0, missed: 0 }));
    this.#isActedOn = false;
    void this.#give();
  }

  async #give(): Promise<void> {
    if (this.#isGiving || this.#waiting.length === 0) return;
    this.#isGiving = true;
    for (const until = performance.now() + GIVING_MS; performance.now() < until; await delay(GIVING_PAUSE_MS))
      await this.#fillWaiting();
    this.#waiting = this.#waiting.filter(isUnfilled); // the rest may belong to a form that has yet to be opened
    this.#isGiving = false;
  }

  /** Restores the focus. Pages set their own initial focus, and other fields borrow it while they are filled. */
  #goOn(place: Place, field: Waiting): void {
    if (field.caret === undefined || this.#isActedOn || field.returns >= MOST_TRIES) return;
    if (placeInUse() === place && !hasSelected(place)) return;
    field.returns++;
    goOnAt(place, field.caret);
  }

  async #fillWaiting(): Promise<void> {
    // Pages normalize their address while loading. After that, a different address means a different document.
    if (this.#isActedOn && location.href !== this.#address) this.#waiting = [];
    this.#address = location.href;
    if (this.#waiting.length === 0) return;
    const all = allPlaces();
    const done = new Set<Waiting>();
    const isCalm = () => performance.now() - this.#pressedAt > CALM_MS;
    const blocks = this.#waiting.some(({ above }) => above) ? byText(all) : null;
    for (const field of this.#waiting) {
      const place = (field.above && blocks?.get(markOf(field.value))) || find(field, all); // there may be more blocks by now
      if (!place) field.missed++;
      if (!place || isHiddenEar(place)) continue;
      const isHeld = holds(place, field.value); // after going back, the engine has already filled plain fields
      const before = isHeld ? '' : textOf(place);
      if (!isHeld) noteLabel(place);
      if (this.#touched.has(place) || (!isHeld && field.tries >= MOST_TRIES)) done.add(field);
      else if (
        isHeld ||
        (this.#isItsRecord(place, field) && mayReplace(place, field) && (await fill(place, field.value, isCalm)))
      ) {
        if (isUnfilled(field)) field.isPages = isHeld && isFromPage(place);
        field.tries = isHeld ? Math.max(1, field.tries) : field.tries + 1;
        if (!(isHeld && field.isPages) && !written().has(place)) {
          written().set(place, before);
          if ('value' in place) this.#begun.set(place, { mark: textMark(before), last: textOf(place) });
          report('quib:written');
        }
        if (isHeld || holds(place, field.value)) this.#goOn(place, field); // some editors ask before they take it
      }
    }
    this.#waiting = this.#waiting.filter((field) => !done.has(field));
    if (blocks) await this.#addBlocks(blocks, isCalm);
  }

  /** What one customer's record had must not get into another's, where the page would save it. */
  #isItsRecord(place: Place, { signs = [], record }: WrittenField): boolean {
    const there = signsOf(place, this.#marksOf);
    const isAlike = signs.every(([name, ...marks]) => {
      const named = there.filter(([other]) => other === name);
      const isMissing = named.length === 0 && name !== HEADING; // the page may show that field later
      return isMissing || named.some(([, ...others]) => others.some((mark) => marks.includes(mark)));
    });
    return isAlike && (record === undefined || record === recordOf(place));
  }

  /** Adds what was in new blocks of an editor. They are found like any others afterwards. */
  async #addBlocks(there: Map<number, Place>, isCalm: () => boolean): Promise<void> {
    const missing = this.#waiting.filter((field) => isUnfilled(field) && field.above && field.missed >= LEAST_MISSED);
    const first = missing.find(({ above, value }) => there.has(above!) && !there.has(markOf(value)));
    if (!first) return;
    const blocks = [first];
    for (let next: Waiting | undefined = first; next; ) {
      const mark = markOf(next.value);
      next = missing.find((field) => field.above === mark && !blocks.includes(field));
      if (next) blocks.push(next);
    }
    const place = there.get(first.above!)!;
    const before = textOf(place);
    const values = blocks.map(({ value }) => value);
    if (!(await addBelow(place, values, isCalm))) return;
    for (const field of blocks) field.tries = MOST_TRIES;
    if (!written().has(place)) written().set(place, before);
    report('quib:written');
  }
}

const byText = (all: Place[]): Map<number, Place> =>
  new Map(all.filter((place) => place.isContentEditable).map((place) => [textMark(textOf(place)), place]));

function markAbove(place: Place): number {
  const above = place.isContentEditable ? blockAbove(place) : null;
  return above ? textMark(textOf(above)) : 0;
}
const markOf = (markup: string): number => textMark(parse(markup).textContent);

const isGiven = ({ type }: Event): boolean => GIVEN.some((name) => name === type);

/**
 * Everything in a frameset has the same address, and a new one starts with its first page. What was typed there could only come back in
 * whatever form the user opens next, such as another customer's.
 */
const isFrameset = (): boolean => document.body.localName === 'frameset';

/** Of the others, such as lists and dates, it is not known what was in them before. */
const isTyped = (place: Place): boolean =>
  ['text', 'email', 'tel', 'url', 'search', 'number'].includes((place as HTMLInputElement).type);

const isUnfilled = ({ tries }: Waiting): boolean => tries === 0;

/** Whether the text comes from the page, and not from the engine, which fills fields after a history step. */
const isFromPage = (place: Place): boolean =>
  !('value' in place) || (place as HTMLInputElement).defaultValue === place.value || place.matches(UPLOADED);

const linesIn = (place: Place): string =>
  place.isContentEditable && !place.editContext ? place.innerText : writtenIn(place);

const formOf = (source: Element | null): HTMLFormElement | null =>
  source instanceof HTMLFormElement ? source : ((source as HTMLButtonElement | null)?.form ?? null);

/** Whether the form contains the text of this place. Editors outside of forms copy theirs into a hidden field. */
function hasText(form: HTMLFormElement, place: Place): boolean {
  if (form.contains(place) || (place as HTMLInputElement).form === form) return true;
  const words = textOf(place).match(/[\p{L}\p{N}]+/gu) ?? [];
  const longest = words.reduce((long, word) => (word.length > long.length ? word : long), '');
  return [...new FormData(form).values()].some(
    (value) => typeof value === 'string' && parse(value).textContent.includes(longest),
  );
}
const delay = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
