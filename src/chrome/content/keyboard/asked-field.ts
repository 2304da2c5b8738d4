/**
 * A field of the frame that a key has opened: the address field, the find bar, the picker of a split. Until the engine has moved the
 * keyboard there, what is typed for the field goes to the page that was left, which sends it here, or to no element of the frame at all.
 * These keys can arrive in any order, so each is inserted according to the time it was pressed.
 */
import { flushSync } from 'react-dom';
import { host } from '#host';
import { habitualCommand, keyToCommand } from '../../../shared/keys.ts';
import { editOf, isLetter, type PageKey, pageKey, passedOn, type TimedKey } from '../../../shared/page-key.ts';
import { sharedTime } from '../../../shared/press-time.ts';
import { isMac } from '../../ui/keys.ts';
import { lettersToCome } from './left-page.ts';
import { passToPage } from './page-to-come.ts';
import { fieldWasLeft } from './typed-ahead.ts';

export type FieldOptions = {
  /** Replaces the text in the field. */
  change(text: string): void;
  /** Enter opens a page, and later keys are meant for that page. */
  leadsOn?: boolean;
  /** Whether the field hides this element. Keys that reach a hidden element are for the field. */
  hides?(element: Element): boolean;
};
/** `leaves`: the key ends the use of the field. Later keys are handled even though the field is gone. */
type Held = { time: number; leaves: boolean; act(): void };

export class AskedField {
  readonly #field: HTMLInputElement;
  readonly #options: FieldOptions;
  /** When each letter was pressed. If the counts differ, the text is older or was edited in the middle. */
  #times: number[] = [];
  /** Keys that the field has handled. An Escape or Enter that arrives through the page may be older than the last of them. */
  #done: TimedKey[] = [];
  /**
   * Keys waiting for the previous page to send all its letters; null from then on. Letters are inserted by press time. Keys that act on the
   * text wait here, and so does everything pressed after them.
   */
  #held: Held[] | null = [];
  #letters: Promise<void> | null = null;
  /** Settles when a paste or similar edit is done, which only the engine can do. Later keys wait for it. */
  #editing: Promise<void> | null = null;
  #isOpen = true;
  #escaped = 0;
  /** When Escape closed the field. On a busy machine, the field stays for a while, and later keys are meant for the page. */
  #closed = Number.POSITIVE_INFINITY;

