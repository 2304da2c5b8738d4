/**
 * Turns an article into a single text to be spoken, and finds the way back from a place in that text to the page. All positions count
 * 16-bit units.
 */

export type TextMap = { text: string; nodes: { node: Text; start: number }[] };

export const SEGMENT_CHARS = 700;
export const SCROLL_PAD = 8;
/** Preferred places to cut a text: the first that comes late enough. */
const BREAKS = ['. ', '! ', '? ', '; ', ', ', ' '];

const BLOCKS =
  'p, div, section, article, aside, main, header, footer, h1, h2, h3, h4, h5, h6, li, dt, dd, td, th, caption, figcaption, blockquote, pre, summary, address';

export function extractText(body: Node): TextMap {
  const walker = document.createTreeWalker(body, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  const nodes: TextMap['nodes'] = [];
  let text = '';
  let block: Element | null | undefined = null;
  while (walker.nextNode()) {
    const node = walker.currentNode;
    if (node instanceof HTMLBRElement) text += ' ';
    if (!(node instanceof Text) || !node.data) continue;
    // A title and the sentence below it get a break between them, or they would be spoken as one.
    const around = node.parentElement?.closest(BLOCKS);
    if (text && around !== block) text += '\n';
    block = around;
    nodes.push({ node, start: text.length });
    // Line breaks in a page's source aren't line breaks on the page.
    text += around?.closest('pre') ? node.data : node.data.replace(/\s/g, ' ');
  }
  return { text, nodes };
}

export function splitSegments(text: string, limit = SEGMENT_CHARS): string[] {
  const segments: string[] = [];
  for (let start = 0; start < text.length; ) {
    let end = Math.min(start + limit, text.length);
    if (end < text.length) {
      const window = text.slice(start, end);
      const found = BREAKS.find((mark) => window.lastIndexOf(mark) > limit / 2);
      if (found) end = start + window.lastIndexOf(found) + found.length;
    }
    segments.push(text.slice(start, end));
    start = end;
  }
  return segments;
}

const isEnd = (text: string, at: number) => /[.!?\n]/.test(text.charAt(at));

/** The sentence around a position, including the space before it. */
export function sentence(text: string, at: number): [start: number, end: number] {
  let start = at;
  while (start > 0 && !isEnd(text, start - 1)) start--;
  let end = at;
  while (end < text.length && !isEnd(text, end)) end++;
  return [start, Math.min(end + 1, text.length)];
}

export function domPos({ nodes }: TextMap, at: number): { node: Text; offset: number } | null {
  const found = nodes.findLast(({ start }) => start <= at);
  return found ? { node: found.node, offset: Math.min(at - found.start, found.node.length) } : null;
}

type Span = { top: number; bottom: number };

/** How far to scroll to bring a range into view, and no further. */
export function nearestScrollDelta(range: Span, view: Span): number {
  if (range.bottom - range.top >= view.bottom - view.top)
    return range.top < view.top || range.top > view.bottom - SCROLL_PAD ? range.top - view.top - SCROLL_PAD : 0;
  if (range.top < view.top + SCROLL_PAD) return range.top - view.top - SCROLL_PAD;
  if (range.bottom > view.bottom - SCROLL_PAD) return range.bottom - view.bottom + SCROLL_PAD;
  return 0;
}
