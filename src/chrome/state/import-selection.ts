/** What the user chose of another browser's bookmarks, with the numbers that the review shows. */
import { bookmarkSafeUrl } from '../../shared/history-url.ts';
import type { ImportedBookmark, ImportFolder, TreeFolder } from '../../shared/import-records.ts';
import { UNFILED_BOOKMARK_FOLDER_ID } from '../../shared/imported-labels.ts';
import type { SavedFolder, SavedPage } from './saved-tabs.ts';

const MOST_STEPS = 8;

export type BookmarkImportSelection = {
  bookmarks: SavedPage[];
  /** The folders that name the groups: the selected ones of a tree and their ancestors. */
  folders: SavedFolder[];
  ready: number;
  duplicates: number;
  rejected: number;
};

export function bookmarkImportSelection(
  folders: (ImportFolder | TreeFolder)[],
  chosen: ReadonlySet<string>,
  existingUrls: string[],
): BookmarkImportSelection {
  const selected = folders.filter(({ id }) => chosen.has(id));
  const seen = new Set(existingUrls.map(bookmarkSafeUrl));
  const bookmarks: SavedPage[] = [];
  let duplicates = 0;
  let rejected = selected.reduce((sum, folder) => sum + folder.rejected, 0);
  const candidates = selected
    .flatMap((folder) => folder.bookmarks.map((bookmark) => ({ bookmark, folder })))
    .sort((a, b) => (a.bookmark.sourceOrder ?? 0) - (b.bookmark.sourceOrder ?? 0));
  for (const { bookmark, folder } of candidates) {
    const url = bookmarkSafeUrl(bookmark.url);
    if (!url) rejected++;
    else if (seen.has(url)) duplicates++;
    else {
      seen.add(url);
      bookmarks.push({ url, title: bookmark.title, ...placeOf(bookmark, folder) });
    }
  }
  return {
    bookmarks,
    folders: withAncestors(folders.filter(isInTree), chosen),
    ready: bookmarks.length,
    duplicates,
    rejected,
  };
}

const isInTree = (folder: ImportFolder | TreeFolder): folder is TreeFolder => 'parentId' in folder;

function placeOf({ path }: ImportedBookmark, folder: ImportFolder | TreeFolder): Partial<SavedPage> {
  if (isInTree(folder)) return { importFolderId: folder.id };
  const title = path ?? (folder.id === UNFILED_BOOKMARK_FOLDER_ID ? '' : folder.title);
  return title ? { folder: title } : {};
}

function withAncestors(folders: TreeFolder[], chosen: ReadonlySet<string>): TreeFolder[] {
  const known = new Map(folders.map((folder) => [folder.id, folder]));
  const needed = new Set<string>();
  for (const { id } of folders) {
    if (!chosen.has(id)) continue;
    let folder = known.get(id);
    for (let step = 0; folder && step <= MOST_STEPS && !needed.has(folder.id); step++) {
      needed.add(folder.id);
      folder = known.get(folder.parentId!);
    }
  }
  // The browser's own folders are at the top of a tree. Their names would hide those of the user's folders in them.
  const isRoot = (id: string | null) => known.get(id!)?.parentId === null;
  return folders
    .filter(({ id }) => needed.has(id))
    .map((folder) => (isRoot(folder.parentId) ? { ...folder, parentId: null } : folder));
}

/** The folders of a category that contain anything. */
export function bookmarkImportCategoryFolderIds(
  folders: ImportFolder[],
  category: ImportFolder['category'],
): Set<string> {
  return new Set(
    folders
      .filter((folder) => folder.category === category && folder.bookmarks.length + folder.rejected > 0)
      .map(({ id }) => id),
  );
}
