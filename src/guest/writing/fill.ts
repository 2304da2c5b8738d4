/** What a field contains, and how it is restored so that the page notices. */
import { setValue } from '../passwords/fields.ts';
import type { WrittenField } from '../../shared/writing.ts';
import { goOnAt, hasSelected, placeInUse } from './caret.ts';
import { withPictures } from './pictures.ts';
import { type Place, textOf } from './written.ts';

const BOX = '[type=checkbox], [type=radio]';
/** How long editors take to notice a selection. */
const SELECTING_MS = 150;
const BLOCKS = 'p, div, li, h1, h2, h3, h4, h5, h6, blockquote, pre, tr, ul, ol, table, hr, section, figure';

export function valueOf(place: Place): string {
  if (place.matches(BOX)) return (place as HTMLInputElement).checked ? 'yes' : 'no';
  if (place.matches('select')) return chosen(place).join('\n');
  return 'value' in place ? (place as HTMLInputElement).value : place.innerHTML;
}

/** Editors represent the same text with different markup over time, so rich text is compared line by line. */
export const holds = (place: Place, value: string): boolean =>
  readable(place, valueOf(place)) === readable(place, value);

export const readable = (place: Place, value: string): string =>
  isRich(place) ? linesOf(parse(value)).join('\n').replaceAll('\u00a0', ' ').trimEnd() : value;

/** A hash of the text that ignores line breaks and other whitespace; 0 for none. */
export function textMark(text: string): number {
  let mark = 0;
  for (const sign of text.replace(/[\s\u200b\ufeff]/g, '')) mark = (Math.imul(mark, 31) + sign.codePointAt(0)!) | 0;
  return mark;
}

/**
 * Whether restoring the text would only replace what was there before the user typed it. Many editors save while the user types, and others
 * may have continued the text since: that must not be lost.
 */
export function mayReplace(place: Place, { value, before, hint }: WrittenField): boolean {
  if (before === undefined && !isProse(place)) return true;
  if (isPart(place)) return false;
  if ([before ?? 0, hint].includes(textMark(textOf(place)))) return true;
  const saved = wordsOf(readable(place, valueOf(place)));
  if (saved.length === 0) return false; // its text is still loading
  let found = 0;
  for (const word of wordsOf(readable(place, value))) if (saved[found] && word.startsWith(saved[found]!)) found++;
  return found === saved.length;
}
const wordsOf = (text: string): string[] => text.split(/\s+/).filter(Boolean);

/** For long texts, some editors keep only the visible lines in the document, with empty boxes as high as the rest. */
export const isPart = (place: Place): boolean =>
  isRich(place) && ([...place.children] as HTMLElement[]).some((one) => one.matches('div:empty') && one.style.height);

/** Set while we fill a place: if the page responds with an editing command, that looks like the user's typing. */
let puts = false;
export const isPutting = (): boolean => puts;

function put(act: () => void): true {
  puts = true;
  try {
    act();
  } finally {
    puts = false;
  }
  return true;
}

/** Returns whether the place was filled. `isCalm`: the user is not typing. */
export async function fill(place: Place, value: string, isCalm: () => boolean): Promise<boolean> {
  if (isRich(place)) return fillRich(place, value, isCalm);
  return put(() => {
    if (place.matches(BOX)) return place.click();
    if (!place.matches('select')) return setValue(place as HTMLInputElement, value);
    const values = value.split('\n');
    for (const option of (place as HTMLSelectElement).options) option.selected = values.includes(option.value);
    for (const type of ['input', 'change']) place.dispatchEvent(new Event(type, { bubbles: true, composed: true }));
  });
}

const isRich = (place: Place): boolean => !('value' in place);
/** Whether others may write there as well, as in an article or a shared document. */
export const isProse = (place: Place): boolean => isRich(place) || place.matches('textarea');
const chosen = (place: Place): string[] => [...(place as HTMLSelectElement).selectedOptions].map(({ value }) => value);

/** Adds blocks after rich text. Editors would continue it with a single one, so that comes after an empty one. */
export function addBelow(place: Place, blocks: string[], isCalm: () => boolean): Promise<boolean> {
  const all = blocks.length > 1 ? blocks : ['\u200b', ...blocks];
  return fillRich(place, all.map((block) => `<p>${block}</p>`).join(''), isCalm, true);
}

/**
 * Editors with their own model ignore changes to the document, but they all accept pasted content. If nothing handles the paste, we change
 * the document.
 */