  /** `early` returns what was typed before the field existed. */
  constructor(field: HTMLInputElement, options: FieldOptions, early: () => TimedKey[]) {
    this.#field = field;
    this.#options = options;
    field.addEventListener('input', this.#note);
    addEventListener('keydown', this.#hear, true);
    // not during this render
    queueMicrotask(() => {
      for (const typed of early()) this.take(typed);
      this.#awaitLetters();
    });
  }

  /** The field was requested again. */
  again(): void {
    this.#closed = Number.POSITIVE_INFINITY;
    this.#held ??= [];
    this.#awaitLetters();
  }

  /** Whether Enter was pressed and waits for letters that are still on their way. */
  get isEntered(): boolean {
    return this.#isLeftBefore(Number.POSITIVE_INFINITY);
  }

  end(): void {
    this.#isOpen = false;
    this.#field.removeEventListener('input', this.#note);
    removeEventListener('keydown', this.#hear, true);
    fieldWasLeft(this.#escaped);
  }

  /** Takes a key meant for the field but received elsewhere. */
  take(typed: TimedKey): void {
    const { key, time } = typed;
    if (time > this.#closed) return passToPage([typed]);
    if (this.#isLeftBefore(time)) return this.#hold({ time, leaves: true, act: () => passToPage([typed]) });
    if (key.key === 'Escape') return this.#escape(typed);
    if (this.#mustWait(key, time)) return this.#hold({ time, leaves: this.#leaves(key), act: () => this.take(typed) });
    const edit = editOf(key);
    if (edit) this.#editing ??= Promise.resolve();
    this.#inTurn(() => (edit ? this.#edit(edit, time) : this.#press(typed)));
  }

  readonly #hear = (event: KeyboardEvent): void => {
    const { isTrusted } = event;
    const target = event.target as Element;
    const { hides } = this.#options;
    const isHidden = hides?.(target) === true;
    if (!isHidden && !(isTrusted && (hides || target === this.#field))) return;
    const key = passedOn(event) ?? (event.key === 'Enter' ? pageKey(event) : null);
    const time = sharedTime(event.timeStamp);
    const isWaiting = isTrusted && (this.#editing !== null || this.#mustWait(key, time));
    if (isTrusted && this.#isForNextPlace(event, time))
      this.#hold({ time, leaves: true, act: () => pressAgain(event, time) });
    else if (key && event.key !== 'Tab' && (isHidden || isWaiting)) {
      if (event.key === 'Enter') this.#enter(event, { key, time });
      else this.take({ key, time });
    } else {
      if (event.key === 'Escape') this.#escaped = time;
      if (event.key === 'Escape' && target === this.#field && !event.isComposing) this.#closed = time;
      if (key && isTrusted) this.#done.push({ key, time });
      return;
    }
    event.preventDefault();
    event.stopPropagation(); // or the field would handle it right away
  };

  // Keys that wait

  #awaitLetters(): void {
    const letters = lettersToCome();
    this.#letters = letters;
    if (letters) void letters.then(() => letters === this.#letters && this.#release());
    else this.#release();
  }

  #release(): void {
    const held = this.#held ?? [];
    this.#held = null;
    for (const { leaves, act } of held.sort((one, other) => one.time - other.time)) {
      if (leaves) flushSync(() => {}); // Enter has closed this field, and the next one must not start with its text
      if (this.#isOpen || leaves) act();
    }
  }

  #hold(held: Held): void {
    this.#held?.push(held);
  }

  #isBehind = (time: number): boolean => this.#held?.some((held) => held.time < time) === true;
  #mustWait = (key: PageKey | null, time: number): boolean =>
    this.#held !== null && (!key || !isLetter(key) || this.#isBehind(time));
  /** Whether a waiting key leaves this field, so that later keys are meant for the next place. */
  #isLeftBefore = (time: number): boolean => this.#held?.some((held) => held.leaves && held.time < time) === true;
  /** Keys pressed after Enter wait with it, including commands such as Ctrl+T. */
  #isForNextPlace = (event: KeyboardEvent, time: number): boolean =>
    this.#isLeftBefore(time) ||
    (this.#isBehind(time) && event.key !== 'Escape' && (keyToCommand(event) ?? habitualCommand(event, isMac)) !== null);

  #inTurn(act: () => unknown): void {
    if (!this.#editing) return void act();
    const turn = this.#editing.then(async () => {
      if (this.#isOpen) await act();
      if (this.#editing === turn) this.#editing = null;
    });
    this.#editing = turn;
  }

  // What keys do

  #leaves = ({ key }: PageKey): boolean => key === 'Escape' || (key === 'Enter' && this.#options.leadsOn === true);

  /** Enter with Alt or Ctrl opens the address elsewhere, so the field gets the original event. */
  #enter(event: KeyboardEvent, typed: TimedKey): void {
    const act = () => this.#press(typed, event);
    if (this.#held) this.#hold({ time: typed.time, leaves: this.#leaves(typed.key), act: () => this.#inTurn(act) });
    else this.#inTurn(act);
  }

  /** Escape doesn't wait for letters. Waiting keys that were pressed after it are for the page again. */
  #escape(typed: TimedKey): void {
    const later = (this.#held ?? []).filter(({ time }) => time > typed.time);
    this.#held = null;
    this.#escaped = typed.time;
    this.#inTurn(() => {
      this.#press(typed);
      for (const { act } of later) act();
    });
  }

  #press(typed: TimedKey, event: KeyboardEventInit = { key: typed.key.key, bubbles: true, cancelable: true }): void {
    const { key, time } = typed;
    const later = this.#leaves(key) ? this.#takeOutAfter(time) : [];
    if (key.key === 'Escape') this.#closed = time;
    this.#done.push(typed);
    if (isLetter(key)) this.#change(time, 0, key.text);
    else if (key.key === 'Backspace') this.#change(time, 1);
    else this.#field.dispatchEvent(new KeyboardEvent('keydown', event));
    passToPage(later);
  }

  /** Undoes and returns what was typed in the field after the key that leaves it. It is meant for the page. */
  #takeOutAfter(time: number): TimedKey[] {
    const { text, times } = this.#text;
    const end = times?.findIndex((other) => other > time) ?? -1;
    if (end >= 0) this.#write(text.slice(0, end), times!.slice(0, end));
    return this.#done.filter((typed) => typed.time > time);
  }

  async #edit(action: NonNullable<ReturnType<typeof editOf>>, time: number): Promise<void> {
    const field = this.#field;
    // While the page still has focus, the engine would paste into the page.
    while (this.#isOpen && !(document.hasFocus() && document.activeElement === field))
      await new Promise((resolve) => requestAnimationFrame(resolve));
    if (!this.#isOpen) return;
    if (action === 'select-all') return field.select();
    const { text, times } = this.#text;
    const place = times?.findIndex((other) => other > time) ?? -1;
    if (place >= 0) field.setSelectionRange(place, place);
    await host.desktop?.ask('chrome-edit', { action });
    if (times && action === 'paste') {
      // Letters pressed after the paste may still arrive, and belong after the pasted text.
      const pasted = Array(Math.max(0, field.value.length - text.length)).fill(time);
      this.#times = times.toSpliced(place < 0 ? times.length : place, 0, ...pasted);
    }
    if (place >= 0) field.setSelectionRange(field.value.length, field.value.length);
  }

  // The text

  /** What the next key finds. Fully selected text counts as empty, since the key replaces it. */
  get #text(): { text: string; times: number[] | null } {
    const { value, selectionStart, selectionEnd } = this.#field;
    if (selectionStart === 0 && selectionEnd === value.length) return { text: '', times: [] };
    return { text: value, times: this.#times.length === value.length ? this.#times : null };
  }

  /** Inserts a letter where it was typed, or deletes the one before. */
  #change(time: number, erased: number, letter = ''): void {
    const { text, times } = this.#text;
    const later = times?.findIndex((other) => other > time) ?? -1;
    const end = later < 0 ? text.length : later;
    const start = Math.max(0, end - erased);
    const added = letter ? [time] : [];
    this.#write(text.slice(0, start) + letter + text.slice(end), times?.toSpliced(start, end - start, ...added) ?? []);
  }

  /** Synchronous, since the next key depends on what the field shows. */
  #write(text: string, times: number[]): void {
    this.#times = times;
    flushSync(() => this.#options.change(text));
  }

  /** The field itself received a letter, or changed otherwise. */
  readonly #note = (event: Event): void => {
    const { data, inputType, timeStamp } = event as InputEvent;
    const { value, selectionEnd } = this.#field;
    const isAtEnd = inputType === 'insertText' && data?.length === 1 && selectionEnd === value.length;
    const before = this.#times.slice(0, value.length - 1); // empty if the letter replaced the whole text
    // A busy frame draws a letter some time after its press, and the next one may have been typed in the page by then.
    const press = this.#done.at(-1);
    const time = press?.key.text === data ? press.time : sharedTime(timeStamp);
    this.#times = isAtEnd && before.length === value.length - 1 ? [...before, time] : [];
  };
}

/** Replays a key where no field receives it, so that it works as if there were no field. It keeps its place among other keys. */
function pressAgain(key: KeyboardEvent, time: number): void {
  const event = new KeyboardEvent('keydown', key);
  Object.defineProperty(event, 'timeStamp', { value: time - sharedTime(0) });
  document.body.dispatchEvent(event);
}
