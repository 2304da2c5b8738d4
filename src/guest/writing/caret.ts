/** Remembers which field has the keyboard, and gives it back: someone who continues typing should not end up in the page's first field. */
import { focusedIn } from '../passwords/fields.ts';
import { isInSight } from './cells.ts';
import { type Place, placeOf } from './written.ts';

/** Editors select such a thing if the caret is behind it, and the next letter would replace it. */
const PICTURE = '[contenteditable=false]:is(img, :has(img, video, iframe, hr, table))';

export function placeInUse(): Place | null {
  let element = focusedIn(document);
  while (element?.matches('iframe, frame')) {
    const inside = (element as HTMLIFrameElement).contentDocument; // null if it belongs to another site
    if (!inside) return null;
    element = focusedIn(inside);
  }
  return element && placeOf(element);
}

/** The caret's offset; -1 for rich text, where typing resumes at the end. */
export const caretIn = (place: Place): number => (place as HTMLInputElement).selectionStart ?? -1;

export function goOnAt(place: Place, caret: number): void {
  place.focus();
  if (!place.isContentEditable) {
    if (caret >= 0) (place as HTMLInputElement).setSelectionRange(caret, caret);
    return;
  }
  const selection = place.ownerDocument.getSelection()!;
  selection.selectAllChildren(place);
  selection.collapseToEnd();
  const words = lastWordsIn(place);
  const isBehind = (picture: Element) => words!.compareDocumentPosition(picture) & Node.DOCUMENT_POSITION_FOLLOWING;
  if (words && [...place.querySelectorAll(PICTURE)].some(isBehind)) selection.collapse(words, words.length);
}

/** Whether the next letter would replace something in a rich text. */
export const hasSelected = (place: Place): boolean =>
  place.isContentEditable && place.ownerDocument.getSelection()?.isCollapsed === false;

/** Without those in pictures, such as captions. */
function lastWordsIn(place: Place): Text | null {
  const texts = place.ownerDocument.createTreeWalker(place, NodeFilter.SHOW_TEXT);
  for (let text = texts.lastChild() as Text | null; text; text = texts.previousNode() as Text | null) {
    const box = text.parentElement!;
    if (text.data.trim() && (box.closest('[contenteditable]') ?? place) === place && isInSight(box)) return text;
  }
  return null;
}
