/** Apps show one customer, note, or task after another in the same field. What the page shows above the field tells them apart. */
import { type Place, textOf } from './written.ts';
import { isProse, textMark } from './fill.ts';

/** In characters. */
const ENOUGH = 100;
const MOST_NODES = 1000;
const MOST_FIELDS = 20;
/** In characters. Old sites use tables with longer rows to arrange the parts of a page, which may show the time or the latest news. */
const LONGEST_ROW = 200;
/** The name of all headings among the signs. */
export const HEADING = 0;
const NOT_SHOWN = 'script, style, template, noscript';

/** Stands for the text above a place, including what is in fields there. */
export function recordOf(place: Place): number {
  let text = '';
  for (const node of above(place)) {
    text = shownIn(node) + text;
    if (text.length >= ENOUGH) break;
  }
  return textMark(text.slice(-ENOUGH));
}

/**
 * Stands for what rarely changes unless the page shows another record: the headings above a place, each larger than the last one, the fields
 * there, and its row in a table. Times, counts, and errors may be different after a reload. Each sign is a name followed by all marks that it
 * may have then.
 */
export function signsOf(place: Place, marksOf: (field: Place) => number[]): number[][] {
  const signs: number[][] = [];
  const fields: number[][] = [];
  let size = sizeOf(place.parentElement ?? place);
  for (const node of above(place)) {
    const box = node.parentElement;
    if (node.nodeType === Node.ELEMENT_NODE) {
      const isField = (node as Element).matches(TYPED_IN) && !isReplaced(node as Element);
      if (isField && fields.length < MOST_FIELDS) fields.push(marksOf(node as Place));
    } else if (box && shownIn(node) && sizeOf(box) > size && box.checkVisibility()) {
      size = sizeOf(box);
      signs.push([HEADING, textMark((box.closest(HEADINGS) ?? box).textContent.replace(COUNT, ''))]);
    }
  }
  const row = rowOf(place);
  if (row && row.length <= LONGEST_ROW) signs.push([HEADING, textMark(row)]);
  return [...signs, ...fields].filter((marks) => marks.length > 0);
}

/** Whether the page shows a control of its own instead, such as a list of recipients. The field then has what the user has put there. */
const isReplaced = (field: Element): boolean => !isShown(field) && isShown(field.parentElement);
const isShown = (element: Element | null): boolean => element?.checkVisibility({ opacityProperty: true }) === true;

/** Tables make a field for whichever cell is clicked. What is before it in its row tells the rows apart; behind it may be a sum of both. */
function rowOf(place: Place): string {
  const row = place.closest('tr, [role=row]') ?? (isProse(place) ? null : lineOf(place));
  if (!row) return '';
  const range = place.ownerDocument.createRange();
  range.selectNodeContents(row);
  range.setEndBefore(place);
  const before = range.toString().trim();
  if (before) return before;
  range.selectNodeContents(row);
  range.setStartAfter(place);
  return range.toString().trim();
}
const TYPED_IN = 'input:is(:not([type]), [type=text], [type=email], [type=tel], [type=url], [type=number]), textarea';
const HEADINGS = 'h1, h2, h3, h4, h5, h6, [role=heading]';
/** "Notes (2)", "3 notes", but not "Order 12". */
const COUNT = /\(\d+\)|\b\d{1,3}(?=\s+\p{L})/gu;

/** The element around a field that has another one of its kind beside it, as in a list of articles to order. */
function lineOf(place: Place): Element | null {
  for (let box = place.parentElement; box; box = box.parentElement) {
    const other = box.nextElementSibling ?? box.previousElementSibling;
    const isAlike = other?.localName === box.localName && other.className === box.className;
    if (isAlike && other.querySelector(place.localName)) return box;
  }
  return null;
}

/** Bold text counts as a little larger. */
function sizeOf(element: Element): number {
  const { fontSize, fontWeight } = getComputedStyle(element);
  return Number.parseFloat(fontSize) + (Number(fontWeight) >= 600 ? 0.5 : 0);
}

/** The elements and texts that come before a place in its document and those around it, the nearest first. */
function* above(place: Place): Generator<Node> {
  let nodes = 0;
  for (let from: Node | null = place; from; from = outside(from)) {
    const walker = document.createTreeWalker(from.getRootNode(), NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
    walker.currentNode = from;
    for (let node = walker.previousNode(); node && nodes < MOST_NODES; nodes++, node = walker.previousNode())
      yield node;
  }
}

function shownIn(node: Node): string {
  if (node.nodeType === Node.TEXT_NODE)
    return node.parentElement?.matches(`${NOT_SHOWN}, textarea, option`) ? '' : node.nodeValue!.trim();
  return (node as Element).matches(
    'input:not([type=checkbox], [type=radio], [type=hidden], [type=password]), textarea, select',
  )
    ? textOf(node as Place)
    : '';
}

/** The element that contains the shadow root or frame of this node. */
function outside(node: Node): Element | null {
  const root = node.getRootNode() as ShadowRoot | Document;
  return 'host' in root ? root.host : (root.defaultView?.frameElement ?? null);
}
