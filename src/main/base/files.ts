/**
 * The one way to read and write our own files. Nothing is half written, nothing unreadable is thrown away, and nothing is lost because
 * the disk is full or fails: what the disk does not accept stays in memory, is read from there, and is written again until it succeeds.
 */
import { mkdirSync, promises, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'; // "node:fs/promises" would load at once
import { dirname, join, resolve, sep } from 'node:path';

export type WriteOptions = {
  /** Readable by the user alone (mode 0600). */
  secret?: boolean;
  /** For what nobody can make again: on the disk before the old file goes, so that a power cut leaves one of the two. */
  precious?: boolean;
  /** Spaces of indentation; none writes one line. */
  indent?: number;
};

export type FileWriter = {
  /** Writes the snapshot of that time once `delayMs` has passed since the first call. */
  schedule(): void;
  /** Writes now what is still waiting. */
  flush(): void;
  /** Writes what is still waiting, and nothing after that. */
  close(): void;
  /** Drops what is still waiting; later calls of `schedule` do nothing. */
  cancel(): void;
};

type Content = string | Uint8Array;
type Unsaved = { content: Content; options: WriteOptions };

/**
 * The file's content as `read` understands it. Null when the file is missing, and when it is damaged: not readable, no
 * JSON, or `read` throws or answers null. A damaged file is moved aside before the first write over it.
 */
export function readJson<T>(file: string, read: (value: unknown) => T | null): T | null {
  return readBytes(file, (content) => read(JSON.parse(content.toString())));
}

/** Like `readJson`, for a file that is no JSON, such as a sealed one. */
export function readBytes<T>(file: string, read: (content: Buffer) => T | null): T | null {
  const path = resolve(file);
  let content: Buffer;
  try {
    const kept = unsaved.get(path);
    content = kept ? Buffer.from(kept.content as string) : readFileSync(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') damaged.delete(path);
    else damaged.add(path);
    return null;
  }
  try {
    const value = read(content);
    if (value !== null) {
      damaged.delete(path);
      return value;
    }
  } catch {
    /* what `read` cannot understand counts as damaged too */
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

export function writeJsonAtomic(file: string, value: unknown, options: WriteOptions = {}): void {
  writeFileAtomic(file, toText(value, options), options);
}

export function writeFileAtomic(file: string, content: Content, options: WriteOptions = {}): void {
  const path = resolve(file);
  try {
    replaceSync(path, content, options);
    taken(path);
  } catch (error) {
    keep(path, { content, options }, error);
  }
}

/** Writes what may be lost, such as a preview: in the background, and only once. Rejects when the disk refuses it. */
export async function replaceFile(file: string, content: Content, options: WriteOptions = {}): Promise<void> {
  await replace(resolve(file), content, options);
}

const MORE_MS_PER_CHARACTER = 2 / 1000;
const LONGEST_MORE_MS = 4000;

/**
 * A writer for a file that changes often. `snapshot` is called when it is time to write, and nobody waits for the disk. A long file is
 * written less often, since making its text holds everything else up.
 */
export function createFileWriter(
  file: string,
  snapshot: () => unknown,
  { delayMs = 250, ...options }: WriteOptions & { delayMs?: number } = {},
): FileWriter {
  const path = resolve(file);
  let timer: NodeJS.Timeout | null = null;
  let generation = 0;
  let isWaiting = false;
  let cancelled = false;
  let pause = delayMs;

  const write = async (): Promise<void> => {
    timer = null;
    const mine = ++generation;
    const text = toText(snapshot(), options);
    pause = delayMs + Math.min(LONGEST_MORE_MS, text.length * MORE_MS_PER_CHARACTER);
    const isNewest = () => mine === generation;
    try {
      if (!(await replace(path, text, options, isNewest))) return;
      taken(path);
    } catch (error) {
      if (!isNewest()) return;
      keep(path, { content: text, options }, error);
    }
    isWaiting = timer !== null;
  };

  const writer: FileWriter = {
    schedule() {
      if (cancelled) return;
      isWaiting = true;
      timer ??= setTimeout(write, pause).unref();
    },
    flush() {
      if (!isWaiting || cancelled) return;
      if (timer) clearTimeout(timer);
      timer = null;
      generation++; // a write under way must not replace this newer one
      isWaiting = false;
      writeJsonAtomic(path, snapshot(), options);
    },
    close() {
      writer.flush();
      cancelled = true;
      writers.delete(writer);
    },
    cancel() {
      if (timer) clearTimeout(timer);
      timer = null;
      generation++;
      isWaiting = false;
      cancelled = true;
      writers.delete(writer);
      taken(path);
    },
  };
  writers.add(writer);
  return writer;
}

/** At quit: whatever still waits is written at once. False when the disk did not take everything. */
export function flushFileWriters(): boolean {
  for (const writer of writers) {
    try {
      writer.flush();
    } catch (error) {
      console.error('[files] not saved at quit:', error); // the others are, all the same
    }
  }
  return offerAgain();
}

/** Drops all unsaved content for a deleted folder or file: writing it later would bring the file back. */
export function forgetFilesIn(place: string): void {
  const gone = resolve(place);
  for (const path of unsaved.keys()) if (path === gone || path.startsWith(gone + sep)) taken(path);
}

export type FileTrouble = { file: string; isFull: boolean; error: unknown };

/** The listener is called when the disk begins to refuse files (at once when it does already), and with null when it has taken them all. */
export function onFileTrouble(listener: (trouble: FileTrouble | null) => void): void {
  listeners.add(listener);
  if (trouble) listener(trouble);
}

/** Removes the half-written files of processes that were killed. Only for a folder that holds nothing but our files. */
export async function removeLeftovers(folder: string, { except = [] as string[] } = {}): Promise<void> {
  for (const entry of await promises.readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    const [, pid] = /\.(\d+)-\d+\.tmp$/.exec(entry.name) ?? [];
    if (entry.isDirectory() && !except.includes(entry.name)) await removeLeftovers(path);
    else if (pid && Number(pid) !== process.pid) await promises.rm(path, { force: true }).catch(() => {});
  }
}

const AGAIN_MS = 5000;

const damaged = new Set<string>();
const unsaved = new Map<string, Unsaved>();
const writers = new Set<FileWriter>();
const listeners = new Set<(trouble: FileTrouble | null) => void>();
let trouble: FileTrouble | null = null;
let again: NodeJS.Timeout | null = null;
let counter = 0;

function keep(path: string, file: Unsaved, error: unknown): void {
  const { syscall, code = '' } = error as NodeJS.ErrnoException;
  if (!syscall) throw error;
  unsaved.set(path, file);
  again ??= setTimeout(offerAgain, AGAIN_MS).unref();
  if (!trouble) tell({ file: path, isFull: code === 'ENOSPC' || code === 'EDQUOT', error });
}

function taken(path: string): void {
  if (unsaved.delete(path) && unsaved.size === 0) tell(null);
}

function tell(next: typeof trouble): void {
  trouble = next;
  for (const listener of listeners) listener(next);
}

function offerAgain(): boolean {
  if (again) clearTimeout(again);
  again = null;
  for (const [path, { content, options }] of unsaved) {
    try {
      replaceSync(path, content, options);
      taken(path);
    } catch {
      again ??= setTimeout(offerAgain, AGAIN_MS).unref();
    }
  }
  return unsaved.size === 0;
}

const temporaryName = (path: string): string => `${path}.${process.pid}-${++counter}.tmp`;
const asked = ({ secret, precious }: WriteOptions) => ({ mode: secret ? 0o600 : 0o644, flush: precious ?? false });

function toText(value: unknown, { indent }: WriteOptions): string {
  return `${JSON.stringify(value, null, indent)}\n`;
}

function replaceSync(path: string, content: Content, options: WriteOptions): void {
  const temporary = temporaryName(path);
  try {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(temporary, content, asked(options));
    moveInto(path, temporary);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** False when the content was no longer wanted once it was written. */
async function replace(path: string, content: Content, options: WriteOptions, isWanted = () => true): Promise<boolean> {
  const temporary = temporaryName(path);
  try {
    await promises.mkdir(dirname(path), { recursive: true });
    await promises.writeFile(temporary, content, asked(options));
    if (isWanted()) {
      moveInto(path, temporary);
      return true;
    }
  } catch (error) {
    await promises.rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
  await promises.rm(temporary, { force: true });
  return false;
}

function moveInto(path: string, temporary: string): void {
  if (damaged.has(path)) setAside(path);
  renameSync(temporary, path);
}

/** Keeps a damaged file beside the new one, as "<name>.damaged-<time>". */
function setAside(path: string): void {
  try {
    renameSync(path, `${path}.damaged-${Date.now()}`);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
  damaged.delete(path);
}
