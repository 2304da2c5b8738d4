/** Reads a copy of a database that another browser may be using at this moment. Its own files are neither locked nor written. */
import { constants } from 'node:fs';
import { copyFile, mkdtemp, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout } from 'node:timers/promises';

/**
 * Files next to the database that may contain its latest changes. With them, a copy of a half-written database is repaired when it is
 * opened.
 */
const COMPANIONS = ['-wal', '-journal'];
const TRIES = 5;
const PAUSE_MS = 100;

export async function readSnapshot<Result>(
  path: string,
  { name, most }: { name: string; most: number },
  read: (database: DatabaseSync) => Result,
): Promise<Result> {
  const folder = await mkdtemp(join(tmpdir(), `quib-${name}-`)); // readable only by this user
  try {
    const copy = join(folder, 'copy');
    await copyAtRest(path, copy, most);
    using database = new DatabaseSync(copy);
    return read(database);
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

/** Copies the database with its companion files. Starts over if the browser wrote in the meantime, since the parts would not match. */
async function copyAtRest(path: string, copy: string, most: number): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    const before = await looksOf(path, most);
    for (const end of [...COMPANIONS, '']) {
      await rm(copy + end, { force: true });
      if (before[end]) await copyFile(path + end, copy + end, constants.COPYFILE_FICLONE);
    }
    if (attempt === TRIES || JSON.stringify(before) === JSON.stringify(await looksOf(path, most))) return;
    await setTimeout(PAUSE_MS);
  }
}

async function looksOf(path: string, most: number): Promise<Record<string, string>> {
  const looks: Record<string, string> = {};
  for (const end of ['', ...COMPANIONS]) {
    const found = await stat(path + end).catch((error: NodeJS.ErrnoException) => {
      if (end === '' || error.code !== 'ENOENT') throw error;
    });
    if (found && found.size > most) throw new Error(`${path}${end} is too large`);
    if (found && (found.size > 0 || end === '')) looks[end] = `${found.size} ${found.mtimeMs}`;
  }
  return looks;
}

export function hasColumns(database: DatabaseSync, table: string, ...columns: string[]): boolean {
  const there = new Set(
    database
      .prepare('SELECT name FROM pragma_table_info(?)')
      .all(table)
      .map(({ name }) => name),
  );
  return columns.every((column) => there.has(column));
}
