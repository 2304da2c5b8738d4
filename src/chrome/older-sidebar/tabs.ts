/** A tab as a row of the panel's list, and as one of the strip in the top bar. */
import type { SidebarTab } from '../../shared/older-chrome-api.ts';
import { normalUrl } from './address.ts';
import { tell } from './bridge.ts';
import { glyph, iconButton, keyed, type ListOptions, make, showPicture, type View } from './elements.ts';
import { appOf } from './state.ts';

export const tabList = (list: HTMLElement, shape: 'tab' | 'strip-tab', options: ListOptions) =>
  keyed(
    list,
    ({ id }: SidebarTab) => id,
    (tab) => makeTab(tab, shape),
    options,
  );

function makeTab({ id }: SidebarTab, shape: 'tab' | 'strip-tab'): View<SidebarTab> {
  const [icon, title, address] = [
    make('span', { className: 'tab-icon' }),
    make('span', { className: 'cut row-title', dir: 'auto' }),
    make('span', { className: 'cut row-about', dir: 'ltr' }),
  ];
  const button = make('button', { type: 'button', className: 'hit', onclick: () => tell('switchTab', id) });
  const close = iconButton('Close tab', 'close', () => tell('closeTab', id));
  const text = make('span', { className: 'row-text', ariaHidden: 'true' }, title);
  if (shape === 'tab') text.append(address);
  const className = shape === 'tab' ? 'side-row tab' : shape;
  const acts = make('span', { className: 'row-acts tab-acts' }, close);
  const element = make('div', { className }, button, icon, text, acts);
  element.dataset.dragId = String(id);
  return {
    element,
    show(tab) {
      const app = appOf(tab.app);
      element.classList.toggle('active', tab.active === true);
      button.ariaCurrent = tab.active ? 'page' : null;
      address.textContent = normalUrl(tab.url);
      title.textContent = tab.title || app?.title || tab.app;
      button.ariaLabel = title.textContent;
      showPicture(icon, tab.favicon || app?.icon, () => glyph('globe'));
    },
  };
}

const ENTER_MS = 340;
const EXIT_MS = 300;
const EXIT_AT_MOST_MS = 360;
const UNMEASURED = 44;

const heightOf = (row: HTMLElement) => `${row.offsetHeight || UNMEASURED}px`;

/** Animates a new row: first its space opens, then the row slides in. */
export function rowEnters(row: HTMLElement): void {
  const height = heightOf(row);
  const aside = { opacity: 0, translate: '14px' };
  row.animate(
    [
      { ...aside, height: '0' },
      { ...aside, height, offset: 0.45 },
      { opacity: 1, translate: '0', height },
    ],
    { duration: ENTER_MS, easing: 'ease-out' },
  );
}

export function rowLeaves(row: HTMLElement): void {
  if (!row.isConnected) return;
  const height = heightOf(row);
  const aside = { opacity: 0, translate: '16px' };
  row.classList.add('leaving');
  row.inert = true;
  row.animate(
    [
      { opacity: 1, translate: '0', height },
      { ...aside, height, offset: 0.5 },
      { ...aside, height: '0' },
    ],
    { duration: EXIT_MS, easing: 'ease-out', fill: 'forwards' },
  ).onfinish = () => row.remove();
  setTimeout(() => row.remove(), EXIT_AT_MOST_MS); // animations in a hidden page are paused
}
