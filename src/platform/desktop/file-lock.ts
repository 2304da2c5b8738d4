import { DatabaseSync } from 'node:sqlite';

/**
 * Takes the lock of a file that exists for nothing else, until it is closed or the process ends. SQLite's is the one file lock that
 * Node has on every system. `patience` is how many milliseconds everything here may wait for another process that has it.
 */
export function lockFile(path: string, { patience = 0 } = {}): DatabaseSync | 'taken' | 'damaged' {
  const file = new DatabaseSync(path, { timeout: patience });
  try {
    file.exec('PRAGMA journal_mode = MEMORY'); // else a full disk would keep the lock from everybody
    file.exec('BEGIN EXCLUSIVE');
    return file;
  } catch (error) {
    file.close();
    const { errcode = 0 } = error as { errcode?: number };
    if (errcode === SQLITE_BUSY) return 'taken';
    if (SQLITE_DAMAGED.includes(errcode)) return 'damaged';
    throw error;
  }
}
const SQLITE_BUSY = 5;
const SQLITE_DAMAGED = [11, 26];
