/** Saved pages are sleeping tabs in tab groups. Turns lists of bookmarks into such tabs, and takes them out again. */
import { bookmarkSafeUrl } from '../../shared/history-url.ts';
import type { ImportedBookmark } from '../../shared/import-records.ts';
import { cleanGroupTitle, SAVED_TAB_IMPORT_LIMIT, sanitizeImportedLabel } from '../../shared/imported-labels.ts';
import type { ChromeTab, TabGroup } from '../../shared/records.ts';
import { mkTab, reseeded } from './app-model.ts';
import { nextId } from './ids.ts';
import { FAVORITES_GROUP_ID, isFavorites, ownUrl, savedHere } from './saved-tab.ts';
import type { DockSlice } from './types.ts';

const FAVORITES: Omit<TabGroup, 'order'> = {
  id: FAVORITES_GROUP_ID,
  title: 'Favorites',
  icon: 'star',
  color: '#f08c00',
};
/** How many parent folders a group's name includes at most. */
const MOST_ANCESTORS = 7;

/** A page to save. Without a folder, it goes to the favorites. */
export type SavedPage = Pick<ImportedBookmark, 'url' | 'title' | 'importFolderId'> & { folder?: string };
export type SavedFolder = { id: string; title: string; parentId: string | null };
export type SavedTabImportResult = {
  slice: DockSlice;
  added: number;
  addedTabIds: string[];
  addedGroupIds: string[];
  duplicates: number;
  rejected: number;
};

/**
 * A group counts as the favorites by its ID or its title, so neither a renamed one nor one the
 * user has made gets a second beside it. The same slice comes back if nothing is missing.
 */
export function ensureFavoritesGroup<S extends Pick<DockSlice, 'groups'>>(slice: S): S {
  return slice.groups.some(isFavorites)
    ? slice
    : { ...slice, groups: [...slice.groups, { ...FAVORITES, order: slice.groups.length }] };
}

/**
 * " Work " and "work" give the same key, and so share a group.
 */
const keyOf = (title: string) => title.trim().toLowerCase();

/** The title of each folder's group, such as "Work / Projects". */
export function folderPaths(folders: SavedFolder[]): Map<string, string> {
  const known = new Map(folders.map((folder) => [folder.id, folder]));
  return new Map(
    folders.map((folder) => {
      const way = [folder];
      let above = known.get(folder.parentId!);
      // `way` starts with the folder itself, so the loop stops at eight titles. Looking for
      // `above` in `way` ends circular chains, such as a folder that is its own parent.
      while (above && way.length <= MOST_ANCESTORS && !way.includes(above)) {
        way.unshift(above);
        above = known.get(above.parentId!);
      }
      return [folder.id, cleanGroupTitle(way.map(({ title }) => cleanGroupTitle(title)).join(' / '))];
    }),
  );
}

/**
 * Adds the bookmarks as sleeping tabs after the existing ones, without changing the active tab or
 * the slice passed in. Groups are matched by title and made when first needed.
 */
export function importBookmarksToTabGroups(
  slice: DockSlice,
  bookmarks: SavedPage[],
  folders: SavedFolder[] = [],
): SavedTabImportResult {
  const base = ensureFavoritesGroup(slice);
  const groups = [...base.groups];
  const groupIds = new Map(groups.map(({ id, title }) => [keyOf(title), id]));
  const favorites = groups.find(({ id }) => id === FAVORITES_GROUP_ID);
  if (favorites && !groupIds.has('favorites')) groupIds.set('favorites', favorites.id); // the user has renamed the favorites group
  const titles = folderPaths(folders);
  // Saved pages count with their saved address, not with the one they are showing now.
  const known = new Set(base.tabs.map((tab) => bookmarkSafeUrl(ownUrl(tab))));
  const added: ChromeTab[] = [];
  const addedGroupIds: string[] = [];
  let duplicates = 0;
  let rejected = 0;
  const groupFor = (title: string) => {
    let id = groupIds.get(keyOf(title));
    if (id) return id;
    id = nextId('g');
    // `groups.length` is read before the push, so with three groups the new one gets order 3.
    groups.push({ id, title, icon: 'folder', order: groups.length });
    groupIds.set(keyOf(title), id);
    addedGroupIds.push(id);
    return id;
  };
  // Bookmarks beyond the limit are dropped without being counted as duplicates or rejected.
  for (const { url: address, title, folder, importFolderId } of bookmarks.slice(0, SAVED_TAB_IMPORT_LIMIT)) {
    const url = bookmarkSafeUrl(address);
    if (!url) rejected++;
    else if (known.has(url)) duplicates++;
    else {
      // A later bookmark with the same address then counts as a duplicate, even from another
      // folder.
      known.add(url);
      const group = groupFor(cleanGroupTitle(importFolderId ? titles.get(importFolderId) : folder));
      const tab = { ...mkTab(url, null, group), title: sanitizeImportedLabel(title) };
      // `savedHere` comes last because it copies the address and the cleaned title as the ones to
      // return to.
      added.push(savedHere({ ...tab, loading: false, hibernated: true, cachedUrl: url }));
    }
  }
  return {
    slice: { ...base, groups, tabs: [...base.tabs, ...added] },
    added: added.length,
    addedTabIds: added.map(({ id }) => id),
    addedGroupIds,
    duplicates,
    rejected,
  };
}

/** Undoes an import. A group stays if the user has added something to it since. */
export function rollbackImportedTabGroups(slice: DockSlice, tabIds: string[], groupIds: string[]): DockSlice {
  const undone = new Set(tabIds);
  const tabs = slice.tabs.filter(({ id }) => !undone.has(id));
  const filled = new Set(tabs.map(({ group }) => group));
  const made = new Set(groupIds);
  const groups = slice.groups.filter(({ id }) => !made.has(id) || filled.has(id));
  // With no tabs left, the dock is seeded anew. `groups` comes after the spread so that the
  // removed groups don't return with it.
  if (tabs.length === 0) return { ...reseeded(slice, slice.apps), groups };
  if (tabs.some(({ id }) => id === slice.activeTabId)) return { ...slice, tabs, groups };
  // The active tab isn't among the remaining ones, so the first of them takes over, along with the
  // app it belongs to.
  return { ...slice, tabs, groups, activeTabId: tabs[0]?.id ?? null, activeAppId: tabs[0]?.app ?? null };
}
