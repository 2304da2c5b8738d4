/** The sidebar at its full width: apps as a grid, and the tabs of the one that is selected. */

import { makeAddress } from './address.ts';
import { addSite, appList } from './apps.ts';
import { tell } from './bridge.ts';
import * as controls from './controls.ts';
import { makeDownloads } from './downloads.ts';
import { moveApps, moveTabs } from './drags.ts';
import { glyph, label, make, showPicture, type View } from './elements.ts';
import { appOf, selectedApp, state, tabsOf } from './state.ts';
import { rowEnters, rowLeaves, tabList } from './tabs.ts';

const LEAST_WIDTH = 220;
const MOST_WIDTH = 560;

export function makePanel(): View<void> {
  const [address, feedback, history] = [makeAddress(), controls.feedbackButton(), controls.historyButtons()];
  const mark = controls.brandMark('Settings');
  const buttons = controls.windowButtons();
  const [sites, tabs] = [makeSites(), makeTabList()];
  moveApps(sites.grid);
  moveTabs(tabs.list, sites.grid);
  return {
    element: make(
      'aside',
      { className: 'panel' },
      make('header', { className: 'title-bar' }, ...(controls.isMac ? [...buttons, mark] : [mark, ...buttons])),
      address.element,
      make(
        'div',
        { className: 'tools' },
        ...history.map(({ element }) => element),
        controls.reloadButton(),
        make('span', { className: 'spacer' }),
        ...controls.mediaButtons(),
        controls.devicesButton(),
        feedback.element,
        controls.newTabButton(),
        makeDownloads(),
      ),
      make('div', { className: 'lists scrolls' }, sites.element, tabs.element),
      makeHandle(),
    ),
    show() {
      for (const part of [address, feedback, ...history, sites, tabs]) part.show();
    },
  };
}

function makeSites() {
  const title = make('h2');
  const last = addSite('dock-tile');
  const grid = make('div', { className: 'dock-grid icons' }, last);
  const tiles = appList(grid, 'dock-tile', {
    last,
    enters: (tile) => void tile.classList.toggle('enter', !state.isFirst),
  });
  return {
    grid,
    element: make('section', {}, title, grid),
    show() {
      const open = state.apps.filter(({ warm }) => warm).length;
      title.textContent = `Sites${open ? ` · ${open} open` : ''}`;
      tiles.show(state.apps);
    },
  };
}

function makeTabList() {
  const [icon, name, count] = [
    make('span', { className: 'tab-icon' }),
    make('span', { className: 'cut', dir: 'auto' }),
    make('span', { className: 'count' }),
  ];
  const list = make('div', { className: 'rows' });
  const empty = make('p', { className: 'empty' }, 'Not open. Click the site tile to open it, or press +.');
  let shown: string | null = null;
  let isOther = false;
  const rows = tabList(list, 'tab', { enters: (row) => isOther || rowEnters(row), leaves: rowLeaves });
  return {
    list,
    element: make('section', { className: 'open-tabs' }, make('h2', {}, icon, name, count), list, empty),
    show() {
      const selected = selectedApp();
      const app = appOf(selected);
      const tabs = tabsOf(selected);
      isOther = state.isFirst || selected !== shown;
      if (selected !== shown) {
        shown = selected;
        rows.clear();
        list.classList.remove('fades');
        if (!state.isFirst) void list.offsetWidth, list.classList.add('fades'); // reading the layout restarts the animation
      }
      showPicture(icon, app?.icon, () => glyph('globe'));
      name.textContent = app?.title || selected || '';
      count.textContent = tabs.length ? `${tabs.length} ${tabs.length === 1 ? 'tab' : 'tabs'}` : 'no tabs';
      empty.hidden = tabs.length > 0;
      rows.show(tabs);
    },
  };
}

/** The host resizes the view; the page only reports the width. */
function makeHandle(): HTMLElement {
  const handle = label(make('div', { className: 'handle', role: 'separator' }), 'Drag to resize');
  handle.onpointerdown = ({ button, pointerId, screenX: start }) => {
    if (button !== 0) return;
    const width = innerWidth;
    handle.setPointerCapture(pointerId);
    handle.onpointermove = ({ screenX }) => {
      // measured on the screen, since the view may move with the handle
      const wider = (screenX - start) * (state.side === 'right' ? -1 : 1);
      tell('setSidebarWidth', Math.round(Math.min(MOST_WIDTH, Math.max(LEAST_WIDTH, width + wider))));
    };
    handle.onlostpointercapture = () => {
      handle.onpointermove = null;
    };
  };
  return handle;
}
