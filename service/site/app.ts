/** What the small apps share: values kept in this browser, and elements made in one line. */
export function kept<Value>(name: string, first: Value) {
  const read = (): Value => {
    try {
      return JSON.parse(localStorage.getItem(name) ?? 'null') ?? first;
    } catch {
      return first;
    }
  };
  return {
    value: read(),
    save() {
      localStorage.setItem(name, JSON.stringify(this.value));
    },
  };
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
