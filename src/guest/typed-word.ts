/** The word at the caret, in a text that someone is writing in English. */
import type { TypedWord } from '../shared/guest-reports.ts';

const AROUND = 300;
const TEXTS = ['text', 'search', 'textarea'];

type Place = { text: string; at: number; select(start: number, end: number): void };

let last: (() => void) | null = null;

export function typedWord(): TypedWord | null {
  last = null;
  const element = focusedIn(document);
  const place = element && isChecked(element) ? placeIn(element) : null;
  if (!place) return null;
  const { text, at, select } = place;
  const start = at - /[\p{L}\p{M}'’]*$/u.exec(text.slice(0, at))![0].length;
  const end = at + /^[\p{L}\p{M}'’]*/u.exec(text.slice(at))![0].length;
  const word = text.slice(start, end).replace(/['’]+$/, '');
  if (!/^\p{L}/u.test(word)) return null;
  last = () => {
    (element as HTMLElement).focus({ preventScroll: true });
    select(start, start + word.length);
  };
  return { word, before: text.slice(Math.max(0, start - AROUND), start), after: text.slice(end, end + AROUND) };
}

/** Replaces the word that was last found, as if the user had typed it: it can be undone, and the page is notified. */
export function replaceTypedWords(): void {
  quibHost.on('quib:replace-word', (word) => {
    last?.();
    if (last) document.execCommand('insertText', false, String(word));
    last = null;
  });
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
    const select = (start: number, end: number) => element.setSelectionRange(start, end);
    return { text: element.value, at: element.selectionStart, select };
  }
  const selection = getSelection();
  const node = selection?.rangeCount ? selection.getRangeAt(0).startContainer : null;
  if (!(node instanceof Text) || !(element as HTMLElement).isContentEditable) return null;
  const select = (start: number, end: number) => selection!.setBaseAndExtent(node, start, node, end);
  return { text: node.data, at: selection!.getRangeAt(0).startOffset, select };
}
