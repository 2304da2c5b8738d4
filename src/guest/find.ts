/** Finds text in the page and marks it without touching the page's elements. */
import { comparable, originalPlaces, type Places, wordsToFind } from '../shared/comparable.ts';
import '../shared/quib-host.ts';
import { report } from './report.ts';

const STYLE = `::highlight(quib-find) { background-color: #ffd84d; color: #000; }
::highlight(quib-find-current) { background-color: #ff7a1a; color: #000; }`;
/** Nobody steps through more matches, and each one costs the page time. */
const MOST = 2000;
/** Long pages are searched in slices of this length, so that scrolling and typing stay responsive. */
const SLICE_MS = 8;

type Field = (HTMLInputElement | HTMLTextAreaElement) & {
  createValueRange(start: number, end: number): Match['range'];
};
/** `place` is the field or the text in which the match starts. */
type Match = { place: Field | Text; range: AbstractRange & Pick<Range, 'getBoundingClientRect'> };

export function startFind(): void {
  const frame = String(Math.random()); // identifies this document among the page's frames
  let matches: Match[] = [];
  let current: Match | undefined;
  let sheet: CSSStyleSheet | null = null;
  let latest = 0;

  const stop = () => {
    latest++;
    CSS.highlights.delete('quib-find');
    CSS.highlights.delete('quib-find-current');
    matches = [];
    current = undefined;
  };
  quibHost.on('quib:find', async (id, wanted) => {
    stop();
    const search = latest;
    const found = await find(wanted as string, () => search === latest);
    if (!found) return;
    matches = found;
    const [count, first] = [matches.length, firstInView(matches)];
    report('quib:found', id as number, { frame, path: pathOf(window), count, first, before: beforeFrames(matches) });
    if (matches.length === 0) return;
    if (!sheet) {
      sheet = new CSSStyleSheet();
      sheet.replaceSync(STYLE);
    }
    if (!document.adoptedStyleSheets.includes(sheet)) document.adoptedStyleSheets.push(sheet);
    CSS.highlights.set('quib-find', new Highlight(...matches.map(({ range }) => range)));
  });
  quibHost.on('quib:show-found', (wanted, index) => {
    current = wanted === frame ? matches[index as number] : undefined;
    if (!current) return void CSS.highlights.delete('quib-find-current');
    const mark = new Highlight(current.range);
    mark.priority = 1;
    CSS.highlights.set('quib-find-current', mark);
    keepInView(current, () => current);
  });
  quibHost.on('quib:stop-find', () => {
    if (current) readOnFrom(current);
    stop();
  });
}

/** Screen readers read on from the match, and Enter opens a link that was found. Someone who is writing goes on writing. */
function readOnFrom({ place, range }: Match): void {
  const { activeElement } = document;
  if (activeElement?.matches(':read-write, select, iframe')) return;
  const around = isText(place) ? place.parentElement : null;
  if (!around || around.isContentEditable) return;
  if (activeElement instanceof HTMLElement) activeElement.blur();
  getSelection()?.collapse(range.startContainer, range.startOffset);
  around.closest<HTMLElement>('a[href]')?.focus({ preventScroll: true });
}

const SETTLING_FRAMES = 5;
/** Between blocks, where no match can go on. */
const APART = '\0';

/** Returns null if the search has been canceled. */
async function find(wanted: string, isWanted: () => boolean): Promise<Match[] | null> {
  const needle = wordsToFind(wanted);
  const root = document.body ?? document.documentElement; // drawings have no body
  if (!needle || !root || !innerWidth || !innerHeight) return []; // frames without a size are not for reading
  // One string for the whole page, so that matches can span several elements. Blocks and fields are kept apart.
  const pieces: { node: Match['place']; from: number }[] = [];
  let all = '';
  let block: Element | null = null;
  let pause = performance.now() + SLICE_MS;
  const isTimeUp = () => performance.now() > pause;
  const goOn = async () => {
    await scheduler.postTask(() => {}); // queues behind the page's own tasks; a yield would resume before them
    pause = performance.now() + SLICE_MS;
    return isWanted();
  };
  const nodes = document.createNodeIterator(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT); // goes on if the page removes some meanwhile
  for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
    if (isTimeUp() && !(await goOn())) return null;
    if (!isText(node) && !isField(node)) continue;
    const parent = isText(node) ? node.parentElement : node;
    if (!parent || !(isVisible(parent) || detailsAround(parent))) continue;
    if (parent !== node && /^(SCRIPT|STYLE|NOSCRIPT|TEXTAREA|OPTION)$/.test(parent.tagName)) continue;
    const around = parent.closest(
      'input, textarea, p, div, li, td, th, h1, h2, h3, h4, h5, h6, section, article, pre, blockquote, dt, dd, button, text, body',
    );
    if (around !== block) all += APART;
    block = around;
    pieces.push({ node, from: all.length });
    all += comparable(textOf(node));
  }
  const found: Match[] = [];
  let piece = 0;
  if (!(await goOn())) return null;
  const places = new Map<Match['place'], Places>();
  const placesIn = (node: Match['place']) => {
    const known = places.get(node) ?? originalPlaces(textOf(node));
    places.set(node, known);
    return known;
  };
  for (const { 0: match, index: start } of all.matchAll(needle)) {
    if (found.length === MOST) break;
    if (isTimeUp() && !(await goOn())) return null;
    while (piece + 1 < pieces.length && pieces[piece + 1]!.from <= start) piece++;
    const end = start + match.length;
    let last = piece;
    while (last + 1 < pieces.length && pieces[last + 1]!.from < end) last++;
    const [first, final] = [pieces[piece]!, pieces[last]!];
    if (!canBeSeen(isText(first.node) ? first.node.parentElement : first.node)) continue;
    const from = placesIn(first.node).starts[start - first.from];
    const to = placesIn(final.node).ends[end - final.from - 1];
    if (from === undefined || to === undefined) continue; // changed meanwhile
    found.push({ place: first.node, range: rangeOf(first.node, from, final.node, to) });
  }
  return found;
}

