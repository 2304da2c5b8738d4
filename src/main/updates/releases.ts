/** Finds the newest version that its publisher offers, and brings its archive. What is not signed is neither kept nor opened. */
import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream, mkdirSync, rmSync, statfsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { fileSize } from '../../shared/file-size.ts';
import { http, httpStream } from '../base/http.ts';
import { openSigned } from '../base/signed.ts';
import type { Installation } from './installation.ts';
import { compareVersions } from './version.ts';

/** One archive, as its publisher signs it. */
export type Release = {
  kind: 'release';
  version: string;
  platform: string;
  arch: string;
  /** Below the feed, or an address of its own. */
  url: string;
  size: number;
  /** What it takes on the disk. */
  unpacked: number;
  sha256: string;
};

/** Trying again soon would not help. Its message is for the user. */
export class UpdateFailure extends Error {}

export type Progress = (received: number, total: number) => void;

const MAX_FEED_BYTES = 1024 * 1024;
const TRIES = 5;
const AGAIN_MS = 1000;
/** A connection that brings nothing for so long is dropped, and the rest asked for anew. */
const SILENCE_MS = 30_000;
/** Left free for everything else. */
const SPARE_BYTES = 64 * 1024 * 1024;

export class ReleaseFeed {
  readonly address: string;
  readonly #publicKey: string;
  readonly #installation: Installation;
  readonly #running: string;

  constructor(address: string, publicKey: string, installation: Installation, running: string) {
    this.address = address;
    this.#publicKey = publicKey;
    this.#installation = installation;
    this.#running = running;
  }

  /** The newest one for this machine, or null when it is running already. */
  async newest(): Promise<Release | null> {
    const reply = await http(this.address, { maxBytes: MAX_FEED_BYTES });
    if (!reply.ok) throw new Error(`The list of updates could not be read (${reply.status}).`);
    const list = reply.json();
    if (!Array.isArray(list)) throw new Error('The list of updates cannot be understood.');
    return list
      .map((entry) => readRelease(entry, this.#publicKey))
      .filter(({ platform, arch }) => platform === process.platform && arch === process.arch)
      .filter(({ version }) => compareVersions(version, this.#running) > 0)
      .reduce<Release | null>(
        (best, one) => (best && compareVersions(best.version, one.version) >= 0 ? best : one),
        null,
      );
  }

  /** Afterwards the version can be used. What a lost connection leaves is kept for the next time. */
  async fetch(release: Release, progress: Progress): Promise<void> {
    const { version, sha256, size } = release;
    if (this.#installation.has(version)) return;
    const { versions } = this.#installation;
    const part = join(versions, `${version}-${sha256.slice(0, 16)}.part`);
    try {
      mkdirSync(versions, { recursive: true });
      findRoom(release, versions, sizeOf(part));
      await this.#download(release, part, progress);
      if (sizeOf(part) !== size || (await digest(part)) !== sha256)
        throw new UpdateFailure('The download was damaged or altered, so it was deleted.');
      await this.#installation.add(version, part).catch((error) => {
        throw isRefused(error) ? error : new UpdateFailure((error as Error).message);
      });
    } catch (error) {
      if (!isRefused(error) && !(error instanceof UpdateFailure)) throw error;
      rmSync(part, { force: true }); // it would keep the room that is missing
      throw isRefused(error) ? new UpdateFailure(refusal(error, versions)) : error;
    }
    rmSync(part, { force: true });
  }

  async #download(release: Release, part: string, progress: Progress): Promise<void> {
    for (let tries = 1; sizeOf(part) < release.size; tries++) {
      const before = sizeOf(part);
      try {
        await this.#continue(release, part, progress);
      } catch (error) {
        if (isRefused(error) || error instanceof UpdateFailure) throw error;
        if (sizeOf(part) > before) tries = 1;
        if (tries >= TRIES) throw error;
        await delay(AGAIN_MS, undefined, { ref: false });
      }
    }
  }

  async #continue({ url, size }: Release, part: string, progress: Progress): Promise<void> {
    const had = sizeOf(part);
    const ended = new AbortController();
    const silence = setTimeout(() => ended.abort(new Error('The connection brings nothing any more.')), SILENCE_MS);
    try {
      const { status, headers, body } = await httpStream(new URL(url, `${this.address}/`).href, {
        signal: ended.signal,
        ...(had > 0 && { headers: { Range: `bytes=${had}-` } }),
      });
      const goesOn = had > 0 && status === 206 && headers['content-range']?.startsWith(`bytes ${had}-`);
      if (!goesOn && status !== 200) throw new Error(`The update could not be fetched (${status}).`);
      let received = goesOn ? had : 0;
      const watch = new Transform({
        transform(chunk: Buffer, _, done) {
          silence.refresh();
          received += chunk.length;
          progress(received, size);
          done(
            received > size
              ? new UpdateFailure('The download was longer than its publisher says, so it was deleted.')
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
}

function readRelease(entry: unknown, publicKey: string): Release {
  const signed = openSigned(entry, publicKey);
  if (typeof signed === 'string') throw new UpdateFailure('The list of updates is not signed by its publisher.');
  const release = JSON.parse(signed.toString()) as Release;
  const { kind, version, url, size, unpacked, sha256 } = release;
  const isSound =
    kind === 'release' &&
    /^\d+(\.\d+){1,3}$/.test(version) && // becomes the name of a folder
    URL.parse(url, 'https://below.invalid/')?.protocol === 'https:' &&
    [size, unpacked].every((bytes) => Number.isSafeInteger(bytes) && bytes > 0) &&
    /^[0-9a-f]{64}$/.test(sha256);
  if (!isSound) throw new UpdateFailure('The list of updates cannot be understood.');
  return release;
}

function findRoom({ size, unpacked }: Release, folder: string, had: number): void {
  const { blocks, bavail, bsize } = statfsSync(folder);
  const needed = size - had + unpacked + SPARE_BYTES;
  if (blocks > 0 && bavail * bsize < needed)
    throw new UpdateFailure(`There is no room on the disk for the update. It needs ${fileSize(needed)}.`);
}

const isRefused = (error: unknown): error is NodeJS.ErrnoException =>
  /^(ENOSPC|EDQUOT|EACCES|EPERM|EROFS)$/.test((error as NodeJS.ErrnoException).code ?? '');
const refusal = ({ code }: NodeJS.ErrnoException, folder: string): string =>
  code === 'ENOSPC' || code === 'EDQUOT'
    ? 'There is no room on the disk for the update.'
    : `Nothing can be saved in the folder ${folder}.`;

const sizeOf = (file: string): number => statSync(file, { throwIfNoEntry: false })?.size ?? 0;

async function digest(file: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(file), hash);
  return hash.digest('hex');
}
