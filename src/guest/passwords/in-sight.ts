/**
 * Whether a field is really visible. Otherwise, markup that someone has smuggled into a page could collect a login in a field that
 * nobody notices.
 */

/** Anything smaller or fainter counts as invisible. */
const LEAST_SIZE = 8;
const LEAST_OPACITY = 0.3;
const MOST_BLUR = 3;
/** Elements above a field may be translucent, like a dialog's backdrop. */
const COVERING_ALPHA = 0.9;
const PAINTED = 'img, video, canvas, iframe, embed, object, svg, input, textarea, select';

type Point = { x: number; y: number };

/** Whether the user can see the field, scrolling the page to it if necessary. */
export function isInSight(field: HTMLElement): boolean {
  // The nearest position may be hidden behind a sticky bar; the center is not.
  return (['nearest', 'center'] as const).some((block) => {
    field.scrollIntoView({ block, inline: 'nearest', behavior: 'instant' });
    return isSeenThrough(field);
  });
}

/** Whether the field is visible through all frames around it, up to the top page. */
function isSeenThrough(field: Element): boolean {
  const { x, y, width, height } = field.getBoundingClientRect();
  if (width < LEAST_SIZE || height < LEAST_SIZE) return false;
  let points = [0.25, 0.5, 0.75].map((part) => ({ x: x + width * part, y: y + height / 2 }));
  for (let element: Element | null = field; element; ) {
    if (opacityOf(element) < LEAST_OPACITY) return false;
    const shown: Element = element;
    points = withPointer(shown.ownerDocument, () => points.filter((point) => isOnTop(shown, point)));
    if (points.length === 0) return false;
    const frame: Element | null = shown.ownerDocument.defaultView?.frameElement ?? null;
    const place = frame?.getBoundingClientRect();
    if (frame && place)
      points = points.map((point) => ({
        x: place.x + frame.clientLeft + point.x,
        y: place.y + frame.clientTop + point.y,
      }));
    element = frame;
  }
  return true;
}

/** How visible the element is, given its own styles and those of all its ancestors: 1 is fully, 0 not at all. */
function opacityOf(element: Element): number {
  let rest = 1;
  for (let at: Element | null = element; at; at = around(at)) {
    const { opacity, filter, maskImage } = getComputedStyle(at);
    if (maskImage !== 'none') return 0;
    rest *= Number(opacity) * clarityOf(filter);
  }
  return rest;
}

/** How much of a field is still visible through a filter. Shadows and color changes hide nothing. */
function clarityOf(filter: string): number {
  let rest = 1;
  for (const [, name, value = ''] of filter.matchAll(/([\w-]+)\(([^()]*)/g)) {
    const amount = Number.parseFloat(value);
    if (name === 'opacity' || ((name === 'brightness' || name === 'contrast') && amount < 1)) rest *= amount;
    else if (name === 'url' || (name === 'blur' && amount > MOST_BLUR)) return 0;
  }
  return rest;
}

/** Whether the element is neither clipped nor covered at this point, in its own tree and in those around it. */
function isOnTop(element: Element, { x, y }: Point): boolean {
  for (let at: Element | null = element; at; ) {
    const root = at.getRootNode() as Document | ShadowRoot;
    const all = root.elementsFromPoint(x, y);
    const place = all.indexOf(at);
    if (place < 0 || all.slice(0, place).some(covers)) return false;
    at = root instanceof ShadowRoot ? root.host : null;
  }
  return true;
}

function covers(element: Element): boolean {
  const { backgroundColor, backgroundImage } = getComputedStyle(element);
  const isPainted =
    alphaOf(backgroundColor) >= COVERING_ALPHA || backgroundImage !== 'none' || element.matches(PAINTED);
  return isPainted && opacityOf(element) >= COVERING_ALPHA;
}

/** "rgb(1, 2, 3)", "rgba(1, 2, 3, 0.5)" or "oklch(1 2 3 / 0.5)", as the engine writes them. */
const alphaOf = (color: string): number => Number(/(?:^rgba\(.*, |\/ )([\d.]+)\)$/.exec(color)?.[1] ?? 1);

/**
 * Calls `look` while every element accepts the pointer. Otherwise, elements that let it through would not be found, although they cover
 * others as well.
 */
function withPointer<Result>(document: Document, look: () => Result): Result {
  const Sheet = document.defaultView!.CSSStyleSheet;
  const sheet = new Sheet();
  sheet.replaceSync('* { pointer-events: auto !important }');
  document.adoptedStyleSheets.push(sheet);
  try {
    return look();
  } finally {
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter((one) => one !== sheet);
  }
}

const around = (element: Element): Element | null => {
  const root = element.getRootNode();
  return element.assignedSlot ?? element.parentElement ?? (root instanceof ShadowRoot ? root.host : null);
};
