/** What the small apps share: a list kept in the browser, and elements made in one line. */
/**
 * `changed` is called when another window has saved the list. Pages that keep a list open need it, or their next save would undo those
 * changes; whoever reads a list anew each time does not.
 */
export function kept<Value>(name: string, first: Value, changed?: () => void) {
  const read = (): Value => {
    try {
      return JSON.parse(localStorage.getItem(name) ?? 'null') ?? first;
    } catch {
      return first;
    }
  };
  const list = {
    value: read(),
    save() {
      localStorage.setItem(name, JSON.stringify(list.value));
    },
  };
  if (changed)
    addEventListener('storage', ({ key }) => {
      if (key !== name) return;
      list.value = read();
      changed();
    });
  return list;
}

export function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), properties);
  element.append(...children);
  return element;
}

export const byId = (id: string) => document.getElementById(id);
export const newId = () => crypto.randomUUID();
