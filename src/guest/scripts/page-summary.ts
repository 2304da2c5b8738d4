/*
 * Returns the selected text, or else the page's description from its meta tags, or null if both
 * are blank, and passes over selections in or around editable text.
 */
import type { PageScripts } from '../../shared/page-scripts.ts';

const FIELD = 'input, textarea, select, [contenteditable]:not([contenteditable="false" i])';

const run: PageScripts['page-summary'] = () => {
  const selection = getSelection();
  const range = selection?.rangeCount === 1 && !selection.isCollapsed ? selection.getRangeAt(0) : null;
  if (selection && range) {
    const ends = [selection.anchorNode, selection.focusNode, range.commonAncestorContainer];
    const text = selection.toString();
    if (text.trim() && !ends.some(isInField) && !holdsTyped(range)) return { kind: 'selection', text };
  }
  // Whichever of the two comes first in the document is taken, even if its content is empty.
  const meta = document.querySelector('meta[name="description" i], meta[property="og:description" i]');
  const text = meta?.getAttribute('content') ?? '';
  return text.trim() ? { kind: 'description', text } : null;
};
export default run;

/**
 * Text nodes have no `closest`, so the search starts at their parent.
 */
const isInField = (node: Node | null): boolean =>
  (node instanceof Element ? node : node?.parentElement)?.closest(FIELD) != null;

/** A selection that starts before a text field and ends after it includes everything typed there. */
const holdsTyped = (range: Range): boolean =>
  range.cloneContents().querySelector('textarea, [contenteditable]:not([contenteditable="false" i])') !== null;
