/** What the small apps share: a list kept in the browser, and elements made in one line. */
/** `changed` hears that another window has saved the list. Without its changes, the next save here would undo them. */
export function kept<Value>(name: string, first: Value, changed: () => void) {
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
