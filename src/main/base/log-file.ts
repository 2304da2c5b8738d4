/** Log files are deleted beyond a certain age and size, so they never fill the disk, whatever is written to them. */
import {
  closeSync,
  fstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeSync,
} from 'node:fs';
import { join } from 'node:path';

const MOST_BYTES = 20_000_000;
const MOST_DAYS = 14;
const DAY_MS = 24 * 3_600_000;
/** Log files are named by UTC date: "vantle-2027-01-31.log" and "vantle-2027-01-31.log.1". */
const DATED = /-\d{4}-\d\d-\d\d\.log(?:\.1)?$/;

/** A log with a size limit. When full, it moves to "<file>.1" and starts over. Several processes may write to the same log. */
export class LogFile {
  readonly path: string;
  readonly #mostBytes: number;
  #file: number;

  /** Throws if the folder is not writable. */
  constructor(folder: string, name: string, mostBytes = MOST_BYTES) {
    mkdirSync(folder, { recursive: true });
    this.path = join(folder, `${name}-${new Date().toISOString().slice(0, 10)}.log`);
    this.#mostBytes = mostBytes;
    this.#file = open(this.path);
  }

  /** Never throws: a full disk must not interrupt anyone's work. */
  write(text: string): void {
    try {
      const { size, ino } = fstatSync(this.#file);
      if (size > 0 && size + text.length > this.#mostBytes) this.#beginAnew(ino);
      writeSync(this.#file, text);
    } catch {}
  }

  close(): void {
    closeSync(this.#file);
  }

  #beginAnew(own: number): void {
    // Another process may already have moved this file.
    if (statSync(this.path, { throwIfNoEntry: false })?.ino === own) renameSync(this.path, `${this.path}.1`);
    const next = open(this.path);
    closeSync(this.#file);
    this.#file = next;
  }
}

/** Removes logs older than `MOST_DAYS`. */
export function removeOldLogs(folder: string, now = Date.now()): void {
  for (const name of readdirSync(folder)) {
    const file = join(folder, name);
    if (!DATED.test(name)) continue;
    const { mtimeMs = now } = statSync(file, { throwIfNoEntry: false }) ?? {};
    if (now - mtimeMs > MOST_DAYS * DAY_MS) rmSync(file, { force: true });
  }
}

/** Empties the logs of all days. Processes that write to one keep using the same file. */
export function emptyLogs(folder: string): void {
  for (const name of readdirSync(folder).filter((one) => DATED.test(one)))
    try {
      truncateSync(join(folder, name));
    } catch {
      /* it is not ours to write, as after a start by root */
    }
}

const open = (path: string) => openSync(path, 'a', 0o600);
