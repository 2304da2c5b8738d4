/**
 * Files of real profiles, taken while the browsers were running: each had visited a few pages and had been given a few bookmarks
 * in nested folders, one of them a script.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { gunzipSync } from 'node:zlib';

/** When the files were captured. */
export const TAKEN_AT = Date.parse('2026-12-30T23:00:00Z');

/** Unpacks a profile's files into the folder and returns the path of each. */
export function layProfile(browser: 'chromium' | 'firefox', folder: string): Record<string, string> {
  mkdirSync(folder, { recursive: true });
  const packed = join(import.meta.dirname, browser);
  return Object.fromEntries(
    readdirSync(packed).map((name) => {
      const file = name.replace(/\.gz$/, '');
      writeFileSync(join(folder, file), gunzipSync(readFileSync(join(packed, name))));
      return [file, join(folder, file)];
    }),
  );
}

/** Simulates a running Firefox, with its database open, locked, and half written. Its pages were visited just now. */
export function runFirefox(places: string, fill: (database: DatabaseSync) => void = () => {}): DatabaseSync {
  const database = new DatabaseSync(places);
  database.exec('PRAGMA locking_mode = EXCLUSIVE; PRAGMA wal_autocheckpoint = 0; BEGIN');
  fill(database);
  database.exec(
    `UPDATE moz_places SET last_visit_date = ${Date.now() * 1000} - id WHERE last_visit_date IS NOT NULL; COMMIT`,
  );
  return database;
}

/** Adds bookmarks across several folders, and as many visited pages. */
export function addMany(database: DatabaseSync, bookmarks: number, folders: number): void {
  const page = database.prepare(
    'INSERT INTO moz_places (id, url, title, visit_count, last_visit_date, guid) VALUES (?, ?, ?, 3, ?, ?)',
  );
  const entry = database.prepare(
    'INSERT INTO moz_bookmarks (id, type, fk, parent, position, title, guid) VALUES (?, ?, ?, ?, ?, ?, ?)',
  );
  const [TOOLBAR, FIRST] = [3, 1000];
  for (let index = 0; index < folders; index++)
    entry.run(
      FIRST + index,
      2,
      null,
      index % 5 ? FIRST + index - 1 : TOOLBAR,
      index,
      `Folder ${index}`,
      `folder-${index}`,
    );
  for (let index = 0; index < bookmarks; index++) {
    const saved = FIRST + folders + index;
    page.run(2 * saved, `https://saved.test/${index}`, `Saved ${index}`, null, `saved-${index}`);
    page.run(2 * saved + 1, `https://visited.test/${index}`, `Visited ${index}`, 1, `visited-${index}`);
    entry.run(saved, 1, 2 * saved, FIRST + (index % folders), index, `Bookmark ${index}`, `bookmark-${index}`);
  }
}
