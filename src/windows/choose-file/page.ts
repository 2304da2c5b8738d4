import { keyName } from '../../shared/keys.ts';
import type { WindowScript } from '../../shared/own-window.ts';
import type { ChooseFile, Entry, Folder } from './contract.ts';
import './page.css';

const chooser: WindowScript<ChooseFile> = ({ given, say, on, close }) => {
  const { mode, name: proposed, filters, places, folder: first } = given;
  const [list, name, filter, hidden, ask, problem] = [
    get('list'),
    get<HTMLInputElement>('name'),
    get<HTMLSelectElement>('filter'),
    get<HTMLInputElement>('hidden'),
    get('ask'),
    get('problem'),
  ];
  let folder = first;
  let shown: Entry[] = [];
  let rows: HTMLElement[] = [];
  let selected = -1;
  /** All selected rows. */
  let marked = new Set<number>();
  /** Where a selection begins that is extended with Shift. */
  let anchor = 0;

  const extensions = () => filters[filter.selectedIndex]?.extensions ?? ['*'];
  const fits = (entry: Entry) => {
    if (!hidden.checked && entry.name.startsWith('.')) return false;
    if (entry.folder) return true;
    return (
      mode !== 'folder' &&
      extensions().some(
        (extension) => extension === '*' || entry.name.toLowerCase().endsWith(`.${extension.toLowerCase()}`),
      )
    );
  };
  const take = (replace = false) => {
    const names = [...marked].toSorted((a, b) => a - b).flatMap((index) => shown[index]?.name ?? []);
    if (names.length > 1 && name.value === countOf(names)) return say('take-all', names);
    const extension = extensions().includes('*') ? '' : (extensions()[0] ?? '');
    if (name.value || mode === 'folder') say('take', name.value || '.', extension, replace);
  };

  function draw(select?: string): void {
    shown = folder.entries.filter(fits);
    rows = shown.map((entry, index) => {
      const row = make(
        'div',
        { id: `row${index}`, role: 'option', title: entry.name },
        icon(entry.folder),
        make('span', { className: 'name' }, entry.name),
        make('span', { className: 'size' }, entry.folder ? '' : size(entry.size)),
        make('span', { className: 'date' }, date(entry.modified)),
      );
      row.onclick = ({ ctrlKey, metaKey, shiftKey }) => choose(index, { adds: ctrlKey || metaKey, extends: shiftKey });
      row.ondblclick = () => open(index);
      return row;
    });
    const nothing =
      mode === 'folder'
        ? 'This folder has no subfolders.'
        : folder.entries.length
          ? 'No files of this type here.'
          : 'This folder is empty.';
    list.replaceChildren(...(rows.length ? rows : [make('p', { className: 'empty' }, nothing)]));
    selected = -1;
    marked = new Set();
    list.removeAttribute('aria-activedescendant');
    const at = select === undefined ? -1 : shown.findIndex((entry) => entry.name === select);
    if (at >= 0) choose(at, { fills: false });
    else list.scrollTop = 0;
  }

  function choose(index: number, { fills = true, adds = false, extends: isRange = false } = {}): void {
    selected = Math.max(0, Math.min(index, rows.length - 1));
    const [row, entry] = [rows[selected], shown[selected]];
    if (!row || !entry) return;
    if (mode === 'files' && (adds || isRange)) {
      if (isRange) marked = new Set(rows.keys().filter((at) => (at - anchor) * (at - selected) <= 0));
      else if (!marked.delete(selected)) marked.add(selected);
      for (const at of marked) if (shown[at]?.folder) marked.delete(at);
    } else marked = new Set([selected]);
    if (!isRange) anchor = selected;
    for (const [at, one] of rows.entries()) one.ariaSelected = marked.has(at) ? 'true' : null;
    row.scrollIntoView({ block: 'nearest' });
    list.setAttribute('aria-activedescendant', row.id);
    problem.textContent = '';
    if (marked.size > 1) name.value = countOf([...marked]);
    else if (fills && entry.folder === (mode === 'folder')) name.value = marked.has(selected) ? entry.name : '';
  }

  function open(index: number): void {
    const entry = shown[index];
    if (entry?.folder) return say('show', entry.name);
    if (entry) name.value = entry.name;
    take();
  }

  function enter(next: Folder, select = ''): void {
    folder = next;
    problem.textContent = '';
    if (mode !== 'save') name.value = '';
    const parts = folder.path.split('/').filter(Boolean);
    if (mode === 'folder') name.placeholder = parts.at(-1) ?? '/'; // the open folder, which is chosen by default
    const crumbs = [make('button', { type: 'button', onclick: () => say('show', '/') }, '/')];
    for (const [index, part] of parts.entries())
      crumbs.push(
        make(
          'button',
          { type: 'button', title: part, onclick: () => say('show', `/${parts.slice(0, index + 1).join('/')}`) },
          part,
        ),
      );
    get('crumbs').replaceChildren(
      ...crumbs.flatMap((crumb, index) => (index > 1 ? [make('span', {}, '/'), crumb] : [crumb])),
    );
    get('crumbs').lastElementChild?.scrollIntoView();
    get<HTMLButtonElement>('up').disabled = folder.parent === null;
    for (const [index, button] of [...get('places').children].entries()) {
      if (places[index]!.path === folder.path) button.setAttribute('aria-current', 'true');
      else button.removeAttribute('aria-current');
    }
    draw(select);
  }

  let typed = '';
  let typedAt = 0;
  list.onkeydown = (event) => {
    const page = Math.max(1, Math.floor(list.clientHeight / 28) - 1);
    const to = {
      ArrowDown: selected + 1,
      ArrowUp: selected - 1,
      Home: 0,
      End: rows.length - 1,
      PageDown: selected + page,
      PageUp: selected - page,
    }[event.key];
    if (to !== undefined) choose(to, { extends: event.shiftKey });
    else if (event.key === 'a' && event.ctrlKey && mode === 'files') {
      anchor = 0;
      choose(rows.length - 1, { extends: true });
    } else if (event.key === 'Enter') selected >= 0 && marked.size < 2 ? open(selected) : take();
    else if (event.key === 'Backspace') say('show', '..');
    else if (/^[/~]$/.test(event.key))
      return name.select(); // a path: the field takes this key and the next ones
    else if (event.key.length === 1 && !event.ctrlKey && !event.altKey && !event.metaKey) {
      typed = event.timeStamp - typedAt < 800 ? typed + event.key : event.key;
      typedAt = event.timeStamp;
      const at = shown.findIndex((entry) => entry.name.toLowerCase().startsWith(typed.toLowerCase()));
      if (at >= 0) choose(at);
    } else return;
    event.preventDefault();
  };
  addEventListener('keydown', (event) => {
    if (event.key === 'Escape') ask.hidden ? close() : answer(false);
    if (event.ctrlKey && keyName(event) === 'h') get('hidden').click();
    if (event.ctrlKey && keyName(event) === 'l') name.select();
    if (event.altKey && event.key === 'ArrowUp') say('show', '..');
  });

  function answer(replace: boolean): void {
    ask.hidden = true;
    get('chooser').inert = get('places').inert = false;
    name.focus();
    if (replace) take(true);
  }
  function begin(): void {
    if (mode !== 'save') return list.focus();
    name.focus();
    const ending = name.value.lastIndexOf('.');
    name.setSelectionRange(0, ending > 0 ? ending : name.value.length);
  }
  on('exists', (typedName, fileName) => {
    name.value = typedName;
    get('question').textContent = `Replace “${fileName}”?`;
    ask.hidden = false;
    get('chooser').inert = get('places').inert = true;
    get('keep').focus();
  });
  on('folder', (next, select) => {
    if (mode === 'save' && name.value.includes('/')) name.value = proposed; // the user typed a path, not a name
    const { activeElement } = document;
    enter(next, select);
    if (activeElement !== name && activeElement !== list) begin(); // after a click on the folder's name elsewhere
  });
  on('problem', (text) => {
    problem.textContent = text;
  });

  get('keep').onclick = () => answer(false);
  get('replace').onclick = () => answer(true);
  get('cancel').onclick = () => close();
  get('up').onclick = () => say('show', '..');
  hidden.onchange = filter.onchange = () => draw(shown[selected]?.name);
  get<HTMLFormElement>('chooser').onsubmit = (event) => {
    event.preventDefault();
    if (!name.value && mode !== 'folder' && selected >= 0) open(selected);
    else take();
  };

  get('take').textContent = { file: 'Open', files: 'Open', folder: 'Choose', save: 'Save' }[mode];
  get('places').append(
    ...places.map(({ name: label, path }) =>
      make('button', { type: 'button', title: path, onclick: () => say('show', path) }, label),
    ),
  );
  filter.append(
    ...filters.map(({ name: label, extensions: kinds }) =>
      make('option', {}, kinds.includes('*') ? label : `${label} (${kinds.map((kind) => `.${kind}`).join(', ')})`),
    ),
  );
  filter.hidden = filters.length === 0;
  if (mode === 'files') list.ariaMultiSelectable = 'true';
  name.value = proposed;
  enter(folder);
  begin();
};
export default chooser;

