/** Remembers which field has the keyboard, and gives it back: someone who continues typing should not end up in the page's first field. */
import { focusedIn } from '../passwords/fields.ts';
import { type Place, placeOf } from './written.ts';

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
}
