/** A list of choices under a field of the page, used with mouse and keys. It is in the document only while it is open. */
const HEIGHT = 260;
const BOX = `position: fixed; display: block; box-sizing: border-box; overflow: auto; max-height: ${HEIGHT}px; padding: 4px; border: 1px solid #8886; border-radius: 6px;
  background: Canvas; color: CanvasText; box-shadow: 0 4px 14px #0004; font: 14px/20px system-ui, sans-serif;`;
const ROWS = `div, header { padding: 4px 10px; border-radius: 4px; white-space: nowrap; overflow: hidden; text-overflow: ellipsis; cursor: default; }
header { font-size: 12px; opacity: .7; }
div[aria-selected=true] { background: Highlight; color: HighlightText; }
small { opacity: .7; margin-left: 12px; }
svg { width: 14px; height: 14px; margin-right: 8px; vertical-align: -2px; fill: none; stroke: currentColor; stroke-width: 2; }`;

export type FieldList = {
  readonly isOpen: boolean;
  /** Shows the elements below the field. Only those made by `option` can be chosen. */
  open(field: HTMLInputElement, elements: HTMLElement[], choose: (option: HTMLElement) => void): void;
  close(): void;
  /** Whether the event happened inside the list. */
  holds(event: Event): boolean;
};

export function option(...content: (Node | string)[]): HTMLElement {
  const row = document.createElement('div');
  row.role = 'option';
  row.append(...content);
  return row;
}

/** Creates a list that serves one field at a time. Callers that open it with a key must add their own listeners first. */
export function makeFieldList(): FieldList {
  let field: HTMLInputElement | null = null;
  let box: HTMLElement | null = null;
  let rows: HTMLElement[] = [];
  let choose: (option: HTMLElement) => void = () => {};
  let at = -1;

  const close = () => {
    box?.remove();
    field = box = null;
    rows = [];
    at = -1;
  };
  const mark = (index: number) => {
    rows[at]?.removeAttribute('aria-selected');
    at = (index + rows.length) % rows.length;
    rows[at]!.ariaSelected = 'true';
    rows[at]!.scrollIntoView({ block: 'nearest' });
  };
  const take = (row: HTMLElement) => {
    close();
    choose(row);
  };

  addEventListener(
    'keydown',
    (event) => {
      if (!box || !event.isTrusted || event.isComposing || event.ctrlKey || event.metaKey || event.altKey) return;
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
      if (step) mark(at < 0 && step < 0 ? -1 : at + step);
      else if (event.key === 'Enter' && at >= 0) take(rows[at]!);
      else if (event.key === 'Escape') close();
      else return event.key === 'Enter' || event.key === 'Tab' ? close() : undefined;
      event.preventDefault();
      event.stopImmediatePropagation(); // hides the list's keys from the page
    },
    true,
  );
  addEventListener('scroll', ({ target }) => target !== box && close(), { capture: true, passive: true });
  addEventListener(
    'blur',
    (event) => {
      const left = event.composedPath()[0];
      if (left === field || left === window) close(); // the previous field loses focus only after the click that opened the list
    },
    true,
  );
  addEventListener('resize', close);

  return {
    get isOpen() {
      return box !== null;
    },
    open(under, elements, chosen) {
      close();
      field = under;
      choose = chosen;
      rows = elements.filter(({ role }) => role === 'option');
      box = draw(field, elements);
      box.addEventListener('mousedown', (event) => event.preventDefault()); // keeps the focus in the field
      for (const [index, row] of rows.entries()) {
        row.addEventListener('mousemove', () => index !== at && mark(index));
        row.addEventListener('click', (event) => event.isTrusted && take(row));
      }
    },
    close,
    holds: (event) => box !== null && event.composedPath().includes(box),
  };
}

function draw(field: HTMLInputElement, rows: HTMLElement[]): HTMLElement {
  const { left, top, bottom, width } = field.getBoundingClientRect();
  const isAbove = bottom + HEIGHT > innerHeight && top > innerHeight - bottom;
  const place = `${isAbove ? `bottom: ${innerHeight - top + 2}px` : `top: ${bottom + 2}px`}; left: ${left}px; min-width: ${width}px; max-width: ${Math.max(width, innerWidth - left - 8)}px;
    color-scheme: ${getComputedStyle(field).colorScheme};`;
  const sheet = new CSSStyleSheet();
  // Rules marked as important here override all of the page's styles.
  sheet.replaceSync(`:host { ${`all: initial; ${BOX} ${place}`.replaceAll(';', ' !important;')} } ${ROWS}`);
  const box = document.createElement('div');
  const root = box.attachShadow({ mode: 'closed' });
  root.adoptedStyleSheets = [sheet];
  root.append(...rows);
  box.role = 'listbox';
  box.popover = 'manual'; // on top of everything in the page
  (field.closest('dialog:modal') ?? document.documentElement).append(box); // outside an open dialog, the list could not be clicked
  box.showPopover();
  return box;
}
