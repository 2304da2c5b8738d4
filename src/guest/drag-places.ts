/**
 * Reports where the page lets the user drag its window. A right click there opens the engine's own menu, unless the desktop keeps such
 * clicks from it (platform/desktop/right-clicks.ts).
 */
import '../shared/quib-host.ts';
import { DRAG_PLACES, type DragPlace } from '../shared/guest-wire.ts';

/** Many changes come together. A slide in or out lasts longer, and reports its end. */
const SETTLING_MS = 50;

export function reportDragPlaces(): void {
  let last = '';
  let isWaiting = false;
  const tell = () => {
    isWaiting = false;
    if (!outerWidth) return tellSoon(); // a new page may hear of its window's size only later, without an event
    const places = findPlaces();
    if (JSON.stringify(places) === last) return;
    last = JSON.stringify(places);
    quibHost.send(DRAG_PLACES, places);
  };
  const tellSoon = () => {
    if (!isWaiting) setTimeout(tell, SETTLING_MS);
    isWaiting = true;
  };
  const attributeFilter = ['class', 'style', 'hidden'];
  new MutationObserver(tellSoon).observe(document, {
    subtree: true,
    childList: true,
    attributes: true,
    attributeFilter,
  });
  for (const event of ['load', 'resize', 'transitionend', 'scroll']) addEventListener(event, tellSoon, true);
}

let selector = '';
let rulesSeen = -1;

/** The elements with a rule about dragging. Looking through all rules takes a while, and the page may change many times a second. */
function readSelector(): string {
  const sheets = [...document.styleSheets].map(({ cssRules }) => cssRules);
  const count = sheets.reduce((sum, { length }) => sum + length, 0);
  if (count === rulesSeen) return selector;
  rulesSeen = count;
  selector = sheets
    .flatMap((rules) => [...rules])
    .flatMap((rule) =>
      rule instanceof CSSStyleRule && rule.style.getPropertyValue('app-region') ? rule.selectorText : [],
    )
    .join();
  return selector;
}

/** As the engine does: in the order of the document, a place that moves the window is added, and one that doesn't is taken out. */
function findPlaces(): DragPlace[] {
  const selector = readSelector();
  if (!selector) return [];
  const [left, top] = [(outerWidth - innerWidth) / 2, (outerHeight - innerHeight) / 2]; // the engine's edge
  return [...document.querySelectorAll(selector)].flatMap((element) => {
    const { x, y, width, height } = element.getBoundingClientRect();
    const style = getComputedStyle(element);
    if (width === 0 || height === 0 || style.visibility !== 'visible') return [];
    const place = [left + x, top + y, width, height].map((length) => Math.round(length * devicePixelRatio));
    return [[style.getPropertyValue('app-region') === 'drag', ...place] as DragPlace];
  });
}
