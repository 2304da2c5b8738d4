/** Bookmarks from the files that browsers keep or export: the common HTML, Chromium's JSON and Safari's property list. */
import { bookmarkSafeUrl } from '../../shared/history-url.ts';
import type { BookmarkImportResult, ImportedBookmark, ImportFolder } from '../../shared/import-records.ts';
import { sanitizeImportedLabel, UNFILED_BOOKMARK_FOLDER_ID } from '../../shared/imported-labels.ts';
import { titleFromHtml } from './html-text.ts';
import { netscapeFolders } from './netscape.ts';
import { type PlistValue, xmlPlist } from './plist.ts';

/**
 * Enforced through `FolderList.full`, which the walkers check before adding. `put` itself accepts
 * more, so a new parser has to check `full` too.
 */
export const MAX_IMPORTED_BOOKMARKS = 10_000;
export const MAX_IMPORT_FOLDERS = 1000;
/**
 * Counts folders as well as bookmarks. Without it, a file full of empty folders would never reach
 * the bookmark limit and would be walked to its end.
 */
const MAX_NODES = 100_000;
const ENCRYPTED = /^\s*(Salted__|age-encryption\.org\/|-----BEGIN PGP MESSAGE-----)/i;

export const isEncrypted = (text: string): boolean => ENCRYPTED.test(text);

/** Parses bookmarks in any known format. Only the extension of the file name matters. */
export function parseBookmarkImport(source: string, name = ''): BookmarkImportResult {
  // Comes before the format checks, so that an encrypted file named `.json` is reported as
  // encrypted and not as invalid JSON.
  if (isEncrypted(source)) return { ok: false, reason: 'encrypted' };
  // The start of the text is enough to recognize a format, and leading blank space must not defeat
  // the `^` tests below.
  const start = source.slice(0, 1000).trimStart();
  // A NUL character does not occur in the text formats read here, so one anywhere is taken as a
  // sign of a binary file, even without the usual header.
  if (start.startsWith('bplist00') || source.includes('\0')) return { ok: false, reason: 'binary-plist' };
  const folders = new FolderList();
  const isType = (ending: RegExp) => ending.test(name);
  // The parsers are called in the second argument, so `folders` is already filled when this body
  // reads `folders.all`.
  const finish = (format: (BookmarkImportResult & { ok: true })['format'], isValid: boolean): BookmarkImportResult =>
    isValid ? { ok: true, format, ...sanitizeFolders(folders.all) } : { ok: false, reason: 'invalid' };

  if (isType(/\.plist$/i) || (/^<\?xml/i.test(start) && /<plist\b/i.test(source)))
    return finish('safari-plist', safariFolders(xmlPlist(source), folders));
  // The checks run in order and content can match before a later extension does: text starting
  // with `<!doctype` is read as HTML even if the file is named `.json`.
  if (isType(/\.html?$/i) || /^<(!doctype\s+netscape-bookmark-file|!doctype|meta|title|h1|dl)\b/i.test(start)) {
    netscapeFolders(source, folders);
    // An export without bookmarks is still valid if it carries the Netscape marker. Other HTML in
    // which nothing was found is invalid.
    return finish('netscape-html', folders.count > 0 || /netscape-bookmark-file/i.test(source));
  }
  if (isType(/\.json$/i) || start.startsWith('{'))
    return finish('chromium-json', chromiumFolders(parseJson(source), folders));
  return { ok: false, reason: 'unsupported' };
}

/** Folders in the order found. Subfolders of a listed one become the `path` of its bookmarks, so that no one's sorting is lost. */
export class FolderList {
  /** Contains bookmarks that are in no folder. */
  readonly unfiled = importFolder(UNFILED_BOOKMARK_FOLDER_ID, 'Unfiled');
  /**
   * The unfiled folder takes index 0, so the first added folder gets the id `folder-1`, and the
   * limit of 1000 leaves room for 999 added ones.
   */
  readonly all: ImportFolder[] = [this.unfiled];
  count = 0;
  /** Folders created by the user, whose names are therefore meaningful. */
  readonly #own = new Set<ImportFolder>();

