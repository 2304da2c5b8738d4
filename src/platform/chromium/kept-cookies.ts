/**
 * Copies of the engine's cookie files. An engine that gets another key from the keyring than last time, or none because the keyring stayed
 * locked, deletes every cookie it can't read (seen in 156), which would sign the user out everywhere. So each partition has a copy from the
 * last run that could read it, and what was lost is back for the next start.
 */
import { copyFileSync, existsSync, renameSync, rmSync } from 'node:fs';
import type { DatabaseSync } from 'node:sqlite';
import { join } from 'node:path';
import { allPartitions, foldersOf } from './partition-files.ts';
import { MARK, MARK_HOST, SURELY_READ } from './partition-mark.ts';

type Place = { domain: string; name: string; path: string };

/** The engine's other processes may hold their files for a moment longer than the first one lives. */
const RELEASE_MS = 1000;
const FILE = 'Cookies';
const COPY = 'Cookies of the last run';

/** Whether a partition has had cookies that the engine could read. */
export const hasKeptCookies = (profile: string, partition: string): boolean =>
  foldersOf(profile, partition).some((folder) => existsSync(join(folder, COPY)));

/** Only while no engine is running. Copies the cookies of partitions that it could read, and brings back those of the others. */
export function settleCookies(profile: string): void {
  for (const folder of allPartitions(profile)) {
    try {
      settle(join(folder, FILE), join(folder, COPY));
    } catch (error) {
      console.warn('[engine] could not keep a copy of the cookies:', error);
    }
  }
}

/** The user has deleted cookies, so they must not come back. */
export function forgetKeptCookies(profile: string, partition: string, fits?: (cookie: Place) => boolean): void {
  for (const folder of foldersOf(profile, partition)) {
    const copy = join(folder, COPY);
    if (!existsSync(copy)) continue;
    if (!fits) {
      rmSync(copy);
      continue;
    }
    using kept = open(copy);
    const places = kept.prepare('SELECT DISTINCT host_key AS domain, name, path FROM cookies').all() as Place[];
    const remove = kept.prepare('DELETE FROM cookies WHERE host_key = ? AND name = ? AND path = ?');
    for (const place of places)
      if (place.domain !== MARK_HOST && fits(place)) remove.run(place.domain, place.name, place.path);
  }
}

function settle(file: string, copy: string): void {
  if (!existsSync(file)) return;
  let [from, to] = [file, copy];
  {
    using cookies = open(file);
    if (!isRead(cookies)) {
      if (bringBack(cookies, copy)) return;
      [from, to] = [copy, file];
    }
  }
  try {
    copyFileSync(from, `${to}.new`);
    renameSync(`${to}.new`, to);
  } finally {
    rmSync(`${to}.new`, { force: true });
  }
}

const isRead = (cookies: DatabaseSync): boolean =>
  cookies.prepare('SELECT 1 FROM cookies WHERE host_key = ? AND name = ?').get(MARK_HOST, MARK.read) !== undefined ||
  Number(cookies.prepare('SELECT count(*) AS count FROM cookies').get()?.count) >= SURELY_READ;

/** Adds what is missing, since the user may have signed in somewhere in the meantime. False if an update has changed the engine's tables. */
function bringBack(cookies: DatabaseSync, copy: string): boolean {
  const removeMark = cookies.prepare('DELETE FROM main.cookies WHERE host_key = ? AND name = ?');
  if (!existsSync(copy)) {
    removeMark.run(MARK_HOST, MARK.unread);
    return true;
  }
  cookies.prepare('ATTACH ? AS kept').run(copy);
  const [own, other] = ['main', 'kept'].map((name) =>
    cookies.prepare(`SELECT value FROM ${name}.meta WHERE key = 'version'`).get(),
  );
  if (own?.value !== other?.value) return false;
  cookies.exec('BEGIN; INSERT OR IGNORE INTO main.cookies SELECT * FROM kept.cookies');
  removeMark.run(MARK_HOST, MARK.unread);
  cookies.exec('COMMIT');
  return true;
}

function open(file: string): DatabaseSync {
  const { DatabaseSync: Database } = process.getBuiltinModule('node:sqlite');
  return new Database(file, { timeout: RELEASE_MS });
}
