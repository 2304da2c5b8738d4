/** Elements, and lists of them that change in place. */
type Fields<Tag extends keyof HTMLElementTagNameMap> = Partial<HTMLElementTagNameMap[Tag]>;

export function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  fields: Fields<Tag> = {},
  ...content: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), fields);
  element.append(...content);
  return element;
}

const GLYPHS = {
  back: 'M20 12H4m7-7-7 7 7 7',
  camera: 'M3 6h12v12H3zm12 5 6-4v10l-6-4',
  check: 'm4 12 6 6L20 6',
  close: 'm6 6 12 12M18 6 6 18',
  devices: 'M10 17H3V4h16v4M6 21h4m4-9h7v9h-7z',
  feedback: 'M4 4h16v13H9l-5 4z',
  file: 'M6 3h8l5 5v13H6zm8 0v5h5',
  folder: 'M3 5h6l2 3h10v12H3z',
  forward: 'M4 12h16m-7-7 7 7-7 7',
  globe: 'M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18M3 12h18M12 3c-5 5-5 13 0 18 5-5 5-13 0-18',
  lock: 'M5 11h14v10H5zm3 0V7a4 4 0 0 1 8 0v4',
  maximize: 'M5 5h14v14H5z',
  microphone: 'M9 3h6v11H9zm-4 8v1a7 7 0 0 0 14 0v-1m-7 8v3',
  minimize: 'M5 12h14',
  open: 'M14 4h6v6m0-6-9 9M10 5H4v15h15v-6',
  plus: 'M12 5v14m-7-7h14',
  reload: 'M20 12a8 8 0 1 1-2.4-5.7L20 8.5M20 3v5.5h-5.5',
  restore: 'M4 9h11v11H4zm5 0V4h11v11h-5',
  search: 'M11 4a7 7 0 1 0 0 14 7 7 0 0 0 0-14m5 12 5 5',
  speaker: 'M3 9h4l5-5v16l-5-5H3zm13 0a4 4 0 0 1 0 6m2.5-9a8 8 0 0 1 0 12',
};
export type Glyph = keyof typeof GLYPHS;

export function glyph(name: Glyph): SVGElement {
  const [picture, path] = ['svg', 'path'].map((tag) => document.createElementNS('http://www.w3.org/2000/svg', tag));
  path!.setAttribute('d', GLYPHS[name]);
  picture!.setAttribute('class', 'lucide'); // so that the frame's styles set its line width
  picture!.setAttribute('viewBox', '0 0 24 24');
  picture!.ariaHidden = 'true';
  picture!.append(path!);
  return picture as SVGElement;
}

/** Names an element for its tooltip and for screen readers. */
export function label<Labelled extends HTMLElement>(element: Labelled, text: string): Labelled {
  element.ariaLabel = text;
  element.dataset.tip = text;
  return element;
}

export const iconButton = (text: string, icon: Glyph, onclick: (event: MouseEvent) => void, className = '') =>
  label(make('button', { type: 'button', className: `icon-button ${className}`, onclick }, glyph(icon)), text);

/** Shows a picture, which is loaded only if its address has changed. `otherwise` creates what replaces a picture that can't be shown. */
export function showPicture(place: HTMLElement, address: string | undefined, otherwise: () => Node): void {
  const before = place.dataset.picture;
  if (address && address === before) return;
  place.dataset.picture = address ?? '';
  if (!address) return place.replaceChildren(otherwise());
  const picture = make('img', { src: address, alt: '', draggable: false });
  picture.onerror = () => picture.replaceWith(otherwise());
  place.replaceChildren(picture);
}

export type View<Item> = { element: HTMLElement; show(item: Item): void };

export type ListOptions = {
  /** An element that always stays at the end of the list. */
  last?: Element;
  enters?(element: HTMLElement): void;
  leaves?(element: HTMLElement): void;
};

/** Keeps a list's elements by key, so that the same item keeps its element. An element marked as "leaving" no longer counts. */
export function keyed<Item>(
  list: HTMLElement,
  keyOf: (item: Item) => string | number,
  create: (item: Item) => View<Item>,
  { last, enters = () => {}, leaves = (element) => element.remove() }: ListOptions = {},
) {
  const views = new Map<string | number, View<Item>>();
  return {
    clear() {
      views.clear();
      list.replaceChildren(...(last ? [last] : []));
    },
    show(items: Item[]) {
      const keys = new Set(items.map(keyOf));
      for (const [key, { element }] of views) {
        if (keys.has(key)) continue;
        views.delete(key);
        leaves(element);
      }
      let next = last ?? null;
      for (const item of items.toReversed()) {
        const key = keyOf(item);
        const old = views.get(key);
        const view = old ?? create(item);
        const { element } = view;
        views.set(key, view);
        view.show(item);
        if (!element.isConnected || followerOf(element) !== next) list.insertBefore(element, next);
        if (!old) enters(element);
        next = element;
      }
    },
  };
}

function followerOf(element: Element): Element | null {
  let next = element.nextElementSibling;
  while (next?.classList.contains('leaving')) next = next.nextElementSibling;
  return next;
}
