import { host } from '#host';
import { nearPast, storedStacks } from '../../shared/past.ts';
import { addTab, closeTab, dockOf, selectTab } from '../state/app-model.ts';
import { homePage } from '../state/boot-record.ts';
import { browsingHistory } from '../state/browsing-history.ts';
import { navRef } from '../state/refs.ts';
import { type Command, type CommandContext, say } from '../state/command.ts';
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
      if (!answer?.ok) say('reopen', 'No closed window to bring back');
    },
  },
  { name: 'next-tab', label: 'Next tab', run: (context) => step(context, 1) },
  { name: 'prev-tab', label: 'Previous tab', run: (context) => step(context, -1) },
];

function step({ state, dispatch }: CommandContext, by: 1 | -1): void {
  const index = state.tabs.findIndex(({ id }) => id === state.activeTabId);
  const next = state.tabs.at((index + by) % state.tabs.length);
  if (index >= 0 && next && state.tabs.length > 1) dispatch(selectTab(dockOf(state), next.id));
}

async function reopenClosedTab({ getState, dispatch }: CommandContext, id?: string): Promise<void> {
  await lastClosing(); // its page may still be asked
  const state = getState();
  const newest = id ?? browsingHistory().recentlyClosed(1)[0]?.id;
  if (newest && undoClosed(newest)) return; // as it was left, in its old place
  const entry = newest ? browsingHistory().takeRecentlyClosed(newest) : null;
  if (!entry) return say('reopen', 'No closed tab to bring back');
  const group = state.groups.some((known) => known.id === entry.group) ? entry.group : null;
  const next = addTab(dockOf(state), entry.url, { group });
  const tab = next.tabs.at(-1)!;
  browsingHistory().restoreTabNavigation(tab.id, entry.navigation);
  const way = entry.navigation && storedStacks(nearPast(entry.navigation));
  const reopened = { ...tab, title: entry.title, favicon: entry.favicon, ...way };
  dispatch({ ...next, tabs: state.tabs.toSpliced(placeOfClosed(entry.id), 0, reopened) });
}