/** Stands in the name's field for several files. */
const countOf = (files: unknown[]): string => `${files.length} files`;

function icon(isFolder: boolean): SVGSVGElement {
  const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
  svg.setAttribute('viewBox', '0 0 24 24');
  const path = document.createElementNS(svg.namespaceURI, 'path');
  path.setAttribute('d', isFolder ? 'M3 19.5v-15h6l2.5 3H21v12z' : 'M5 3h9l5 5v13H5zM14 3v5h5');
  svg.append(path);
  return svg as SVGSVGElement;
}
function size(bytes: number): string {
  const unit = bytes < 1000 ? 0 : Math.min(4, Math.floor(Math.log10(bytes) / 3));
  return `${(bytes / 1000 ** unit).toFixed(unit && bytes / 1000 ** unit < 10 ? 1 : 0)} ${['B', 'kB', 'MB', 'GB', 'TB'][unit]}`;
}
function date(time: number): string {
  const when = new Date(time);
  const two = (value: number) => String(value).padStart(2, '0');
  const day = `${when.getFullYear()}-${two(when.getMonth() + 1)}-${two(when.getDate())}`;
  return when.toDateString() === new Date().toDateString()
    ? `today ${two(when.getHours())}:${two(when.getMinutes())}`
    : day;
}

function get<Kind extends HTMLElement>(id: string): Kind {
  return document.getElementById(id) as Kind;
}
function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  fields: object,
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), fields);
  element.append(...children);
  return element;
}
