/**
 * Hides what the filter lists name, and the gaps of ads that were blocked. The main process has the lists; the page says what it
 * contains.
 */
import { AD_TRACES, type AdAnswer, type AdSource, type AdTraces } from '../shared/ad-traces.ts';

const PAUSE_MS = 50;
/** Limit of names per message: a page may contain anything. */
const MOST = 5000;
const LONGEST = 500;

/**
 * Begins with an empty message, whose answer tells whether anything is to be hidden here. Only
 * then are the document and its later changes searched, in batches.
 */
export function hideAds(): void {
  if (!/^https?:$/.test(location.protocol)) return;
  const sheet = new CSSStyleSheet();
  const asked = new Set<string>();
  /** Boxes by source, for requests that may have been blocked. */
  let boxes = new Map<string, Set<AdBox>>();
  /** The original style of hidden elements. */
  const hidden = new WeakMap<Element, string>();
  let traces = noTraces();
  let fresh = new Set<Element>();
  /** Elements whose class, id, or source has changed since the last check. */
  let changed = new Set<Element>();
  let waits = false;

  // Takes the collected names and boxes away before waiting, so that whatever is noted meanwhile
  // goes into the next message, and each answer is matched with the boxes of its own request.
  const tell = async (): Promise<boolean> => {
    const sent = traces;
    traces = noTraces();
    const doubtful = boxes;
    boxes = new Map();
    const answer = (await quibHost.invoke(AD_TRACES, sent)) as AdAnswer;
    if (!answer) return false;
    if (answer.styles) {
      // `insertRule` accepts a single rule, so the layer wraps however many have come. Important
      // declarations in a layer also beat the page's own important ones outside of layers.
      sheet.insertRule(`@layer { ${answer.styles} }`, sheet.cssRules.length);
      if (!document.adoptedStyleSheets.includes(sheet)) document.adoptedStyleSheets.push(sheet);
    }
    // While the answer was under way, the page may have given the box another source, which was
    // not refused.
    for (const url of answer.refused) for (const box of doubtful.get(url) ?? []) if (sourceOf(box) === url) hide(box);
    return true;
  };
  const hide = (box: AdBox) => {
    // Hiding a box twice must not record our own "none" as its original style.
    if (!hidden.has(box)) hidden.set(box, box.style.display);
    box.style.setProperty('display', 'none', 'important');
  };
  /** Shows a box again after the page has put something else into it. */
  const showAgain = (box: Element) => {
    const before = hidden.get(box);
    if (before !== undefined) (box as AdBox).style.display = before;
    hidden.delete(box);
  };

  // The kind is part of the key, so a class "ad" and an id "ad" are both sent, but each only once
  // per document. A name dropped for lack of room is not marked, and can be noted later.
  const note = (kind: 'classes' | 'ids' | 'links', name: string | null) => {
    if (!name || name.length > LONGEST || asked.has(`${kind} ${name}`) || traces[kind].length >= MOST) return;
    asked.add(`${kind} ${name}`);
    traces[kind].push(name);
  };
  const noteSource = (box: AdBox, type: AdSource['type']) => {
    const url = sourceOf(box);
    if (!/^https?:/.test(url) || url.length > 10 * LONGEST || traces.sources.length >= MOST) return;
    if (!boxes.has(url)) boxes.set(url, new Set());
    boxes.get(url)!.add(box);
    traces.sources.push({ url, type });
  };
  const look = (element: Element) => {
    note('ids', element.id);
    for (const name of element.classList) note('classes', name);
    if (element instanceof HTMLAnchorElement && element.host !== location.host)
      note('links', element.getAttribute('href'));
    if (element instanceof HTMLIFrameElement) noteSource(element, 'sub_frame');
  };
  const lookThrough = () => {
    waits = false;
    for (const element of fresh) {
      // If the parent is skipped too, the topmost new element of the chain covers them all.
      if (element.parentElement && fresh.has(element.parentElement)) continue; // checked along with its parent
      look(element);
      for (const inner of element.querySelectorAll('[id], [class], a[href], iframe')) look(inner);
    }
    for (const element of changed) look(element);
    fresh = new Set();
    changed = new Set();
    if (Object.values(traces).some((list) => list.length > 0)) void tell();
  };
  const soon = () => {
    // Further calls don't postpone the timer, so a page that changes constantly is still checked.
    if (!waits) setTimeout(lookThrough, PAUSE_MS);
    waits = true;
  };

  const failed = (event: Event) => {
    if (!(event.target instanceof HTMLImageElement)) return;
    noteSource(event.target, 'image');
    soon();
  };
  // Errors of images don't bubble, so they are caught on the way down. Listening starts before the
  // first answer, as images may fail until then.
  document.addEventListener('error', failed, true);
  void tell().then((blocks) => {
    if (!blocks) return document.removeEventListener('error', failed, true);
    if (document.documentElement) fresh.add(document.documentElement);
    soon();
    new MutationObserver((changes) => {
      for (const { addedNodes, attributeName, target } of changes) {
        for (const node of addedNodes) if (node instanceof Element) fresh.add(node);
        // Has to come before the new source is judged. Elements that were never hidden stay as
        // they are.
        if (attributeName === 'src') showAgain(target as Element);
        if (attributeName) changed.add(target as Element);
      }
      if (fresh.size + changed.size > 0) soon();
    }).observe(document, { childList: true, subtree: true, attributeFilter: ['id', 'class', 'src'] });
  });
}

type AdBox = HTMLImageElement | HTMLIFrameElement;
/**
 * With `srcset`, the image that was requested may differ from `src`.
 */
const sourceOf = (box: AdBox): string => (box instanceof HTMLImageElement ? box.currentSrc : box.src);

const noTraces = (): AdTraces => ({ classes: [], ids: [], links: [], sources: [] });
