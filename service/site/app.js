// What the small apps share: a list kept in the browser, and elements made in one line.
export function kept(name, first) {
  const read = () => {
    try {
      return JSON.parse(localStorage.getItem(name)) ?? first;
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

export function make(tag, properties = {}, ...children) {
  const element = Object.assign(document.createElement(tag), properties);
  element.append(...children);
  return element;
}

export const byId = (id) => document.getElementById(id);
export const newId = () => crypto.randomUUID();
