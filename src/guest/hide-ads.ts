/** Hides what the filter lists name, and the gaps of ads that did not come. The main process has the lists, the page says what it holds. */
import { AD_TRACES, type AdAnswer, type AdSource, type AdTraces } from '../shared/ad-traces.ts';

const PAUSE_MS = 50;
/** In one message; a page may hold anything. */
const MOST = 5000;
const LONGEST = 500;

export function hideAds(): void {
  if (!/^https?:$/.test(location.protocol)) return;
  const sheet = new CSSStyleSheet();
  const asked = new Set<string>();
  /** The boxes of each source that may have been refused. */
  let boxes = new Map<string, Set<Element>>();
  let traces = noTraces();
  let fresh = new Set<Element>();
  let waits = false;

  const tell = async (): Promise<boolean> => {
    const sent = traces;
    traces = noTraces();
    const doubtful = boxes;
    boxes = new Map();
    const answer = (await quibHost.invoke(AD_TRACES, sent)) as AdAnswer;
    if (!answer) return false;
    if (answer.styles) {
      sheet.insertRule(`@layer { ${answer.styles} }`, sheet.cssRules.length);
      if (!document.adoptedStyleSheets.includes(sheet)) document.adoptedStyleSheets.push(sheet);
    }
    for (const url of answer.refused)
      for (const box of doubtful.get(url) ?? []) (box as HTMLElement).style.setProperty('display', 'none', 'important');
    return true;
  };

  const note = (kind: 'classes' | 'ids' | 'links', name: string | null) => {
    if (!name || name.length > LONGEST || asked.has(`${kind} ${name}`) || traces[kind].length >= MOST) return;
    asked.add(`${kind} ${name}`);
    traces[kind].push(name);
  };
  const noteSource = (box: Element, url: string, type: AdSource['type']) => {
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
    if (element instanceof HTMLIFrameElement) noteSource(element, element.src, 'sub_frame');
  };
  const lookThrough = () => {
    waits = false;
    for (const element of fresh) {
      if (element.parentElement && fresh.has(element.parentElement)) continue; // seen with it
      look(element);
      for (const inner of element.querySelectorAll('[id], [class], a[href], iframe')) look(inner);
    }
    fresh = new Set();
    if (Object.values(traces).some((list) => list.length > 0)) void tell();
  };
  const soon = () => {
    if (!waits) setTimeout(lookThrough, PAUSE_MS);
    waits = true;
  };

  const failed = (event: Event) => {
    if (!(event.target instanceof HTMLImageElement)) return;
    noteSource(event.target, event.target.currentSrc, 'image');
    soon();
  };
  document.addEventListener('error', failed, true);
  void tell().then((blocks) => {
    if (!blocks) return document.removeEventListener('error', failed, true);
    if (document.documentElement) fresh.add(document.documentElement);
    soon();
    new MutationObserver((changes) => {
      for (const { addedNodes } of changes) for (const node of addedNodes) if (node instanceof Element) fresh.add(node);
      if (fresh.size > 0) soon();
    }).observe(document, { childList: true, subtree: true });
  });
}

const noTraces = (): AdTraces => ({ classes: [], ids: [], links: [], sources: [] });
