/**
 * Bookmarks in folders, as earlier versions kept them. Saved pages are tabs in groups now, and take over what is here (`bookmark-fold.ts`). That is all
 * that the frame does with it: nobody adds, moves or sorts bookmarks here any more.
 */
import { bookmarkSafeUrl } from '../../shared/history-url.ts';
import {
  type Bookmark,
  BOOKMARK_FOLDER_DEPTH_LIMIT,
  BOOKMARK_FOLDER_LIMIT,
  BOOKMARK_ID_LIMIT,
  BOOKMARK_LIMIT,
  type BookmarkFolder,
  type BookmarkFolderView,
  bookmarkSafeFolder,
  type BookmarkStoreData,
  emptyBookmarks,
  folderView,
  importedFolderId,
  inSiblingOrder,
  isId,
  parseBookmarks,
  reindexFolderOrders,
  safeTitle,
  sameName,
} from './bookmark-record.ts';
import { type PageStorage, pageStorage } from './storage.ts';

export const BOOKMARK_STORAGE_KEY = 'quib-browser-bookmarks-v1';

/** A folder is given by its ID, or by the title of a top-level one, which is created if missing. */
type FolderChoice = { folderId?: string | null; folder?: string };
export type BookmarkInput = { url: string; title?: string } & FolderChoice;
/** A bookmark from another browser; `importFolderId` is the folder it had there. */
export type SourceBookmark = BookmarkInput & { importFolderId?: string };
export type SourceFolder = { id: string; title: string; parentId?: string | null };
type Counts = { duplicates: number; rejected: number };
export type ImportedCounts = { added: number; addedIds: string[] } & Counts;

export class BookmarkStore {
  readonly #storage: PageStorage | null;
  readonly #now: () => number;
  readonly #listeners = new Set<() => void>();

  constructor(storage: PageStorage | null, now: () => number = Date.now) {
    this.#storage = storage;
    this.#now = now;
    storage?.onChange((key) => {
      if (key === BOOKMARK_STORAGE_KEY) this.notifyExternalChange();
    });
  }

