/**
 * The list of suggestions that a page gives a field. The engine only shows it in its own tabs, so in embedded pages, the field would
 * have an arrow with nothing behind it (seen in 156).
 */
import { makeFieldList, option } from './field-list.ts';

const FIELDS = new Set(['text', 'search', 'url', 'tel', 'email', 'number']);
const MOST = 200;

export function suggestFromLists(): void {
  let field: HTMLInputElement | null = null;
  const changes = new MutationObserver(() => (list.isOpen ? open() : changes.disconnect()));

  const open = () => {
    list.close();
    changes.disconnect();
    if (!field?.list || field.readOnly || field.disabled) return;
    changes.observe(field.list, { childList: true, subtree: true, attributes: true });
    const words = field.value.toLowerCase();
    const options = [...field.list.options]
      .filter(({ value, label, disabled }) => !disabled && value && `${value}\n${label}`.toLowerCase().includes(words))
      .slice(0, MOST);
    if (options.length === 0 || (options.length === 1 && options[0]!.value === field.value)) return;
    const rows = options.map(({ value, label }) => {
      const row = option(value);
      row.dataset.value = value;
      if (label && label !== value) row.append(Object.assign(document.createElement('small'), { textContent: label }));
      return row;
    });
    list.open(field, rows, choose);
  };
  const choose = (row: HTMLElement) => {
    const target = field!;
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
      if (list.holds(event)) return;
      const wasOpen = list.isOpen && event.composedPath()[0] === field;
      list.close();
      if (event.button === 0 && !wasOpen) follow(event);
    },
    true,
  );
  addEventListener(
    'keydown',
    (event) => {
      const isPlain = !event.isComposing && !event.ctrlKey && !event.metaKey && !event.altKey;
      if (event.key === 'ArrowDown' && isPlain && !list.isOpen) follow(event);
    },
    true,
  );
  const list = makeFieldList();
}
