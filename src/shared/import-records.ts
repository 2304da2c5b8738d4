/** What the files of other browsers hold, cleaned and counted, on its way from the main process to the review. */
import type { ImportableSearchEngine } from './importable-search-engine.ts';

export type ImportedBookmark = {
  url: string;
  title: string;
  /** Its position in the source, counted across all folders. */
  sourceOrder?: number;
  /** Id of its folder, if folders form a tree. */
  importFolderId?: string;
  /** Its own folder, such as "Recipes / Soups", if that is below the listed one. */
  path?: string;
};
export type ImportedVisit = { url: string; title: string; lastVisitedAt: number; visitCount: number };

type Folder = {
  id: string;
  title: string;
  bookmarks: ImportedBookmark[];
  /** How many were skipped because their addresses are not web pages. */
  rejected: number;
};
/** A top-level folder with everything below it. */
export type ImportFolder = Folder & { category: 'bookmarks' | 'reading-list' };
/** A folder of a tree; `order` is its position among its siblings. */
export type TreeFolder = Folder & { parentId: string | null; order: number };

/** Rows that are not visits to web pages, are too old, are duplicates, or exceed the limit. */
export type VisitCounts = { rejected: number; expired: number; duplicates: number; truncated: number };
export type ImportedVisits = { entries: ImportedVisit[] } & VisitCounts;

export type BookmarkFormat = 'netscape-html' | 'chromium-json' | 'safari-plist';
export type ImportFailure =
  | 'source-expired'
  | 'cancelled'
  | 'too-large'
  | 'read-failed'
  | 'encrypted'
  | 'binary-plist'
  | 'invalid'
  | 'unsupported'
  | 'invalid-schema'
  | 'not-history'
  | 'not-places';
export type Unreadable<Reason extends ImportFailure = ImportFailure> = { ok: false; reason: Reason };

export type BookmarkImportResult =
  | {
      ok: true;
      format: BookmarkFormat;
      folders: ImportFolder[];
      rejected: number;
      duplicates: number;
    }
  | Unreadable<'encrypted' | 'binary-plist' | 'invalid' | 'unsupported'>;
export type HistoryImportResult =
  | ({ ok: true; format: 'chromium-history' } & ImportedVisits)
  | Unreadable<'invalid-schema' | 'read-failed' | 'not-history'>;
export type FirefoxPlacesImportResult =
  | ({ ok: true; format: 'firefox-places'; folders: TreeFolder[]; bookmarkTruncated: number } & ImportedVisits)
  | Unreadable<'invalid-schema' | 'read-failed' | 'not-places'>;
export type SettingsImportResult =
  | { ok: true; format: 'chromium-preferences'; settings: { searchEngine: ImportableSearchEngine } }
  | Unreadable<'too-large' | 'invalid' | 'unsupported'>;
export type ImportReply =
  BookmarkImportResult | HistoryImportResult | FirefoxPlacesImportResult | SettingsImportResult | Unreadable;

/** One file of another browser's profile. Its path stays in the main process. */
export type BrowserDataCategory = 'bookmarks' | 'history' | 'bookmarks-history' | 'settings';
export type BrowserDataSource = { id: string; browser: string; profile: string; category: BrowserDataCategory };

/** What the user finally imported. The ids allow undoing it. */
export type ImportNotice =
  | ({ kind: 'tab-groups'; groupIds: string[] } & Added)
  | ({ kind: 'history'; expired: number; truncated: number } & Added)
  | { kind: 'settings'; searchEngine: ImportableSearchEngine | null }
  | ({
      kind: 'firefox';
      bookmarkAdded: number;
      bookmarkIds: string[];
      bookmarkFolderIds: string[];
      historyAdded: number;
      historyIds: string[];
    } & VisitCounts);
type Added = { added: number; addedIds: string[]; duplicates: number; rejected: number };
