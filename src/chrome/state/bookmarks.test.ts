// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { mkTab } from './app-model.ts';
import { foldBookmarks } from './bookmark-fold.ts';
import { BOOKMARK_STORAGE_KEY, BookmarkStore } from './bookmarks.ts';
import { storageFor } from './storage.ts';
import { createChromeStore, initialState } from './store.ts';

const storage = storageFor({});
let now = 1_800_000_000_000;
const bookmarks = new BookmarkStore(storage, () => now++);
const store = (data: object) => storage.setItem(BOOKMARK_STORAGE_KEY, JSON.stringify(data));
beforeEach(() => localStorage.clear());

const page = (path: string, folder?: string) => ({
  id: `b-${path}`,
  url: `https://a.test/${path}`,
  title: path,
  createdAt: 1,
  folder,
});

test('version 1 bookmarks get folders with the same IDs on every load', () => {
  store({
    version: 1,
    bookmarks: [page('1', 'abc'), page('2', 'Café'), page('3'), { ...page('4'), url: 'javascript:0' }],
  });
  expect(bookmarks.folderEntries().map(({ id }) => id)).toEqual(['f-legacy-7aigaz', 'f-legacy-1dq41b0']);
  expect(bookmarks.all().map(({ folder }) => folder)).toEqual(['abc', 'Café', undefined]);
});

test('errors in the stored tree are repaired, and bookmarks survive a damaged folder', () => {
  const folder = (id: string, parentId: string | null) => ({ id, title: id, parentId, order: 0, createdAt: 0 });
  const chain = Array.from({ length: 10 }, (_, depth) => folder(`d${depth}`, depth ? `d${depth - 1}` : null));
  store({
    version: 2,
    folders: [folder('a', 'b'), folder('b', 'a'), folder('lost', 'gone'), folder('a', null), ...chain],
    bookmarks: [
      { ...page('1', 'x'.repeat(300)), folderId: 'a' },
      { ...page('2'), folderId: 'gone' },
    ],
  });
  const parents = new Map(bookmarks.read().folders.map(({ id, parentId }) => [id, parentId]));
  expect(['a', 'b', 'lost', 'd8', 'd9'].map((id) => parents.get(id))).toEqual([null, 'a', null, 'd7', null]);
  expect(bookmarks.all().map(({ folder }) => folder)).toEqual(['a', undefined]);
});

test('folders need unique names, have a maximum depth, and move their contents up when deleted', () => {
  const work = bookmarks.createFolder('Work')!;
  const plans = bookmarks.createFolder('Plans', work.id)!;
  bookmarks.createFolder('Old', plans.id);
  expect(bookmarks.createFolder('WORK')).toBeNull();
  expect(bookmarks.moveFolder(work.id, plans.id)).toBeNull();
  expect(bookmarks.updateFolder(work.id, { title: 'work', parentId: null })?.path).toBe('work');
  bookmarks.add({ url: 'https://a.test/', title: 'A', folderId: plans.id });
  expect(bookmarks.removeFolder(plans.id)).toEqual({
    removed: true,
    movedBookmarks: 1,
    promotedFolders: 1,
    destinationId: work.id,
  });
  expect([bookmarks.folders(), bookmarks.find('https://a.test/')?.folder]).toEqual([['work', 'work / Old'], 'work']);
  let parent = work;
  for (let depth = 1; depth < 8; depth++) parent = bookmarks.createFolder(`Level ${depth}`, parent.id)!;
  expect(bookmarks.createFolder('Too deep', parent.id)).toBeNull();
});

test('a page has one bookmark, regardless of credentials in its address', () => {
  const first = bookmarks.add({ url: 'https://a.test/?q=1', title: 'A', folder: 'Read' })!;
  bookmarks.add({ url: 'https://b.test/' });
  expect(bookmarks.add({ url: 'https://me:secret@a.test/?q=1&session=2', title: 'New' })).toMatchObject({
    id: first.id,
    title: 'New',
    folder: 'Read',
  });
  expect(bookmarks.all().map(({ title }) => title)).toEqual(['New', '']);
  expect(bookmarks.update(first.id, { url: 'https://b.test/' })).toBeNull();
  expect([
    bookmarks.toggle({ url: 'https://b.test/' }),
    bookmarks.search('read').length,
    bookmarks.search('b.test').length,
  ]).toEqual([null, 1, 0]);
});

test('an import with folders can be repeated without duplicates, and undone', () => {
  const folders = [
    { id: 'abc', title: 'Trips' },
    { id: 'l', title: 'Lisbon', parentId: 'abc' },
  ];
  const pages = [{ url: 'https://a.test/', importFolderId: 'l' }, { url: 'https://a.test/' }, { url: 'javascript:0' }];
  expect(bookmarks.previewImport(pages)).toEqual({ ready: 1, duplicates: 1, rejected: 1 });
  const { addedIds, addedFolderIds } = bookmarks.importManyHierarchical(pages, folders);
  expect([addedFolderIds[0], bookmarks.all()[0]?.folder]).toEqual(['f-import-1srybv5', 'Trips / Lisbon']);
  expect(bookmarks.importManyHierarchical(pages, folders)).toMatchObject({
    added: 0,
    addedFolderIds: [],
    duplicates: 2,
  });
  bookmarks.add({ url: 'https://own.test/', folderId: addedFolderIds[0] });
  expect(bookmarks.rollbackHierarchicalImport(addedIds, addedFolderIds)).toBe(1);
  expect(bookmarks.folders()).toEqual(['Trips']);
});

test('bookmarks become tabs, and are deleted only once the dock has been saved', () => {
  vi.useFakeTimers();
  store({ version: 1, bookmarks: [page('1', 'Work'), page('2')] });
  const tab = mkTab('https://open.test/');
  const chrome = createChromeStore({ ...initialState, tabs: [tab], activeTabId: tab.id });
  const dock = { settled: false };
  using _ = { [Symbol.dispose]: foldBookmarks(chrome, dock, bookmarks, storage) };
  expect(chrome.getState().tabs).toHaveLength(1); // another window may be the one to do it
  chrome.dispatch({ primaryWindow: true });
  const { tabs, groups } = chrome.getState();
  expect(tabs.map(({ group }) => groups.find(({ id }) => id === group)?.title)).toEqual([
    undefined,
    'Work',
    'Favorites',
  ]);
  vi.advanceTimersByTime(60_000);
  expect(bookmarks.all()).toHaveLength(2);
  dock.settled = true;
  vi.advanceTimersByTime(60_000);
  expect(bookmarks.all()).toEqual([]);
  vi.useRealTimers();
});
