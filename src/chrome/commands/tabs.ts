import { host } from '#host';
import { Star } from 'lucide-react';
import { nearPast, storedStacks } from '../../shared/past.ts';
import { addTab, closeTab, dockOf, selectTab } from '../state/app-model.ts';
import { homePage } from '../state/boot-record.ts';
import { browsingHistory } from '../state/browsing-history.ts';
import { navRef } from '../state/refs.ts';
import { type Command, type CommandContext, say } from '../state/command.ts';
import { isPutAway } from '../state/saved-tab.ts';
import { pageToSave } from '../state/page-to-save.ts';
import { tabsInOrder } from '../state/tab-order.ts';
import { lastClosing, placeOfClosed, undoClosed } from '../state/undo-close.ts';

export const tabCommands: Command[] = [
  {
    name: 'new-tab',
    label: 'New tab',
    palette: { group: 'Tabs', keywords: 'open create' },
    run: ({ state, dispatch }, url) => dispatch(addTab(dockOf(state), url || homePage())),
  },
  {
    name: 'close-tab',
    label: 'Close tab',
    palette: { group: 'Tabs' },
    run: ({ state, dispatch }) =>
      navRef.current?.closePopup() || (state.activeTabId && dispatch(closeTab(dockOf(state), state.activeTabId))),
  },
  {
    name: 'reopen-closed-tab',
    label: 'Reopen closed tab',
    palette: { group: 'Tabs', keywords: 'restore recently closed undo' },
    run: reopenClosedTab,
  },
  {
    name: 'reopen-closed-window',
    label: 'Reopen closed window',
    palette: { group: 'Tabs', keywords: 'restore recently closed window undo' },
    run: async () => {
      const answer = await host.desktop?.ask('reopen-closed-window', {});
      if (!answer?.ok) say('reopen', 'No closed window to reopen');
    },
  },
  {
    name: 'add-to-group',
    label: 'Add to a tab group…',
    icon: Star,
    palette: { group: 'Tabs', keywords: 'bookmarks favorites star save this page' },
    isIdle: (state) => !pageToSave(state),
    run: ({ state, dispatch }) => dispatch({ ui: { favoritePicker: pageToSave(state) } }),
  },
  { name: 'next-tab', label: 'Next tab', run: (context) => step(context, 1) },
  { name: 'prev-tab', label: 'Previous tab', run: (context) => step(context, -1) },
];

function step({ state, dispatch }: CommandContext, by: 1 | -1): void {
  const tabs = tabsInOrder(state);
  const index = tabs.findIndex(({ id }) => id === state.activeTabId);
  const next = tabs.at((index + by) % tabs.length);
  if (index >= 0 && next && tabs.length > 1) dispatch(selectTab(dockOf(state), next.id));
}

async function reopenClosedTab({ getState, dispatch }: CommandContext, id?: string): Promise<void> {
  await lastClosing(); // the page may still be deciding whether the tab can close
  const state = getState();
  const newest = id ?? browsingHistory().recentlyClosed(1)[0]?.id;
  if (newest && undoClosed(newest)) return; // the tab is back in its old place, as it was left
  const entry = newest ? browsingHistory().takeRecentlyClosed(newest) : null;
  if (!entry) return say('reopen', 'No closed tab to reopen');
  const { tabId, index } = placeOfClosed(entry.id);
  const saved = state.tabs.find((tab) => tab.id === tabId && isPutAway(tab)); // the saved page is still there, asleep
  const group = state.groups.some((known) => known.id === entry.group) ? entry.group : null;
  const next = saved ? selectTab(dockOf(state), tabId) : addTab(dockOf(state), entry.url, { group });
  const tab = saved ?? next.tabs.at(-1)!;
  browsingHistory().restoreTabNavigation(tab.id, entry.navigation);
  void host.desktop?.tell('tab-reopening', { tabId: tab.id, closed: entry.id }); // before its page, which then gets its text back
  const way = entry.navigation && storedStacks(nearPast(entry.navigation));
  const { url, title, favicon, posted } = entry;
  const page = { url, cachedUrl: undefined, title, favicon, posted, ...way };
  const reopened = { ...tab, ...page, hibernated: false };
  dispatch({
    ...next,
    tabs: saved ? state.tabs.with(state.tabs.indexOf(saved), reopened) : state.tabs.toSpliced(index, 0, reopened),
  });
}
