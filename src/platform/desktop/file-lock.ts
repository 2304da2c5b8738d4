import { DatabaseSync } from 'node:sqlite';

/**
 * Locks a file that exists only for this, until it is closed or the process ends. Node has only one kind of file lock on every system:
 * SQLite's. `patience` is how many milliseconds to wait if another process has the lock.
 */
export function lockFile(path: string, { patience = 0 } = {}): DatabaseSync | 'taken' | 'damaged' {
  const file = new DatabaseSync(path, { timeout: patience });
  try {
    file.exec('PRAGMA journal_mode = MEMORY'); // else nobody could get the lock while the disk is full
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