  read(): BookmarkStoreData {
    return parseBookmarks(this.#storage?.getItem(BOOKMARK_STORAGE_KEY) ?? null);
  }

  /** Stores the record. What doesn't fit is silently left out. */
  write(data: BookmarkStoreData): void {
    if (!this.#storage) return;
    const stored: BookmarkStoreData = {
      version: 2,
      bookmarks: this.publicBookmarks(data).slice(0, BOOKMARK_LIMIT),
      folders: data.folders.slice(0, BOOKMARK_FOLDER_LIMIT),
    };
    try {
      this.#storage.setItem(BOOKMARK_STORAGE_KEY, JSON.stringify(stored));
    } catch {
      return;
    }
    this.notifyExternalChange();
  }

  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  notifyExternalChange(): void {
    for (const listener of [...this.#listeners]) listener();
  }

  publicBookmarks(data: BookmarkStoreData): Bookmark[] {
    const paths = new Map(folderView(data).map(({ id, path }) => [id, path]));
    return data.bookmarks.map(({ folder: _, ...bookmark }) => {
      const path = paths.get(bookmark.folderId!);
      return path === undefined ? bookmark : { ...bookmark, folder: path };
    });
  }

  all(): Bookmark[] {
    return this.publicBookmarks(this.read());
  }

  folders(): string[] {
    return this.folderEntries().map(({ path }) => path);
  }

  folderEntries(): BookmarkFolderView[] {
    return folderView(this.read());
  }

  clear(): void {
    const { bookmarks, folders } = this.read();
    if (bookmarks.length + folders.length > 0) this.write(emptyBookmarks());
  }

  // Folders

  createFolder(title: string, parentId: string | null = null): BookmarkFolderView | null {
    const data = this.read();
    const depth = parentId === null ? -1 : folderView(data).find(({ id }) => id === parentId)?.depth;
    if (depth === undefined || depth + 1 >= BOOKMARK_FOLDER_DEPTH_LIMIT) return null;
    if (siblingNamed(data, title, parentId)) return null;
    const folder = this.#addFolder(data, title, parentId);
    return folder && this.#stored(data, folder.id);
  }

  updateFolder(id: string, { title, parentId }: Pick<BookmarkFolder, 'title' | 'parentId'>): BookmarkFolderView | null {
    const data = this.read();
    const view = folderView(data);
    const folder = data.folders.find((other) => other.id === id);
    const clean = bookmarkSafeFolder(title);
    const parent = view.find((other) => other.id === parentId);
    if (!folder || !clean || (parentId !== null && !parent)) return null;
    const inside = withDescendants(data, id);
    const [own, ...depths] = view.filter((other) => inside.has(other.id)).map(({ depth }) => depth);
    const deepest = (parent ? parent.depth + 1 : 0) + Math.max(own!, ...depths) - own!;
    if (inside.has(parentId!) || deepest >= BOOKMARK_FOLDER_DEPTH_LIMIT || siblingNamed(data, clean, parentId, id))
      return null;
    if (clean === folder.title && parentId === folder.parentId) return view.find((other) => other.id === id)!;
    folder.title = clean;
    if (parentId !== folder.parentId) {
      folder.order = childrenOf(data, parentId).length;
      folder.parentId = parentId;
      reindexFolderOrders(data);
    }
    return this.#stored(data, id);
  }

  moveFolder(id: string, parentId: string | null): BookmarkFolderView | null {
    const folder = this.read().folders.find((other) => other.id === id);
    return folder ? this.updateFolder(id, { title: folder.title, parentId }) : null;
  }

  /** Removes a folder. Its contents move up. */
  removeFolder(
    id: string,
  ): { removed: true; movedBookmarks: number; promotedFolders: number; destinationId: string | null } | null {
    const data = this.read();
    const folder = data.folders.find((other) => other.id === id);
    if (!folder) return null;
    const { parentId } = folder;
    const children = childrenOf(data, id).sort(inSiblingOrder);
    if (children.some(({ title }) => siblingNamed(data, title, parentId, id))) return null;
    const first = childrenOf(data, parentId).length;
    for (const [index, child] of children.entries()) Object.assign(child, { parentId, order: first + index });
    const moved = data.bookmarks.filter(({ folderId }) => folderId === id);
    for (const bookmark of moved) bookmark.folderId = parentId;
    data.folders = data.folders.filter((other) => other !== folder);
    reindexFolderOrders(data);
    this.write(data);
    return {
      removed: true,
      movedBookmarks: moved.length,
      promotedFolders: children.length,
      destinationId: parentId,
    };
  }

  // Bookmarks

  /** Adds a bookmark. If the page already has one, it moves to the front instead. */
  add(page: BookmarkInput): Bookmark | null {
    const url = bookmarkSafeUrl(page.url);
    if (!url) return null;
    const data = this.read();
    const old = data.bookmarks.find((other) => other.url === url);
    const bookmark: Bookmark = old ?? this.#newBookmark(url, '');
    bookmark.title = safeTitle(page.title ?? bookmark.title);
    bookmark.folderId = this.#resolveFolder(data, page, bookmark.folderId);
    data.bookmarks = [bookmark, ...data.bookmarks.filter((other) => other !== old)];
    return this.#publish(data, bookmark);
  }

  update(id: string, input: BookmarkInput): Bookmark | null {
    const url = bookmarkSafeUrl(input.url);
    const data = this.read();
    const bookmark = data.bookmarks.find((other) => other.id === id);
    if (!url || !bookmark || data.bookmarks.some((other) => other !== bookmark && other.url === url)) return null;
    const title = safeTitle(input.title ?? bookmark.title);
    Object.assign(bookmark, { url, title, folderId: this.#resolveFolder(data, input, bookmark.folderId) });
    return this.#publish(data, bookmark);
  }

  find(rawUrl: string): Bookmark | null {
    const url = bookmarkSafeUrl(rawUrl);
    return (url && this.all().find((bookmark) => bookmark.url === url)) || null;
  }

  search(query = '', limit = 500): Bookmark[] {
    const wanted = query.trim().toLowerCase();
    return this.all()
      .filter(({ title, url, folder = '' }) => [title, url, folder].some((text) => text.toLowerCase().includes(wanted)))
      .slice(0, Math.max(0, limit));
  }

  /** Adds or removes a page's bookmark. Null if it was removed. */
  toggle(page: BookmarkInput): Bookmark | null {
    return this.remove(page.url) ? null : this.add(page);
  }

  remove(rawUrl: string): boolean {
    const bookmark = this.find(rawUrl);
    return !!bookmark && this.removeById(bookmark.id);
  }

  removeById(id: string): boolean {
    return this.removeMany([id]) === 1;
  }

  removeMany(ids: string[]): number {
    return this.rollbackHierarchicalImport(ids, []);
  }

  moveMany(ids: string[], folderId: string | null): number {
    const data = this.read();
    if (folderId !== null && !data.folders.some(({ id }) => id === folderId)) return 0;
    const listed = new Set(ids);
    const moved = data.bookmarks.filter((bookmark) => listed.has(bookmark.id) && bookmark.folderId !== folderId);
    for (const bookmark of moved) bookmark.folderId = folderId;
    if (moved.length > 0) this.write(data);
    return moved.length;
  }

  // Imports

  previewImport(pages: BookmarkInput[]): { ready: number } & Counts {
    const { fresh, ...counts } = newPages(this.read(), pages);
    return { ready: fresh.length, ...counts };
  }

  importMany(pages: BookmarkInput[]): ImportedCounts {
    const { addedFolderIds: _, ...counts } = this.importManyHierarchical(
      pages.map(({ url, title, folderId, folder }) => ({ url, title, folderId, folder }) as BookmarkInput),
      [],
    );
    return counts;
  }

  importManyHierarchical(
    pages: SourceBookmark[],
    sourceFolders: SourceFolder[],
  ): ImportedCounts & { addedFolderIds: string[] } {
    const data = this.read();
    const { folderIds, addedFolderIds } = this.#importFolders(data, sourceFolders);
    const { fresh, ...counts } = newPages(data, pages);
    const added = fresh.map(({ url, page }) => ({
      ...this.#newBookmark(url, page.title),
      folderId: page.importFolderId
        ? (folderIds.get(page.importFolderId) ?? null)
        : this.#resolveFolder(data, page, null),
    }));
    data.bookmarks = [...added, ...data.bookmarks];
    if (added.length + addedFolderIds.length > 0) this.write(data);
    return { added: added.length, addedIds: added.map(({ id }) => id), addedFolderIds, ...counts };
  }

  rollbackImport(ids: string[]): number {
    return this.removeMany(ids);
  }

  /** Undoes an import. A folder stays if it contains something else by now. */
  rollbackHierarchicalImport(bookmarkIds: string[], folderIds: string[]): number {
    const data = this.read();
    const undone = new Set(bookmarkIds.filter((id) => typeof id === 'string' && id.length <= BOOKMARK_ID_LIMIT));
    const before = data.bookmarks.length;
    const foldersBefore = data.folders.length;
    data.bookmarks = data.bookmarks.filter(({ id }) => !undone.has(id));
    for (const id of folderIds.toReversed()) {
      const isFilled = data.bookmarks.some(({ folderId }) => folderId === id) || childrenOf(data, id).length > 0;
      if (!isFilled) data.folders = data.folders.filter((folder) => folder.id !== id);
    }
    const removed = before - data.bookmarks.length;
    if (removed > 0 || data.folders.length < foldersBefore) {
      reindexFolderOrders(data);
      this.write(data);
    }
    return removed;
  }

  /** Adds the folders of an import. Parents should come before their children; a child that comes first goes to the top. */
  #importFolders(data: BookmarkStoreData, sourceFolders: SourceFolder[]) {
    const folderIds = new Map<string, string>();
    const depths = new Map(folderView(data).map(({ id, depth }) => [id, depth]));
    const taken = new Set(data.folders.map(({ id }) => id));
    const addedFolderIds: string[] = [];
    for (const { id: sourceId, title, parentId: sourceParent } of sourceFolders.slice(0, BOOKMARK_FOLDER_LIMIT)) {
      if (!isId(sourceId) || folderIds.has(sourceId) || !bookmarkSafeFolder(title)) continue;
      const above = folderIds.get(sourceParent!);
      const depth = above === undefined ? 0 : depths.get(above)! + 1;
      const parentId = above !== undefined && depth < BOOKMARK_FOLDER_DEPTH_LIMIT ? above : null;
      let folder = siblingNamed(data, title, parentId);
      if (!folder) {
        if (data.folders.length >= BOOKMARK_FOLDER_LIMIT) continue;
        folder = this.#addFolder(data, title, parentId, importedFolderId(parentId, sourceId, taken))!;
        addedFolderIds.push(folder.id);
        depths.set(folder.id, parentId === null ? 0 : depth);
      }
      folderIds.set(sourceId, folder.id);
    }
    return { folderIds, addedFolderIds };
  }

  #resolveFolder(data: BookmarkStoreData, { folderId, folder }: FolderChoice, current: string | null): string | null {
    if (folderId !== undefined) return data.folders.some(({ id }) => id === folderId) ? folderId : null;
    if (folder === undefined) return current;
    return (siblingNamed(data, folder, null) ?? this.#addFolder(data, folder, null))?.id ?? null;
  }

  #addFolder(data: BookmarkStoreData, title: string, parentId: string | null, id?: string): BookmarkFolder | null {
    const clean = bookmarkSafeFolder(title);
    if (!clean || data.folders.length >= BOOKMARK_FOLDER_LIMIT) return null;
    const createdAt = this.#now();
    const order = Math.max(-1, ...childrenOf(data, parentId).map((sibling) => sibling.order)) + 1;
    const folder = { id: id ?? newId('f', createdAt), title: clean, parentId, order, createdAt };
    data.folders.push(folder);
    return folder;
  }

  #newBookmark(url: string, title = ''): Bookmark {
    const createdAt = this.#now();
    return { id: newId('b', createdAt), url, title: safeTitle(title), createdAt, folderId: null };
  }

  #stored(data: BookmarkStoreData, folderId: string): BookmarkFolderView | null {
    this.write(data);
    return folderView(data).find(({ id }) => id === folderId) ?? null;
  }

  #publish(data: BookmarkStoreData, { id }: Bookmark): Bookmark | null {
    this.write(data);
    return this.publicBookmarks(data).find((bookmark) => bookmark.id === id) ?? null;
  }
}

let shared: BookmarkStore | undefined;
export const bookmarks = (): BookmarkStore => (shared ??= new BookmarkStore(pageStorage()));

const childrenOf = ({ folders }: BookmarkStoreData, parentId: string | null): BookmarkFolder[] =>
  folders.filter((folder) => folder.parentId === parentId);

const siblingNamed = (data: BookmarkStoreData, title: string, parentId: string | null, except?: string) =>
  childrenOf(data, parentId).find(
    (folder) => folder.id !== except && sameName(folder.title, bookmarkSafeFolder(title)),
  );

function withDescendants(data: BookmarkStoreData, id: string): Set<string> {
  const inside = new Set([id]);
  for (const folder of folderView(data)) if (inside.has(folder.parentId!)) inside.add(folder.id); // parents come first
  return inside;
}

/** The pages that have no bookmark yet. Of several with one address, the first counts. */
function newPages<Page extends BookmarkInput>({ bookmarks }: BookmarkStoreData, pages: Page[]) {
  const known = new Set(bookmarks.map(({ url }) => url));
  const fresh: { url: string; page: Page }[] = [];
  const counts: Counts = { duplicates: 0, rejected: 0 };
  for (const page of pages) {
    const url = bookmarkSafeUrl(page.url);
    if (!url) counts.rejected++;
    else if (known.has(url)) counts.duplicates++;
    else fresh.push({ url, page });
    if (url) known.add(url);
  }
  return { fresh, ...counts };
}

const newId = (kind: 'b' | 'f', time: number) =>
  `${kind}-${time}-${Math.random().toString(36).slice(2, 9).padEnd(7, '0')}`;
