/** The word at the caret, in a text that someone is writing in English. */
import type { TypedWord } from '../shared/guest-reports.ts';

const AROUND = 300;
const TEXTS = ['text', 'search', 'textarea'];

/** `select` returns the selected part of a text that has no field. */
type Place = { text: string; at: number; select(start: number, end: number): StaticRange[] };

/** Replaces the word that was last found. */
let last: ((word: string) => void) | null = null;

export function typedWord(): TypedWord | null {
  last = null;
  const element = focusedIn(document);
  const place = element && isChecked(element) ? placeIn(element) : null;
  if (!element || !place) return null;
  const { text, at, select } = place;
  const start = at - /[\p{L}\p{M}'’]*$/u.exec(text.slice(0, at))![0].length;
  const end = at + /^[\p{L}\p{M}'’]*/u.exec(text.slice(at))![0].length;
  const word = text.slice(start, end).replace(/['’]+$/, '');
  if (!/^\p{L}/u.test(word)) return null;
  last = (other) => {
    (element as HTMLElement).focus({ preventScroll: true });
    const selected = select(start, start + word.length);
    if (announce(element, other, selected)) document.execCommand('insertText', false, other);
  };
  return { word, before: text.slice(Math.max(0, start - AROUND), start), after: text.slice(end, end + AROUND) };
}

/** Replaces the word that was last found, as if the user had typed it: it can be undone, and the page is notified. */
export function replaceTypedWords(): void {
  quibHost.on('quib:replace-word', (word) => {
    last?.(String(word));
    last = null;
  });
}

/**
 * Editors that keep the text themselves undo every change that they haven't heard of before, and the engine announces none made by a
 * command. False if the page has handled it.
 */
function announce(element: Element, word: string, targetRanges: StaticRange[]): boolean {
  const dataTransfer = new DataTransfer();
  dataTransfer.setData('text/plain', word);
  const about = { inputType: 'insertReplacementText', dataTransfer, targetRanges };
  return element.dispatchEvent(
    new InputEvent('beforeinput', { ...about, bubbles: true, cancelable: true, composed: true }),
  );
}

function focusedIn(root: Document | ShadowRoot): Element | null {
  const element = root.activeElement;
  return element?.shadowRoot ? focusedIn(element.shadowRoot) : element;
}

function isChecked(element: Element): boolean {
  const language = element.closest('[lang]')?.getAttribute('lang') || navigator.language;
  return (element as HTMLElement).spellcheck !== false && /^en\b/i.test(language);
}

function placeIn(element: Element): Place | null {
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) {
    if (!TEXTS.includes(element.type) || element.readOnly || element.selectionStart === null) return null;
    const select = (start: number, end: number) => {
      element.setSelectionRange(start, end);
      return [];
    };
    return { text: element.value, at: element.selectionStart, select };
  }
  const selection = getSelection();
  const node = selection?.rangeCount ? selection.getRangeAt(0).startContainer : null;
  if (!(node instanceof Text) || !(element as HTMLElement).isContentEditable) return null;
  const select = (start: number, end: number) => {
    selection!.setBaseAndExtent(node, start, node, end);
    return [new StaticRange({ startContainer: node, startOffset: start, endContainer: node, endOffset: end })];
  };
  return { text: node.data, at: selection!.getRangeAt(0).startOffset, select };
}