async function fillRich(place: Place, kept: string, isCalm: () => boolean, isBelow = false): Promise<boolean> {
  const markup = await withPictures(kept, place);
  const { ownerDocument: own } = place;
  const isEmpty = readable(place, valueOf(place)) === '';
  if (!isEmpty && !(isCalm() && document.hasFocus())) return false; // some editors notice no selection without the focus
  const selection = own.getSelection()!;
  const tell = (type: string, bubbles: boolean) =>
    own.hasFocus() || place.dispatchEvent(new FocusEvent(type, { bubbles, composed: true })); // otherwise, the engine does not notify the page
  const giveBack = borrowKeyboard(own === document ? place : (own.defaultView!.frameElement as HTMLElement));
  const select = () => {
    place.focus({ preventScroll: true });
    tell('focus', false);
    tell('focusin', true);
    selection.selectAllChildren(place);
    if (isBelow) selection.collapseToEnd();
  };
  put(select);
  if (!isEmpty) {
    // If someone types now, the engine puts the letter wherever the focus is after this event.
    const letPass = (event: KeyboardEvent) => {
      event.stopImmediatePropagation();
      giveBack();
    };
    own.addEventListener('keydown', letPass, { capture: true, once: true });
    await new Promise((resolve) => setTimeout(resolve, SELECTING_MS));
    own.removeEventListener('keydown', letPass, { capture: true });
    if (!isCalm() || placeInUse() !== place) {
      giveBack();
      return false;
    }
    put(select);
  }
  put(() => own.dispatchEvent(new Event('selectionchange'))); // the engine's own event comes too late
  const data = new DataTransfer();
  data.setData('text/html', `<meta charset="utf-8">${markup}`); // as in the engine's own copies: some editors take bare paragraphs for plain text
  data.setData('text/plain', linesOf(parse(markup)).join('\n'));
  const about = { bubbles: true, cancelable: true, composed: true };
  return put(() => {
    const isTaken =
      !place.dispatchEvent(new ClipboardEvent('paste', { ...about, clipboardData: data })) ||
      !place.dispatchEvent(
        new InputEvent('beforeinput', { ...about, inputType: 'insertFromPaste', dataTransfer: data }),
      );
    if (!isTaken) {
      place.setHTML(isBelow ? place.innerHTML + markup : markup, {
        sanitizer: { removeElements: ['style', 'link', 'iframe', 'form'] },
      });
      place.dispatchEvent(new InputEvent('input', { bubbles: true, composed: true, inputType: 'insertFromPaste' }));
    }
    tell('blur', false);
    tell('focusout', true);
    giveBack();
    if (hasSelected(place)) keepFromReplacing(place);
  });
}

/**
 * Some editors ask before they insert what is pasted. Until then, all of the old text has to stay selected, but if the user declines, the next
 * letter must not replace it.
 */
function keepFromReplacing(place: Place): void {
  const end = new AbortController();
  const hear = ({ type, target }: Event) => {
    if (!place.contains(target as Node)) return;
    end.abort();
    if (type === 'keydown' && hasSelected(place)) goOnAt(place, -1);
  };
  for (const type of ['keydown', 'pointerdown'])
    place.ownerDocument.addEventListener(type, hear, { capture: true, signal: end.signal });
}

/** Returns a function that restores the current focus and caret, unless the user has moved them in the meantime. */
function borrowKeyboard(place: HTMLElement): () => void {
  const before = document.activeElement as HTMLElement | null;
  const selection = getSelection()!;
  const caret = before?.isContentEditable && selection.rangeCount > 0 ? selection.getRangeAt(0).cloneRange() : null;
  return () => {
    const now = document.activeElement;
    if (before === place || (now !== document.body && !place.contains(now))) return;
    if (!before || before === document.body) return place.blur();
    before.focus({ preventScroll: true });
    if (!caret) return;
    selection.removeAllRanges();
    selection.addRange(caret);
  };
}

export const parse = (markup: string): HTMLElement => new DOMParser().parseFromString(markup, 'text/html').body;

/** The text as lines. A line break at the end of a block only keeps it from collapsing. */
function linesOf(element: Element): string[] {
  const lines: string[] = [];
  let line: string | null = null;
  const end = () => {
    if (line !== null) lines.push(line);
    line = null;
  };
  const read = (parent: Element) => {
    for (const node of parent.childNodes) {
      const isBetweenBlocks = /^\s*\n\s*$/.test(node.nodeValue ?? '');
      if (node.nodeType === Node.TEXT_NODE && !isBetweenBlocks)
        line = (line ?? '') + node.nodeValue!.replace(/[\u200b\ufeff]/g, '');
      if (node.nodeType !== Node.ELEMENT_NODE) continue;
      const inner = node as Element;
      const isBlock = inner.matches(BLOCKS);
      if (isBlock) end();
      if (inner.matches('br')) {
        lines.push(line ?? '');
        line = null;
      } else read(inner);
      if (isBlock) end();
    }
  };
  read(element);
  end();
  return lines;
}
