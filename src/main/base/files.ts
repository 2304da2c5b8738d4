/** The one way to read and write our own JSON files: nothing half written, nothing unreadable thrown away. */
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';

export type WriteOptions = {
  /** Readable by the user alone (mode 0600). */
  secret?: boolean;
  /** Spaces of indentation; none writes one line. */
  indent?: number;
};

export type FileWriter = {
  /** Writes the snapshot of that time once `delayMs` has passed since the first call. */
  schedule(): void;
  /** Writes now what is still waiting. Throws when that fails. */
  flush(): void;
  /** Drops what is still waiting; later calls of `schedule` do nothing. */
  cancel(): void;
};

/**
 * The file's content as `read` understands it. Null when the file is missing, and when it is damaged: not readable, no
 * JSON, or `read` throws or answers null. A damaged file is moved aside before the first write over it.
 */
export function readJson<T>(file: string, read: (value: unknown) => T | null): T | null {
  const path = resolve(file);
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') damaged.add(path);
    return null;
  }
  try {
    const value = read(JSON.parse(text));
    if (value !== null) {
      damaged.delete(path);
      return value;
    }
  } catch {
    /* damaged as well */
  }
  damaged.add(path);
  return null;
}

export function isDamaged(file: string): boolean {
  return damaged.has(resolve(file));
}

/** For a reader that repairs parts of a file: keeps the original before the repaired one is written. */
export function markDamaged(file: string): void {
  damaged.add(resolve(file));
}

/** Moves the file to "<name>.damaged-<time>"; the new path, or null when there was nothing to move. */
export function setAsideDamaged(file: string, now: number = Date.now()): string | null {
  const path = resolve(file);
  const aside = `${path}.damaged-${now}`;
  try {
    renameSync(path, aside);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    damaged.delete(path);
    return null;
  }
  damaged.delete(path);
  return aside;
}

export function writeJsonAtomic(file: string, value: unknown, options: WriteOptions = {}): void {
  writeFileAtomic(file, toText(value, options), options);
}

export function writeFileAtomic(file: string, content: string | Uint8Array, { secret }: WriteOptions = {}): void {
  const path = resolve(file);
  const temporary = temporaryName(path);
  mkdirSync(dirname(path), { recursive: true });
  try {
    writeFileSync(temporary, content, { mode: secret ? 0o600 : 0o644 });
    replace(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

const MORE_MS_PER_CHARACTER = 2 / 1000;
const LONGEST_MORE_MS = 4000;

/**
 * A writer for a file that changes often. `snapshot` is asked when the time has come, and the disk is never waited for;
 * a failed write is reported to `failed` and tried again with the next change. A long file is written less often, since
 * making its text holds everything else up.
 */
export function createFileWriter(
  file: string,
  snapshot: () => unknown,
  options: WriteOptions & { delayMs?: number; failed?: (error: unknown) => void } = {},
): FileWriter {
  const { delayMs = 250, failed = (error) => console.error(`[files] ${file}:`, error) } = options;
  const path = resolve(file);
  let timer: NodeJS.Timeout | null = null;
  let generation = 0;
  let unsaved = false;
  let cancelled = false;
  let pause = delayMs;

  const write = async (): Promise<void> => {
    timer = null;
    const mine = ++generation;
    const temporary = temporaryName(path);
    try {
      const text = toText(snapshot(), options);
      pause = delayMs + Math.min(LONGEST_MORE_MS, text.length * MORE_MS_PER_CHARACTER);
      await mkdir(dirname(path), { recursive: true });
      await writeFile(temporary, text, { mode: options.secret ? 0o600 : 0o644 });
      if (mine !== generation) return void (await rm(temporary, { force: true }));
      replace(temporary, path);
      unsaved = timer !== null;
    } catch (error) {
      await rm(temporary, { force: true }).catch(() => {});
      failed(error);
    }
  };

  const writer: FileWriter = {
    schedule() {
      if (cancelled) return;
      unsaved = true;
      timer ??= setTimeout(write, pause).unref();
    },
    flush() {
      if (!unsaved || cancelled) return;
      if (timer) clearTimeout(timer);
      timer = null;
      generation++; // a write under way must not replace this newer one
      writeJsonAtomic(path, snapshot(), options);
      unsaved = false;
    },
    cancel() {
      if (timer) clearTimeout(timer);
      timer = null;
      generation++;
      unsaved = false;
      cancelled = true;
      writers.delete(writer);
    },
  };
  writers.add(writer);
  return writer;
}

/** At quit: whatever still waits is written at once. One file that fails does not keep the others from being saved. */
export function flushFileWriters(): void {
  for (const writer of writers) {
    try {
      writer.flush();
    } catch (error) {
      console.error('[files] not saved at quit:', error);
    }
  }
}

const damaged = new Set<string>();
const writers = new Set<FileWriter>();
let counter = 0;

const temporaryName = (path: string): string => `${path}.${process.pid}-${++counter}.tmp`;

function toText(value: unknown, { indent }: WriteOptions): string {
  return `${JSON.stringify(value, null, indent)}\n`;
}

function replace(temporary: string, path: string): void {
  if (damaged.has(path)) setAsideDamaged(path);
  renameSync(temporary, path);
}
