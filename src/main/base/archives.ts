/**
 * Downloads archives that their publisher describes, and unpacks them. An archive that does not match its description is neither kept
 * nor opened.
 */
import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream, mkdirSync, rmSync, statfsSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { createZstdDecompress } from 'node:zlib';
import { fileSize } from '../../shared/file-size.ts';
import { startChild } from './children.ts';
import { httpStream } from './http.ts';

export type Archive = {
  url: string;
  size: number;
  /** How many bytes the unpacked archive takes up on disk. */
  unpacked: number;
  sha256: string;
};

/** A failure that an immediate retry would not fix. Its message is shown to the user. */
export class ArchiveFailure extends Error {}

export type Progress = (received: number, total: number) => void;

const TRIES = 5;
const AGAIN_MS = 1000;
/** Drop a connection after this long without data and request the rest again. */
const SILENCE_MS = 30_000;
/** Disk space to leave free for everything else. */
const SPARE_BYTES = 64 * 1024 * 1024;

export const isArchive = ({ url, size, unpacked, sha256 }: Partial<Archive>): boolean =>
  URL.parse(String(url), 'https://below.invalid/')?.protocol === 'https:' &&
  [size, unpacked].every((bytes) => Number.isSafeInteger(bytes) && Number(bytes) > 0) &&
  /^[0-9a-f]{64}$/.test(String(sha256));

/**
 * Passes the complete archive to `use` and deletes it afterwards. A partial download stays in `part` to be resumed later. `what` names the
 * archive in messages: "the update".
 */
export async function withArchive(
  archive: Archive,
  { part, what, progress }: { part: string; what: string; progress: Progress },
  use: () => Promise<void>,
): Promise<void> {
  const folder = dirname(part);
  try {
    mkdirSync(folder, { recursive: true });
    findRoom(archive, folder, sizeOf(part), what);
    await download(archive, part, what, progress);
    if (sizeOf(part) !== archive.size || (await digest(part)) !== archive.sha256)
      throw new ArchiveFailure('The download was damaged or altered, so it was deleted.');
    await use().catch((error) => {
      throw isRefused(error) ? error : new ArchiveFailure((error as Error).message);
    });
  } catch (error) {
    if (!isRefused(error) && !(error instanceof ArchiveFailure)) throw error;
    rmSync(part, { force: true }); // the partial file would take up the space that is missing
    throw isRefused(error) ? new ArchiveFailure(refusal(error, folder, what)) : error;
  }
  rmSync(part, { force: true });
}

/** Unpacks into this folder only: tar refuses entries that would end up outside it. */
export async function unpack(archive: string, folder: string): Promise<void> {
  const tar = startChild('tar', ['-x', '--no-same-owner', '-C', folder], {
    label: 'unpack',
    stdio: ['pipe', 'ignore', 'pipe'],
    env: { LC_ALL: 'C' },
  });
  let said = '';
  tar.stderr!.setEncoding('utf8').on('data', (text: string) => {
    said = (said + text).slice(0, 1000);
  });
  const ended = tar.ended.then(({ code, signal, error }) => {
    if (error) throw error;
    if (code === 0) return;
    const failure = new Error(`The archive could not be unpacked: ${said.trim() || (signal ?? code)}`);
    throw Object.assign(failure, /No space left|quota exceeded/i.test(said) && { code: 'ENOSPC' });
  });
  const feeding = pipeline(createReadStream(archive), createZstdDecompress(), tar.stdin!).catch((error: Error) => {
    // Data after the archive's end need not be read, and for a premature end, tar's own message is more helpful.
    const isUnread = /^(EPIPE|ERR_STREAM_PREMATURE_CLOSE)$/.test((error as NodeJS.ErrnoException).code ?? '');
    if (!isUnread) throw new Error(`The archive could not be unpacked: ${error.message}`);
  });
  const results = await Promise.allSettled([ended, feeding]); // both, or tar would keep writing
  for (const result of results) if (result.status === 'rejected') throw result.reason;
}

async function download(archive: Archive, part: string, what: string, progress: Progress): Promise<void> {
  let tries = 0;
  while (sizeOf(part) < archive.size) {
    const before = sizeOf(part);
    let problem: unknown = new ArchiveFailure('The download is incomplete: it is smaller than its publisher says.');
    try {
      await goOn(archive, part, what, progress);
    } catch (error) {
      if (isRefused(error) || error instanceof ArchiveFailure) throw error;
      problem = error;
    }
    tries = sizeOf(part) > before ? 0 : tries + 1;
    if (tries >= TRIES) throw problem;
    if (sizeOf(part) < archive.size) await delay(AGAIN_MS, undefined, { ref: false });
  }
}

async function goOn({ url, size }: Archive, part: string, what: string, progress: Progress): Promise<void> {
  const had = sizeOf(part);
  const ended = new AbortController();
  const silence = setTimeout(() => ended.abort(new Error('The connection has stalled.')), SILENCE_MS);
  try {
    const { status, headers, body } = await httpStream(url, {
      signal: ended.signal,
      ...(had > 0 && { headers: { Range: `bytes=${had}-` } }),
    });
    const goesOn = had > 0 && status === 206 && headers['content-range']?.startsWith(`bytes ${had}-`);
    if (!goesOn && status !== 200) throw new Error(`${capital(what)} could not be downloaded (${status}).`);
    let received = goesOn ? had : 0;
    const watch = new Transform({
      transform(chunk: Buffer, _, done) {
        silence.refresh();
        received += chunk.length;
        progress(received, size);
        done(
          received > size
            ? new ArchiveFailure('The download was longer than its publisher says, so it was deleted.')
            : null,
          chunk,
        );
      },
    });
    await pipeline(body, watch, createWriteStream(part, goesOn ? { flags: 'r+', start: had } : {}));
  } finally {
    clearTimeout(silence);
    ended.abort();
  }
}

function findRoom({ size, unpacked }: Archive, folder: string, had: number, what: string): void {
  const { blocks, bavail, bsize } = statfsSync(folder);
  const needed = size - had + unpacked + SPARE_BYTES;
  if (blocks > 0 && bavail * bsize < needed)
    throw new ArchiveFailure(`There is not enough disk space for ${what}. It needs ${fileSize(needed)}.`);
}

const isRefused = (error: unknown): error is NodeJS.ErrnoException =>
  /^(ENOSPC|EDQUOT|EACCES|EPERM|EROFS)$/.test((error as NodeJS.ErrnoException).code ?? '');
const refusal = ({ code }: NodeJS.ErrnoException, folder: string, what: string): string =>
  code === 'ENOSPC' || code === 'EDQUOT'
    ? `There is not enough disk space for ${what}.`
    : `The folder ${folder} can’t be written to.`;

const sizeOf = (file: string): number => statSync(file, { throwIfNoEntry: false })?.size ?? 0;
const capital = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);

async function digest(file: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(file), hash);
  return hash.digest('hex');
}
