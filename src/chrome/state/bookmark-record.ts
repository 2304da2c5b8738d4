/** The stored record of bookmarks and their folders: how it is read, what is mended in it, and how the tree is walked. */
import { bookmarkSafeUrl } from '../../shared/history-url.ts';

export type Bookmark = {
  id: string;
  url: string;
  title: string;
  createdAt: number;
  folderId: string | null;
  /** The folder's path, for older versions without folders. Nothing here depends on it. */
  folder?: string;
};
export type BookmarkFolder = { id: string; title: string; parentId: string | null; order: number; createdAt: number };
export type BookmarkFolderView = BookmarkFolder & { path: string; depth: number };
/** Newest first. */
export type BookmarkStoreData = { version: 2; bookmarks: Bookmark[]; folders: BookmarkFolder[] };

export const BOOKMARK_LIMIT = 10_000;
export const BOOKMARK_ID_LIMIT = 200;
export const BOOKMARK_FOLDER_LIMIT = 1000;
export const BOOKMARK_FOLDER_DEPTH_LIMIT = 8;
const BOOKMARK_TITLE_LIMIT = 500;
const BOOKMARK_FOLDER_TITLE_LIMIT = 100;

export const safeTitle = (title: string): string => cleanText(title, BOOKMARK_TITLE_LIMIT);
export const bookmarkSafeFolder = (title: unknown): string =>
  typeof title === 'string' ? cleanText(title, BOOKMARK_FOLDER_TITLE_LIMIT) : '';
const cleanText = (text: string, limit: number) =>
  text
    .replace(/\p{Cc}/gu, '')
    .trim()
    .slice(0, limit)
    .trim();

export const isId = (id: unknown): id is string =>
  typeof id === 'string' && id.length >= 1 && id.length <= BOOKMARK_ID_LIMIT;

/** Ignores letter case but not accents. */
const { compare } = new Intl.Collator(undefined, { sensitivity: 'accent' });
export const sameName = (a: string, b: string): boolean => compare(a, b) === 0;
const texts = new Intl.Collator();
export const inSiblingOrder = (a: BookmarkFolder, b: BookmarkFolder): number =>
  a.order - b.order || texts.compare(a.title, b.title) || texts.compare(a.id, b.id);

export const emptyBookmarks = (): BookmarkStoreData => ({ version: 2, bookmarks: [], folders: [] });

export function parseBookmarks(text: string | null): BookmarkStoreData {
  let value: { version?: unknown; bookmarks?: unknown; folders?: unknown } | null = null;
  try {
    value = JSON.parse(text ?? 'null');
  } catch {
    /* a record that cannot be read counts as empty */
  }
  if (value?.version === 1 && Array.isArray(value.bookmarks)) return migrateV1(value.bookmarks);
  return value?.version === 2 ? normalizeV2(value) : emptyBookmarks();
}

export function isBaseBookmark(value: any): value is Bookmark {
  return (
    isId(value?.id) &&
    typeof value.url === 'string' &&
    bookmarkSafeUrl(value.url) === value.url &&
    typeof value.title === 'string' &&
    safeTitle(value.title) === value.title &&
    Number.isFinite(value.createdAt)
  );
}

/**
 * Reads a record of the first version, which stored a folder's title with each bookmark and had no folders. The folders get the same IDs
 * each time.
 */
export function migrateV1(list: unknown[]): BookmarkStoreData {
  const taken = new Set<string>();
  const folders = new Map<string, BookmarkFolder>();
  const valid = list.filter(
    (entry): entry is Bookmark =>
      isBaseBookmark(entry) && bookmarkSafeFolder(entry.folder ?? '') === (entry.folder ?? ''),
  );
  const bookmarks = valid.slice(0, BOOKMARK_LIMIT).map((bookmark) => {
    const title = bookmark.folder;
    if (title && !folders.has(title)) {
      const id = deterministicFolderId(title, taken);
      folders.set(title, { id, title, parentId: null, order: folders.size, createdAt: 0 });
    }
    return { ...bookmark, folderId: (title && folders.get(title)?.id) || null };
  });
  return { version: 2, bookmarks, folders: [...folders.values()] };
}

export function normalizeV2({ bookmarks, folders }: { bookmarks?: unknown; folders?: unknown }): BookmarkStoreData {
  const kept = new Map<string, BookmarkFolder>();
  for (const folder of listOf(folders).slice(0, BOOKMARK_FOLDER_LIMIT)) {
    const { id, title, parentId, order, createdAt } = folder ?? {};
    const isSound =
      isId(id) && !kept.has(id) && !!title && bookmarkSafeFolder(title) === title && Number.isFinite(order + createdAt);
    if (isSound)
      kept.set(id, { id, title, parentId: typeof parentId === 'string' ? parentId : null, order, createdAt });
  }
  for (const folder of kept.values()) if (!isReachable(folder, kept)) folder.parentId = null;
  const folderOf = ({ folderId }: Bookmark) => (kept.has(folderId!) ? folderId : null);
  return {
    version: 2,
    bookmarks: listOf(bookmarks)
      .filter(isBaseBookmark)
      .slice(0, BOOKMARK_LIMIT)
      .map((bookmark) => ({ ...bookmark, folderId: folderOf(bookmark) })),
    folders: [...kept.values()],
  };
}

/** Whether a folder can be reached from the top: it is neither in a cycle nor too deep. */
function isReachable(folder: BookmarkFolder, folders: Map<string, BookmarkFolder>): boolean {
  const met = new Set([folder.id]);
  for (let { parentId } = folder; parentId !== null; parentId = folders.get(parentId)!.parentId) {
    if (!folders.has(parentId) || met.has(parentId) || met.size > BOOKMARK_FOLDER_DEPTH_LIMIT) return false;
    met.add(parentId);
  }
  return true;
}

export const deterministicFolderId = (title: string, taken: Set<string>): string =>
  freeId(`f-legacy-${hash(title)}`, taken);

export const importedFolderId = (parentId: string | null, sourceId: string, taken: Set<string>): string =>
  freeId(`f-import-${hash(`${parentId ?? 'root'}\0${sourceId}`)}`, taken);

function freeId(name: string, taken: Set<string>): string {
  let id = name;
  for (let count = 2; taken.has(id); count++) id = `${name}-${count}`;
  taken.add(id);
  return id;
}

/** FNV-1a over whole code points. */
function hash(text: string): string {
  let value = 0x811c9dc5;
  for (const character of text) value = Math.imul(value ^ character.codePointAt(0)!, 0x01000193);
  return (value >>> 0).toString(36);
}

/** All folders, each before its subfolders. */
export function folderView({ folders }: Pick<BookmarkStoreData, 'folders'>): BookmarkFolderView[] {
  const siblings = Map.groupBy(folders, ({ parentId }) => parentId);
  const walk = (parentId: string | null, above: string, depth: number): BookmarkFolderView[] =>
    (siblings.get(parentId) ?? []).toSorted(inSiblingOrder).flatMap((folder) => {
      const path = above + folder.title;
      return [{ ...folder, path, depth }, ...walk(folder.id, `${path} / `, depth + 1)];
    });
  return walk(null, '', 0);
}

export function reindexFolderOrders({ folders }: Pick<BookmarkStoreData, 'folders'>): void {
  for (const siblings of Map.groupBy(folders, ({ parentId }) => parentId).values())
    for (const [order, folder] of siblings.sort(inSiblingOrder).entries()) folder.order = order;
}

const listOf = (value: unknown): any[] => (Array.isArray(value) ? value : []);