const isText = (node: Node): node is Text => node.nodeType === Node.TEXT_NODE;

/** Whether the engine can mark the text in this field. Passwords can't be read, so they aren't searched. */
const isField = (node: Node): node is Field =>
  node instanceof HTMLTextAreaElement ||
  (node instanceof HTMLInputElement && /^(text|search|url|tel)$/.test(node.type));

/** The page may turn a field into one for passwords at any time. */
const textOf = (node: Match['place']): string => (isText(node) ? node.data : isField(node) ? node.value : '');

function rangeOf(first: Match['place'], from: number, final: Match['place'], to: number): Match['range'] {
  if (!isText(first)) return first.createValueRange(from, to);
  const range = document.createRange();
  range.setStart(first, from);
  range.setEnd(final, to);
  return range;
}

const isVisible = (element: Element): boolean =>
  element.checkVisibility({ visibilityProperty: true }) &&
  !(element instanceof SVGElement && element.closest('defs, symbol')); // a drawing's templates count as visible

/** The closed `details` that the element is in. */
const detailsAround = (element: Element): Element | null =>
  element.parentElement?.closest('details:not([open])') ?? null;

/**
 * Whether the element is visible, or would be once its `details` is opened. The engine has no styles for what is in there until it is asked,
 * and then draws the whole page anew, so this is only for matches.
 */
function canBeSeen(element: Element | null): boolean {
  if (!element || isVisible(element)) return element !== null;
  const details = detailsAround(element);
  if (!details) return false;
  for (let around = element; around !== details; around = around.parentElement!)
    if (getComputedStyle(around).display === 'none') return false;
  return canBeSeen(details);
}

function firstInView(matches: Match[]): number {
  const index = matches.findIndex(({ range }) => range.getBoundingClientRect().bottom > 0);
  return Math.max(index, 0);
}

/** The frame's path in the page, as indexes: frames of other sites can at least be counted and compared. */
function pathOf(frame: Window): number[] {
  const { parent } = frame;
  if (parent === frame) return [];
  let place = 0;
  while (place < parent.length && parent[place] !== frame) place++;
  return [...pathOf(parent), place];
}

function beforeFrames(matches: Match[]): number[] {
  const before: number[] = [];
  for (const element of document.querySelectorAll<HTMLIFrameElement>('iframe, frame')) {
    for (let place = 0; place < window.length; place++) {
      if (window[place] !== element.contentWindow) continue;
      const next = matches.findIndex(
        ({ place }) => element.compareDocumentPosition(place) & Node.DOCUMENT_POSITION_FOLLOWING,
      );
      before[place] = next < 0 ? matches.length : next;
    }
  }
  return Array.from(before, (count) => count ?? matches.length);
}

/** The engine lays out some sections only once they are near, which may move the match out of view again. */
function keepInView(match: Match, current: () => Match | undefined, frames = SETTLING_FRAMES): void {
  if (current() !== match) return;
  reveal(match);
  if (frames > 0) requestAnimationFrame(() => keepInView(match, current, frames - 1));
}

/** Centers a match in every scroll container around it; its own element may be larger than all of them. */
function reveal({ place, range }: Match): void {
  const parent = isText(place) ? place.parentElement : place;
  for (let details = parent?.closest('details'); details; details = details.parentElement?.closest('details'))
    details.open = true;
  for (let around = parent; around; around = around.parentElement) {
    const isPage = around === document.scrollingElement;
    if (!isPage && getComputedStyle(around).overflow === 'visible') continue;
    const view = isPage ? new DOMRect(0, 0, innerWidth, innerHeight) : around.getBoundingClientRect();
    const spot = range.getBoundingClientRect();
    const isBeside = spot.left < view.left || spot.right > view.right;
    const isAbove = spot.top < view.top || spot.bottom > view.bottom;
    around.scrollBy({
      left: isBeside ? spot.left - (view.left + view.right) / 2 : 0,
      top: isAbove ? spot.top - (view.top + view.bottom) / 2 : 0,
      behavior: 'instant',
    });
  }
  if (window.parent !== window) parent?.scrollIntoView({ block: 'nearest', inline: 'nearest' }); // also scrolls the pages around this frame
}
