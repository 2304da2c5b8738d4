/**
 * How steps name an element of a provider's page: plain CSS, or with a text in it. `tr:has-text("staging") button` is the button of
 * the row that says so. ":contains" means the same.
 */
const TEXT_PART = /:(?:has-text|contains)\((["'])(.+?)["']\)/;
const CLICKABLE = 'button, a, [role="button"]';
const CONTAINERS = 'tr, li, [role="row"], [role="listitem"], div, section, article';
const HIGHEST = 10;

/** Whether the element takes up space in the page, possibly off screen. */
export function isVisible(element: Element): boolean {
  if (!(element instanceof HTMLElement)) return false;
  const { position, visibility, display, opacity } = getComputedStyle(element);
  const { width, height } = element.getBoundingClientRect();
  return (
    (element.offsetParent !== null || position === 'fixed') &&
    width > 0 &&
    height > 0 &&
    visibility !== 'hidden' &&
    display !== 'none' &&
    Number(opacity) !== 0
  );
}

/** Throws if the selector is invalid. */
export function findBySelector(selector: string, scope: ParentNode = document, isShown = isVisible): Element | null {
  const part = TEXT_PART.exec(selector);
  if (!part) {
    const first = scope.querySelector(selector);
    return first && isShown(first) ? first : null;
  }
  const before = selector.slice(0, part.index).trim();
  const after = selector.slice(part.index + part[0].length).trim();
  const text = part[2]!.toLowerCase();
  const holds = (element: Element) => textOf(element).includes(text);
  const all = [...scope.querySelectorAll(before || (after ? CONTAINERS : CLICKABLE))];
  if (!after) return all.find((element) => isShown(element) && holds(element)) ?? null;

  const fitting = all.filter((element) => isShown(element) && holds(element));
  const smallest = fitting.filter((element) => !fitting.some((other) => other !== element && element.contains(other)));
  for (const container of smallest) {
    const found = findBySelector(after, container, isShown) ?? findAround(container, after, text, isShown);
    if (found) return found;
  }
  return null;
}

/**
 * Looks for the button in the boxes around the text. A box that contains the text twice is too large: its button may belong to the other
 * one.
 */
function findAround(container: Element, after: string, text: string, isShown: typeof isVisible): Element | null {
  let around = container.parentElement;
  for (let height = 0; around && height < HIGHEST; height++, around = around.parentElement) {
    if (textOf(around).split(text).length > 2) return null;
    const found = findBySelector(after, around, isShown);
    if (found) return found;
  }
  return null;
}

const textOf = (element: Element): string => (element.textContent ?? '').toLowerCase();
