/**
 * The one way to read and write our own files. Nothing is half written, nothing unreadable is thrown away, and nothing is lost because
 * the disk is full or fails: what the disk does not accept stays in memory, is read from there, and is written again until it succeeds.
 */
import { mkdirSync, promises, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'; // "node:fs/promises" would load immediately
import { dirname, join, resolve, sep } from 'node:path';

export type WriteOptions = {
  /** Readable only by the user (mode 0600). */
  secret?: boolean;
  /** For irreplaceable data: flushed to disk before the old file is replaced, so that a power failure leaves one of the two. */
  precious?: boolean;
  /** Spaces of indentation; omit to write a single line. */
  indent?: number;
};

export type FileWriter = {
  /** Writes a snapshot `delayMs` after the first call, taken at that time. */
  schedule(): void;
  /** Writes pending data now. */
  flush(): void;
  /** Writes pending data, and nothing after that. */
  close(): void;
  /** Drops pending data; later calls of `schedule` do nothing. */
  cancel(): void;
};

type Content = string | Uint8Array;
type Unsaved = { content: Content; options: WriteOptions };

/**
 * The file's content as parsed by `read`. Null if the file is missing or damaged: unreadable, invalid JSON, or `read` throws or returns
 * null. A damaged file is moved aside before it is first overwritten.
 */
export function readJson<T>(file: string, read: (value: unknown) => T | null): T | null {
  return readBytes(file, (content) => read(JSON.parse(content.toString())));
}

/** Like `readJson`, for files that are not JSON, such as encrypted ones. */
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

/** For readers that repair parts of a file: keeps the original before the repaired version is written. */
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

/** Writes data that may be lost, such as a preview: in the background, and without retries. Rejects if the disk refuses it. */
export async function replaceFile(file: string, content: Content, options: WriteOptions = {}): Promise<void> {
  await replace(resolve(file), content, options);
}

const MORE_MS_PER_CHARACTER = 2 / 1000;
const LONGEST_MORE_MS = 4000;

/** Resolves once the file, as last written, would survive a power failure. Rejects if the disk has not accepted it. */
export async function reachDisk(file: string): Promise<void> {
  const path = resolve(file);
  const kept = unsaved.get(path);
  if (kept) replaceSync(path, kept.content, kept.options);
  taken(path);
  for (const place of [path, dirname(path)]) {
    const handle = await promises.open(place);
    await handle.sync().finally(() => handle.close());
  }
}

/**
 * A writer for a file that changes often. `snapshot` is called when it is time to write, and nothing waits for the disk. Long files are
 * written less often, since serializing them blocks everything else.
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
      generation++; // a write in flight must not replace this newer one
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

/** At quit: writes all pending data now. False if the disk did not accept everything. */
export function flushFileWriters(): boolean {
  for (const writer of writers) {
    try {
      writer.flush();
    } catch (error) {
      console.error('[files] not saved at quit:', error); // the others are still saved
    }
  }
  return offerAgain();
}

/** Drops all pending data for a deleted folder or file: writing it later would recreate the file. */
export function forgetFilesIn(place: string): void {
  const gone = resolve(place);
  for (const path of unsaved.keys()) if (path === gone || path.startsWith(gone + sep)) taken(path);
}

export type FileTrouble = { file: string; isFull: boolean; error: unknown };

/** Calls the listener when the disk starts refusing files (immediately if it already does), and with null once it has accepted them all. */
export function onFileTrouble(listener: (trouble: FileTrouble | null) => void): void {
  listeners.add(listener);
  if (trouble) listener(trouble);
}

/** Removes half-written files of killed processes. Only for folders that contain nothing but our files. */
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

/** False if the content was outdated by the time it was written. */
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

/** Keeps a damaged file next to the new one, as "<name>.damaged-<time>". */
function setAside(path: string): void {
  try {
    renameSync(path, `${path}.damaged-${Date.now()}`);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
  damaged.delete(path);
}