  get full(): boolean {
    return this.count >= MAX_IMPORTED_BOOKMARKS;
  }

  /** Adds a folder. Null if there are too many. */
  add(
    title: string,
    { category = 'bookmarks', own }: { category?: ImportFolder['category']; own: boolean },
  ): ImportFolder | null {
    // Callers must handle null. Passing it on to `put` is allowed and places the bookmark in the
    // unfiled folder.
    if (this.all.length >= MAX_IMPORT_FOLDERS) return null;
    const folder = importFolder(`folder-${this.all.length}`, title, category);
    this.all.push(folder);
    if (own) this.#own.add(folder);
    return folder;
  }

  /** Adds a bookmark. `below`: the folders between the listed one and the bookmark. */
  put(folder: ImportFolder | null, below: string[], url: string, title: string): void {
    // The order runs through the whole file and does not restart in each folder. Bookmarks
    // rejected later leave gaps in it.
    const bookmark: ImportedBookmark = { url, title, sourceOrder: this.count++ };
    const names = below.map((name) => sanitizeImportedLabel(name, 100)).filter(Boolean);
    // A folder's own title leads the path only if the user created it. With `below` as ["2023",
    // "Rome"], a user's folder "Trips" gives "Trips / 2023 / Rome", but the bookmarks bar gives
    // "2023 / Rome". Directly in a listed folder, a bookmark gets no path.
    if (names.length > 0)
      bookmark.path = [...(folder && this.#own.has(folder) ? [folder.title] : []), ...names].join(' / ');
    (folder ?? this.unfiled).bookmarks.push(bookmark);
  }
}

const importFolder = (id: string, title: string, category: ImportFolder['category'] = 'bookmarks'): ImportFolder => ({
  id,
  title: titleFromHtml(title).slice(0, 200),
  bookmarks: [],
  rejected: 0,
  category,
});

const CHROMIUM_TITLES: Record<string, string> = {
  bookmark_bar: 'Bookmarks bar',
  other: 'Other bookmarks',
  synced: 'Mobile bookmarks',
  reading_list: 'Reading List',
};

/** Parses a Chromium bookmarks file. Returns false for any other file. */
function chromiumFolders(value: unknown, folders: FolderList): boolean {
  // `fields` turns null, which `parseJson` returns for broken JSON, into an empty object, so
  // `roots` is undefined and the file counts as invalid.
  const { roots } = fields(value);
  if (typeof roots !== 'object' || roots === null || Array.isArray(roots)) return false;
  // Declared outside the loop, so that the roots share one limit.
  let visited = 0;
  for (const [key, root] of Object.entries(roots)) {
    const { url, name } = fields(root);
    if (typeof root !== 'object' || root === null || Array.isArray(root)) continue;
    const title = typeof name === 'string' && name.trim() ? name : (CHROMIUM_TITLES[key] ?? key.replaceAll('_', ' '));
    // A root that is itself a bookmark creates no folder, and its bookmark goes to the unfiled
    // ones.
    const folder =
      typeof url === 'string'
        ? null
        : folders.add(title, { category: key === 'reading_list' ? 'reading-list' : 'bookmarks', own: false });
    // An explicit stack instead of recursion, so that deeply nested folders cannot exhaust the
    // call stack.
    const waiting: { node: unknown; path: string[] }[] = [{ node: root, path: [] }];
    while (waiting.length > 0 && visited < MAX_NODES && !folders.full) {
      const { node, path } = waiting.pop()!;
      const { url, name, title, children } = fields(node);
      visited++;
      if (typeof url === 'string')
        folders.put(folder, path, url, ([name, title].find((text) => typeof text === 'string') as string) ?? '');
      else if (Array.isArray(children)) {
        // The root's name is already the title of the listed folder, so the path starts with the
        // level below it.
        const below = node === root ? path : [...path, typeof name === 'string' ? name : ''];
        // `pop` takes the last entry, so children are pushed in reverse. For [a, b] the stack
        // holds b, a: a comes out first, and its own children are handled before b.
        for (const child of children.toReversed()) waiting.push({ node: child, path: below });
      }
    }
  }
  return true;
}

const SAFARI_TITLES: Record<string, string> = {
  BookmarksBar: 'Favorites',
  BookmarksMenu: 'Bookmarks Menu',
  'com.apple.ReadingList': 'Reading List',
};
const safariTitle = (value: unknown) =>
  sanitizeImportedLabel(typeof value === 'string' ? (SAFARI_TITLES[value] ?? value) : value, 200);

function safariFolders(value: PlistValue | null, folders: FolderList): boolean {
  const { Children: top } = fields(value);
  if (!Array.isArray(top)) return false;
  let visited = 0;
  const walk = (node: unknown, folder: ImportFolder | null, path: string[]) => {
    // The limits are checked on entry, so once one is reached, the remaining calls return without
    // adding anything.
    if (++visited > MAX_NODES || folders.full) return;
    const { WebBookmarkType, URLString, URIDictionary, Title, Children } = fields(node);
    if (WebBookmarkType === 'WebBookmarkTypeLeaf') {
      const { title } = fields(URIDictionary);
      if (typeof URLString === 'string')
        folders.put(folder, path, URLString, typeof title === 'string' ? title : safariTitle(Title));
    } else if (Array.isArray(Children)) {
      for (const child of Children) walk(child, folder, [...path, safariTitle(Title)]);
    }
  };
  for (const node of top) {
    const { Title, Children } = fields(node);
    // An entry directly at the top that has no children belongs to no folder, so a bookmark there
    // becomes unfiled.
    if (!Array.isArray(Children)) walk(node, null, []);
    else {
      const category = Title === 'com.apple.ReadingList' ? 'reading-list' : 'bookmarks';
      const folder = folders.add(safariTitle(Title) || 'Unnamed folder', {
        category,
        own: !Object.hasOwn(SAFARI_TITLES, String(Title)),
      });
      // If the folder limit is reached, `folder` is null and the bookmarks become unfiled. Their
      // path then starts with the folder's title, which would otherwise be lost.
      for (const child of Children) walk(child, folder, folder ? [] : [safariTitle(Title)]);
    }
  }
  return true;
}

/**
 * Drops bookmarks whose URL `bookmarkSafeUrl` refuses, but keeps repeated ones and just counts
 * them, across folders. The URLs A, A and a refused one give two bookmarks, `duplicates` 1 and
 * `rejected` 1.
 */
function sanitizeFolders(
  all: ImportFolder[],
): Pick<BookmarkImportResult & { ok: true }, 'folders' | 'rejected' | 'duplicates'> {
  const seen = new Set<string>();
  let duplicates = 0;
  const folders = all.map((folder) => {
    const kept = folder.bookmarks.flatMap((bookmark) => {
      const url = bookmarkSafeUrl(bookmark.url);
      if (!url) return [];
      const clean = { ...bookmark, url, title: sanitizeImportedLabel(bookmark.title) };
      if (seen.has(url)) duplicates++;
      seen.add(url);
      return [clean];
    });
    const title = sanitizeImportedLabel(folder.title, 200) || 'Unnamed folder';
    return { ...folder, title, bookmarks: kept, rejected: folder.bookmarks.length - kept.length };
  });
  // The unfiled folder exists even if nothing was put in it, so it is left out when unused. It
  // stays if its bookmarks were all rejected, as do empty folders from the file.
  return {
    folders: folders.filter(
      ({ id, bookmarks, rejected }) => id !== UNFILED_BOOKMARK_FOLDER_ID || bookmarks.length + rejected > 0,
    ),
    rejected: folders.reduce((sum, { rejected }) => sum + rejected, 0),
    duplicates,
  };
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/**
 * Lets callers destructure a value of unknown shape: for null, arrays and primitives the fields
 * are just undefined.
 */
const fields = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : {};
