// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import {
  addTab,
  closeTab,
  dockOf,
  mkTab,
  moveTabToGroup,
  removeGroup,
  removeTab,
  saveTabInGroup,
} from './app-model.ts';
import { homePage } from './boot-record.ts';
import { deleteGroup } from './delete-group.ts';
import { importBookmarksToTabGroups } from './saved-tabs.ts';
import { createChromeStore, initialState } from './store.ts';
import { tabsInOrder } from './tab-order.ts';
import { runLocalToastAction } from './toast-model.ts';
import { offeringUndo } from './undo-close.ts';

// Imports are evaluated before this line, so the stub answers only calls made while the tests run.
vi.stubGlobal('vantle', { invoke: async () => {}, onHistoryWritten: () => () => {} });

const saved = { url: 'https://cooking.test/soup', title: 'Soup' };
const open = { ...mkTab('https://open.test/'), title: 'Open' };

/**
 * Builds a dock with the given tabs plus two saved pages, Soup and Bread, in a new group Food.
 * Soup is active and has moved on to another address, while Bread still sleeps. With the default
 * tab that makes three tabs, which the counts below rely on.
 */
function start({ tabs = [open] } = {}) {
  const empty = { tabs, apps: [], groups: [], activeTabId: tabs[0]?.id ?? null, activeAppId: null };
  const pages = [saved, { url: 'https://cooking.test/bread', title: 'Bread' }].map((page) => ({
    ...page,
    folder: 'Food',
  }));
  const { slice, addedTabIds } = importBookmarksToTabGroups(empty, pages);
  const [id] = addedTabIds as [string];
  /** Read on from there. */
  const read = { url: 'https://other.test/2', title: 'Read on', hibernated: false, backStack: [saved.url] };
  // Spreading `read` leaves the saved address and title from the import untouched, so Soup stays a
  // saved page although it shows another address.
  const dock = {
    ...slice,
    activeTabId: id,
    tabs: slice.tabs.map((tab) => (tab.id === id ? { ...tab, ...read } : tab)),
  };
  return { id, dock, food: dock.groups.find(({ title }) => title === 'Food')!.id };
}
const find = ({ tabs }: { tabs: (typeof open)[] }, id: string) => tabs.find((tab) => tab.id === id);

test('closing a saved page returns it to its saved address, asleep, without waking another tab', () => {
  const { id, dock } = start();
  const closed = closeTab(dock, id);
  expect(find(closed, id)).toMatchObject({ ...saved, cachedUrl: saved.url, hibernated: true, backStack: undefined });
  // Bread is asleep, so the open tab becomes active instead.
  expect(closed.activeTabId).toBe(open.id);
  // `toBe` requires the same object: closing a page that is already put away must not produce a
  // new state.
  expect(closeTab(closed, id)).toBe(closed);
  expect(removeTab(closed, id).tabs).toHaveLength(2);

  const app = { ...mkTab('https://app.test/', 'a1'), hibernated: true };
  // Neither case leaves an awake tab to go to: there are just sleeping saved pages, or also a
  // sleeping tab of an app. Closing then has to add a home page outside the groups.
  for (const tabs of [[], [app]]) {
    const { id, dock } = start({ tabs });
    const next = closeTab(dock, id);
    expect(find(next, next.activeTabId!)).toMatchObject({ url: homePage(), group: null });
  }
});

test('tabs opened from a saved page are not saved, and leaving its folder unsaves a page', () => {
  const { id, dock, food } = start();
  expect(addTab(dock, 'https://new.test/').tabs.at(-1)).toMatchObject({ url: 'https://new.test/', group: null });
  // Either way the tab is no longer a saved page, so closing deletes it: three tabs become two.
  for (const loose of [moveTabToGroup(dock, id, null), removeGroup(dock, food)])
    expect(closeTab(loose, id).tabs).toHaveLength(2);

  // Moving an ordinary tab to the favorites is enough to save it, so closing it keeps the count at
  // three.
  const favorites = moveTabToGroup(dock, open.id, 'g-favorites');
  expect(closeTab(favorites, open.id).tabs).toHaveLength(3);
});

test('saving a page reached from a saved page keeps both', () => {
  const { id, dock, food } = start();
  for (const group of [food, 'g-favorites']) {
    const starred = saveTabInGroup(dock, id, group);
    // The tab takes its new address as the saved one, so closing no longer leads back to Soup.
    expect(find(closeTab(starred, id), id)).toMatchObject({ url: 'https://other.test/2', title: 'Read on', group });
    const before = starred.tabs.filter(({ url }) => url === saved.url);
    // One sleeping tab keeps Soup's old place in Food. The array pattern also checks the length,
    // so a second copy would fail.
    expect(before).toMatchObject([{ ...saved, group: food, savedUrl: saved.url, hibernated: true }]);
    expect(saveTabInGroup(starred, id, 'g-favorites').tabs).toHaveLength(starred.tabs.length); // moved
  }
});

test.each([
  ['next to another tab', [open]],
  ['as the only tab', []],
])('Undo restores a closed saved page to its last address, %s', (_, tabs) => {
  const { id, dock } = start({ tabs });
  const store = createChromeStore({ ...initialState, ...dock });
  offeringUndo(store)((state) => closeTab(dockOf(state), id));
  expect(find(store.getState(), id)?.hibernated).toBe(true);
  runLocalToastAction(store.getState().toasts[0]!.id, 'undo');
  // Comparing the whole dock also covers the active tab and the back stack. With no other tab
  // open, the home page that closing added has to be gone again.
  expect(dockOf(store.getState())).toEqual(dock);
});

test('restoring a deleted group restores its saved pages', () => {
  const { dock, food } = start();
  const store = createChromeStore({ ...initialState, ...dock });
  deleteGroup(store.getState(), store.dispatch, food);
  expect(store.getState().tabs.every(({ group }) => group === null)).toBe(true);
  runLocalToastAction(store.getState().toasts[0]!.id, 'undo');
  expect(store.getState().tabs).toEqual(dock.tabs);
  expect(store.getState()).toMatchObject({ groups: expect.arrayContaining(dock.groups), toasts: [] });
});

test('keyboard shortcuts go through tabs in sidebar order, open tabs before folders of saved pages', () => {
  const { id, dock } = start();
  const grouped = mkTab('https://work.test/', null, 'g-work');
  // Order 9 is higher than Food's 1, so Work's place at the front of the result can't come from
  // `order`.
  const groups = [...dock.groups, { id: 'g-work', title: 'Work', order: 9 }];
  const order = tabsInOrder({ ...dock, groups, tabs: [...dock.tabs, grouped] });
  // Bread is missing because it sleeps at its saved address.
  expect(order.map((tab) => tab.id)).toEqual([grouped.id, open.id, id]);

  // A page saved among open tabs, or a tab opened in a folder, moves neither group.
  const starred = { ...mkTab('https://work.test/plan', null, 'g-work'), savedUrl: 'https://work.test/plan' };
  const added = mkTab('https://food.test/new', null, dock.tabs.find((tab) => tab.id === id)!.group);
  const mixed = tabsInOrder({ ...dock, groups, tabs: [...dock.tabs, grouped, starred, added] });
  expect(mixed.map((tab) => tab.id)).toEqual([grouped.id, starred.id, open.id, id, added.id]);
});
