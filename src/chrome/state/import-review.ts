/** Turns what the main process found in another browser's files into what the review dialog shows, within fixed limits. */
import { host } from '#host';
import { importableSearchEngine } from '../../shared/importable-search-engine.ts';
import { settings } from './boot-record.ts';
import type { ImportedBookmark, ImportedVisit } from '../../shared/import-records.ts';
import type { BookmarkImportReview, Dispatch } from './types.ts';

const MAX_ENTRIES = 10_000;
const MAX_FOLDERS = 1000;
const MAX_BOOKMARKS = 10_000;

/**
 * Reads a source and opens the review. Without a source, the user is asked for a file. If the file can't be read, the main process reports
 * why.
 */
export async function reviewImport(dispatch: Dispatch, sourceId?: string): Promise<void> {
  const reply = await host.desktop?.ask('import-bookmarks', sourceId ? { sourceId } : undefined);
  const review = importReview(reply);
  if (review) dispatch({ ui: { bookmarkImportReview: review, hasImported: false } });
}

export function importReview(reply: any): BookmarkImportReview | null {
  if (reply?.ok !== true) return null;
  switch (reply.format) {
    case 'firefox-places':
      return {
        kind: 'firefox',
        format: reply.format,
        folders: folderTree(reply),
        entries: visits(reply.entries),
        bookmarkTruncated: count(reply.bookmarkTruncated),
        ...counts(reply),
      };
    case 'chromium-preferences': {
      const searchEngine = importableSearchEngine(reply.settings?.searchEngine, settings());
      return searchEngine && { kind: 'settings', format: reply.format, searchEngine };
    }
    case 'chromium-history':
      return { kind: 'history', format: reply.format, entries: visits(reply.entries), ...counts(reply) };
    default: {
      if (!Array.isArray(reply.folders)) return null;
      const format =
        reply.format === 'chromium-json' || reply.format === 'safari-plist' ? reply.format : 'netscape-html';
      const folders = boundedFolders(reply.folders).map(({ raw, id, title, rejected, bookmarks }) => ({
        id,
        title,
        rejected,
        category: raw.category === 'reading-list' ? ('reading-list' as const) : ('bookmarks' as const),
        bookmarks: bookmarks.map(({ importFolderId: _, ...bookmark }: ImportedBookmark) => bookmark),
      }));
      return { kind: 'bookmarks', format, folders };
    }
  }
}

function folderTree(reply: any) {
  const folders = boundedFolders(reply.folders).map(({ raw, ...folder }) => ({
    ...folder,
    parentId: typeof raw.parentId === 'string' ? raw.parentId.slice(0, 100) : null,
    order: count(raw.order),
  }));
  const known = new Set(folders.map(({ id }) => id));
  return folders.map((folder) => ({
    ...folder,
    parentId: folder.parentId !== folder.id && known.has(folder.parentId!) ? folder.parentId : null,
  }));
}

/** All folders share one limit on bookmarks. */
function boundedFolders(value: unknown) {
  let room = MAX_BOOKMARKS;
  return list(value)
    .slice(0, MAX_FOLDERS)
    .flatMap((raw) => {
      if (typeof raw?.id !== 'string' || typeof raw.title !== 'string' || !Array.isArray(raw.bookmarks)) return [];
      const bookmarks = raw.bookmarks.slice(0, room).filter(isBookmark).map(boundedBookmark);
      room -= bookmarks.length;
      return [
        {
          raw,
          id: raw.id.slice(0, 100) as string,
          title: raw.title.slice(0, 200) as string,
          rejected: count(raw.rejected),
          bookmarks,
        },
      ];
    });
}

const isBookmark = (value: any): boolean =>
  typeof value?.url === 'string' &&
  isOptional(value.title, 'string') &&
  isOptional(value.sourceOrder, 'number') &&
  isOptional(value.importFolderId, 'string') &&
  isOptional(value.path, 'string');
const isOptional = (value: unknown, type: string) => value === undefined || typeof value === type;

const boundedBookmark = ({ url, title = '', sourceOrder, importFolderId, path }: any): ImportedBookmark => ({
  url,
  title,
  ...(sourceOrder !== undefined && { sourceOrder }),
  ...(importFolderId !== undefined && { importFolderId: importFolderId.slice(0, 100) }),
  ...(path !== undefined && { path: path.slice(0, 500) }),
});

function visits(value: unknown): ImportedVisit[] {
  return list(value)
    .slice(0, MAX_ENTRIES)
    .flatMap((entry) => {
      const { url, title, lastVisitedAt, visitCount } = entry ?? {};
      const valid =
        typeof url === 'string' &&
        typeof title === 'string' &&
        typeof lastVisitedAt === 'number' &&
        typeof visitCount === 'number';
      return valid ? [{ url, title, lastVisitedAt, visitCount }] : [];
    });
}

const counts = (reply: any) => ({
  rejected: count(reply.rejected),
  expired: count(reply.expired),
  duplicates: count(reply.duplicates),
  truncated: count(reply.truncated),
});
const count = (value: unknown): number => (typeof value === 'number' ? Math.max(0, Math.floor(value)) || 0 : 0);
const list = (value: unknown): any[] => (Array.isArray(value) ? value : []);
