/**
 * The list of suggestions that a page gives a field. The engine draws it only in tabs of its own, so in embedded pages the
 * field would have an arrow with nothing behind it (seen in 156). The list is in the document only while it is open.
 */
const FIELDS = new Set(['text', 'search', 'url', 'tel', 'email', 'number']);
const MOST = 200;
const HEIGHT = 260;
const BOX = `position: fixed; display: block; box-sizing: border-box; overflow: auto; max-height: ${HEIGHT}px; padding: 4px; border: 1px solid #8886; border-radius: 6px;
  background: Canvas; color: CanvasText; box-shadow: 0 4px 14px #0004; font: 14px/20px system-ui, sans-serif;`;
const ROWS = `div { padding: 4px 10px; border-radius: 4px; white-space: nowrap; overflow: hidden; text-overflow: ellipsis; cursor: default; }
div[aria-selected=true] { background: Highlight; color: HighlightText; }
small { opacity: .7; margin-left: 12px; }`;

export function suggestFromLists(): void {
  let field: HTMLInputElement | null = null;
  let box: HTMLElement | null = null;
  let rows: HTMLElement[] = [];
  let at = -1;
  const changes = new MutationObserver(() => box && open());

  const close = () => {
    changes.disconnect();
    box?.remove();
    box = null;
    rows = [];
    at = -1;
  };
  const open = () => {
    close();
    if (!field?.list || field.readOnly || field.disabled) return;
    changes.observe(field.list, { childList: true, subtree: true, attributes: true });
    const words = field.value.toLowerCase();
    const options = [...field.list.options]
      .filter(({ value, label, disabled }) => !disabled && value && `${value}\n${label}`.toLowerCase().includes(words))
      .slice(0, MOST);
    if (options.length === 0 || (options.length === 1 && options[0]!.value === field.value)) return;
    rows = options.map(({ value, label }) => {
      const row = document.createElement('div');
      row.role = 'option';
      row.dataset.value = row.textContent = value;
      if (label && label !== value) row.append(Object.assign(document.createElement('small'), { textContent: label }));
      return row;
    });
    box = draw(field, rows);
    box.addEventListener('mousedown', (event) => event.preventDefault()); // the field keeps the focus
    for (const [index, row] of rows.entries()) {
      row.addEventListener('mousemove', () => index !== at && mark(index));
      row.addEventListener('click', (event) => event.isTrusted && choose(row));
    }
  };
  const mark = (index: number) => {
    rows[at]?.removeAttribute('aria-selected');
    at = (index + rows.length) % rows.length;
    rows[at]!.ariaSelected = 'true';
    rows[at]!.scrollIntoView({ block: 'nearest' });
  };
  const choose = (row: HTMLElement) => {
    const target = field!;
    close();
    target.value = row.dataset.value!;
    for (const type of ['input', 'change'])
      target.dispatchEvent(new Event(type, { bubbles: true, composed: type === 'input' }));
  };

  const follow = (event: Event) => {
    if (!event.isTrusted) return;
    const target = event.composedPath()[0];
    field = target instanceof HTMLInputElement && target.list && FIELDS.has(target.type) ? target : null;
    if (field) open();
  };
  addEventListener('input', follow, true);
  addEventListener(
    'mousedown',
    (event) => {
      const path = event.composedPath();
      if (box && path.includes(box)) return;
      const wasOpen = box !== null && path[0] === field;
      close();
      if (event.button === 0 && !wasOpen) follow(event);
    },
    true,
  );
  addEventListener(
    'keydown',
    (event) => {
      if (!event.isTrusted || event.isComposing || event.ctrlKey || event.metaKey || event.altKey) return;
      if (!box) {
        if (event.key === 'ArrowDown') follow(event);
        if (!box) return;
      }
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
      if (step) mark(at < 0 && step < 0 ? -1 : at + step);
      else if (event.key === 'Enter' && at >= 0) choose(rows[at]!);
      else if (event.key === 'Escape') close();
      else return event.key === 'Enter' || event.key === 'Tab' ? close() : undefined;
      event.preventDefault();
      event.stopImmediatePropagation(); // the page hears nothing of keys for the list
    },
    true,
  );
  addEventListener('scroll', ({ target }) => target !== box && close(), { capture: true, passive: true });
  addEventListener(
    'blur',
    (event) => {
      const left = event.composedPath()[0];
      if (left === field || left === window) close(); // the field before this one is left after the press that has opened the list
    },
    true,
  );
  addEventListener('resize', close);
}

function draw(field: HTMLInputElement, rows: HTMLElement[]): HTMLElement {
  const { left, top, bottom, width } = field.getBoundingClientRect();
  const isAbove = bottom + HEIGHT > innerHeight && top > innerHeight - bottom;
  const place = `${isAbove ? `bottom: ${innerHeight - top + 2}px` : `top: ${bottom + 2}px`}; left: ${left}px; min-width: ${width}px; max-width: ${Math.max(width, innerWidth - left - 8)}px;
    color-scheme: ${getComputedStyle(field).colorScheme};`;
  const sheet = new CSSStyleSheet();
  // What is important in here holds against all styles of the page.
  sheet.replaceSync(`:host { ${`all: initial; ${BOX} ${place}`.replaceAll(';', ' !important;')} } ${ROWS}`);
  const box = document.createElement('div');
  const root = box.attachShadow({ mode: 'closed' });
  root.adoptedStyleSheets = [sheet];
  root.append(...rows);
  box.role = 'listbox';
  box.popover = 'manual'; // above everything of the page
  (field.closest('dialog:modal') ?? document.documentElement).append(box); // beside an open dialog it could not be clicked
  box.showPopover();
  return box;
}
