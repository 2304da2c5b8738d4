/*
 * Follows bookmarks from a tree of folders through the choice of folders into sleeping tabs, and
 * out again when the import is undone. `bookmarkImportSelection` yields bookmarks and folders,
 * `importBookmarksToTabGroups` adds them to a dock, and the IDs it returns are what
 * `rollbackImportedTabGroups` needs. The tests start from one dock with a single open tab, and
 * compare sleeping tabs as lines of group title and address.
 */
import { expect, test } from 'vitest';
import type { ImportFolder, TreeFolder } from '../../shared/import-records.ts';
import { mkTab } from './app-model.ts';
import { bookmarkImportSelection } from './import-selection.ts';
import { folderPaths, importBookmarksToTabGroups, rollbackImportedTabGroups } from './saved-tabs.ts';
import type { DockSlice } from './types.ts';

const open = mkTab('https://open.test/?token=t&a=1');
const dock: DockSlice = { tabs: [open], apps: [], groups: [], activeTabId: open.id, activeAppId: null };
const saved = ({ tabs, groups }: DockSlice) =>
  tabs
    .filter(({ hibernated }) => hibernated)
    .map(({ group, cachedUrl }) => `${groups.find(({ id }) => id === group)?.title}: ${cachedUrl}`);

const tree: TreeFolder[] = [
  {
    id: 'bar',
    title: 'Bookmarks Toolbar',
    parentId: null,
    order: 0,
    rejected: 0,
    bookmarks: [{ url: 'https://a.test/', title: 'A', sourceOrder: 0 }],
  },
  {
    id: 'work',
    title: 'Work',
    parentId: 'bar',
    order: 0,
    rejected: 1,
    bookmarks: [{ url: 'https://b.test/', title: 'B', sourceOrder: 1 }],
  },
  {
    id: 'plans',
    title: 'Plans',
    parentId: 'work',
    order: 0,
    rejected: 0,
    bookmarks: [
      { url: 'https://c.test/', title: ' C\u0007 ', sourceOrder: 2 },
      { url: 'https://open.test/?a=1', title: 'Open already', sourceOrder: 3 },
      { url: 'https://a.test/', title: 'Twice', sourceOrder: 4 },
    ],
  },
];

test('imported bookmarks become sleeping tabs grouped by folder, without duplicates', () => {
  const urls = dock.tabs.map(({ url }) => url);
  const chosen = bookmarkImportSelection(tree, new Set(['bar', 'work', 'plans']), urls);
  expect(chosen).toMatchObject({ ready: 3, duplicates: 2, rejected: 1 });
  const { slice, added, addedTabIds, addedGroupIds } = importBookmarksToTabGroups(
    dock,
    chosen.bookmarks,
    chosen.folders,
  );
  // The toolbar names a group for its own bookmark but isn't part of the names of the folders in
  // it.
  expect(saved(slice)).toEqual([
    'Bookmarks Toolbar: https://a.test/',
    'Work: https://b.test/',
    'Work / Plans: https://c.test/',
  ]);
  expect(slice.tabs.at(-1)).toMatchObject({ title: 'C', hibernated: true, loading: false });
  expect([added, slice.activeTabId, slice.groups[0]!.title]).toEqual([3, open.id, 'Favorites']);

  // A saved page used to go elsewhere still counts under its saved address, so importing again
  // finds three duplicates both times.
  const inUse = slice.tabs.map((tab) => (tab.savedUrl ? { ...tab, url: 'https://elsewhere.test/' } : tab));
  for (const tabs of [slice.tabs, inUse]) {
    const again = importBookmarksToTabGroups({ ...slice, tabs }, chosen.bookmarks, chosen.folders);
    expect(again).toMatchObject({ added: 0, duplicates: 3, slice: { tabs } });
  }

  // Index 1 is Work, after Bookmarks Toolbar. This tab keeps Work from being removed, and
  // Favorites stays because its ID isn't among the added groups.
  const own = { ...mkTab('https://own.test/'), group: addedGroupIds[1]! };
  const undone = rollbackImportedTabGroups({ ...slice, tabs: [...slice.tabs, own] }, addedTabIds, addedGroupIds);
  expect(undone.tabs).toEqual([open, own]);
  expect(undone.groups.map(({ title }) => title)).toEqual(['Favorites', 'Work']);
});

test('only bookmarks in the selected folders are imported, in their original order', () => {
  const folder = (id: string, title: string, ...bookmarks: ImportFolder['bookmarks']): ImportFolder => ({
    id,
    title,
    bookmarks,
    rejected: 0,
    category: 'bookmarks',
  });
  const folders = [
    folder('unfiled', 'Unfiled', { url: 'https://2.test/', title: '', sourceOrder: 2 }),
    folder(
      'folder-1',
      'Bar',
      { url: 'https://1.test/', title: '', sourceOrder: 1 },
      { url: 'https://0.test/', title: '', sourceOrder: 0, path: 'Trips / Lisbon' },
    ),
    folder('folder-2', 'Other', { url: 'https://3.test/', title: '' }),
  ];
  const chosen = bookmarkImportSelection(folders, new Set(['unfiled', 'folder-1']), []);
  // The order follows `sourceOrder` across folders. A bookmark's own `path` wins over the title of
  // its folder, and Unfiled becomes the favorites.
  expect(saved(importBookmarksToTabGroups(dock, chosen.bookmarks).slice)).toEqual([
    'Trips / Lisbon: https://0.test/',
    'Bar: https://1.test/',
    'Favorites: https://2.test/',
  ]);
});

test("a folder's path shows at most eight levels, even with circular parents", () => {
  const deep = Array.from({ length: 10 }, (_, depth) => ({
    id: `${depth}`,
    title: `${depth}`,
    parentId: depth ? `${depth - 1}` : '9',
  }));
  // The parents form a circle of ten, with 0 leading back to 9. From 9 the walk adds seven
  // parents, down to 2.
  expect(folderPaths(deep).get('9')).toBe('2 / 3 / 4 / 5 / 6 / 7 / 8 / 9');
  expect(folderPaths([{ id: 'a', title: ' ', parentId: 'a' }]).get('a')).toBe('Favorites');
});

test('undoing an import after closing all other tabs leaves the home page', () => {
  const { slice, addedTabIds } = importBookmarksToTabGroups({ ...dock, tabs: [] }, [
    { url: 'https://a.test/', title: '' },
  ]);
  expect(rollbackImportedTabGroups(slice, addedTabIds, []).tabs).toHaveLength(1);
});
