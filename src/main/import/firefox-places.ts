/** Bookmarks with their folders, and visited pages, from the one database in which Firefox keeps both. */
import { basename } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { bookmarkSafeUrl } from '../../shared/history-url.ts';
import type { FirefoxPlacesImportResult, TreeFolder } from '../../shared/import-records.ts';
import { sanitizeImportedLabel } from '../../shared/imported-labels.ts';
import { hasColumns, readSnapshot } from './snapshot.ts';
import { readVisits } from './visits.ts';

export const FIREFOX_PLACES_MAX_BYTES = 256 * 1024 * 1024;
const MOST_BOOKMARKS = 10_000;
const MOST_FOLDERS = 1000;
/**
 * The top-level folders have depth 0, so up to eight levels are listed in total.
 */
const DEEPEST = 7;
/** The top-level folders of every profile, in this order. The tags folder is left out, since it repeats bookmarks. */
const ROOT_TITLES = {
  toolbar: 'Bookmarks Toolbar',
  menu: 'Bookmarks Menu',
  unfiled: 'Other Bookmarks',
  mobile: 'Mobile Bookmarks',
};

/**
 * Firefox pads these guids with underscores to 12 characters: `toolbar` becomes `toolbar_____`.
 * The quotes are for the SQL list in `readRoots`.
 */
const GUIDS = Object.keys(ROOT_TITLES).map((name) => `'${name.padEnd(12, '_')}'`);

type FolderRow = { id: number; parent: number; title: string | null };
type BookmarkRow = { parent: number; position: number; url: unknown; title: unknown };

/**
 * Rejects for neither a missing file nor a broken database: failures become a result. The file
 * name decides the reason, so a file called `places.sqlite` counts as unreadable and another one
 * as the wrong file.
 */
export function readFirefoxPlacesImport(path: string, now: number = Date.now()): Promise<FirefoxPlacesImportResult> {
  const read = (database: DatabaseSync): FirefoxPlacesImportResult => {
    const roots = readRoots(database);
    // Checked before the queries below, so that a database with other tables gives
    // `invalid-schema` instead of an SQL error. The division by 1000 further down turns Firefox's
    // microseconds into milliseconds.
    const isComplete =
      hasColumns(database, 'moz_places', 'id', 'url', 'title', 'visit_count', 'last_visit_date') &&
      hasColumns(database, 'moz_bookmarks', 'id', 'type', 'fk', 'parent', 'position', 'title');
    if (!roots || !isComplete) return { ok: false, reason: 'invalid-schema' };
    return {
      ok: true,
      format: 'firefox-places',
      ...readBookmarks(database, roots),
      ...readVisits(database, 'moz_places', 'last_visit_date', 'last_visit_date / 1000', now),
    };
  };
  return readSnapshot(path, { name: 'firefox-places', most: FIREFOX_PLACES_MAX_BYTES }, read).catch(() => ({
    ok: false,
    reason: /^places\.sqlite$/i.test(basename(path)) ? 'read-failed' : 'not-places',
  }));
}

/** The ids of the top-level folders by name. Each has a fixed guid; very old profiles list them in a table instead. */
function readRoots(database: DatabaseSync): Map<unknown, number> | null {
  // The old table is preferred if it exists. Otherwise `rtrim` removes the padding of the guids,
  // so both queries return the names used in `ROOT_TITLES`.
  const named = hasColumns(database, 'moz_bookmarks_roots', 'root_name', 'folder_id');
  if (!named && !hasColumns(database, 'moz_bookmarks', 'guid')) return null;
  const rows = database
    .prepare(
      named
        ? 'SELECT root_name AS name, folder_id AS id FROM moz_bookmarks_roots'
        : `SELECT rtrim(guid, '_') AS name, id FROM moz_bookmarks WHERE guid IN (${GUIDS.join()})`,
    )
    .all();
  return new Map(rows.map(({ name, id }) => [name, Number(id)]));
}

function readBookmarks(
  database: DatabaseSync,
  roots: Map<unknown, number>,
): { folders: TreeFolder[]; bookmarkTruncated: number } {
  // Grouped once, so that `visit` needs no query for each folder. The groups keep the order of the
  // query, which is the order within the parent.
  const children = Map.groupBy(
    database
      .prepare('SELECT id, parent, title FROM moz_bookmarks WHERE type = 2 ORDER BY position, id')
      .all() as FolderRow[],
    ({ parent }) => parent,
  );
  const folders: TreeFolder[] = [];
  /**
   * Maps each folder in the database to the listed folder for its bookmarks: itself, or its nearest listed ancestor if it is nested too
   * deeply.
   */
  const homes = new Map<number, { folder: TreeFolder; rank: number }>();
  // Walks depth first. A top-level folder is listed regardless of the limits, since it has no
  // parent to fall back on. A folder at depth 8, or one found when 1000 are listed, adds no entry:
  // its bookmarks go to the folder that its parent uses.
  const visit = (id: number, title: string, parent: TreeFolder | null, order: number, depth: number) => {
    let folder = parent;
    if (!folder || (depth <= DEEPEST && folders.length < MOST_FOLDERS)) {
      folder = { id: `firefox-${id}`, title, parentId: parent?.id ?? null, order, bookmarks: [], rejected: 0 };
      folders.push(folder);
    }
    // `homes.size` is read before the entry is added, so ranks count up from 0 in the order of the
    // walk, also for folders that are not listed.
    homes.set(id, { folder, rank: homes.size });
    for (const [place, child] of (children.get(id) ?? []).entries())
      visit(child.id, sanitizeImportedLabel(child.title, 100) || 'Unnamed folder', folder, place, depth + 1);
  };
  for (const [order, [name, title]] of Object.entries(ROOT_TITLES).entries()) {
    const id = roots.get(name);
    if (id !== undefined) visit(id, title, null, order, 0);
  }

  // A bookmark without a title of its own gets the title of its page. One whose page is missing
  // from `moz_places` is dropped by the join.
  const rows = database
    .prepare(
      `SELECT bookmark.parent, bookmark.position, place.url, coalesce(bookmark.title, place.title) AS title
       FROM moz_bookmarks AS bookmark JOIN moz_places AS place ON place.id = bookmark.fk
       WHERE bookmark.type = 1 ORDER BY bookmark.position, bookmark.id`,
    )
    .all() as BookmarkRow[];
  // Folders that the walk did not reach have no home. This is what leaves out the entries of the
  // tags folder.
  const known = rows.filter(({ parent }) => homes.has(parent));
  // The sort is stable, so bookmarks keep their position within a folder while the folders follow
  // the walk. This also decides what the limit cuts off: the bookmarks of the folders visited
  // last.
  known.sort((a, b) => homes.get(a.parent)!.rank - homes.get(b.parent)!.rank);
  let taken = 0;
  let bookmarkTruncated = 0;
  for (const { parent, url: address, title } of known) {
    const { folder } = homes.get(parent)!;
    const url = typeof address === 'string' ? bookmarkSafeUrl(address) : null;
    // Refused URLs are counted for their folder and do not use up the limit. Only bookmarks with
    // an accepted URL can count as truncated.
    if (!url) folder.rejected++;
    else if (taken >= MOST_BOOKMARKS) bookmarkTruncated++;
    else
      folder.bookmarks.push({
        url,
        title: sanitizeImportedLabel(title),
        importFolderId: folder.id,
        sourceOrder: taken++,
      });
  }
  return { folders, bookmarkTruncated };
}
