/** An account's finished downloads in its "download-history.json". Files that were moved or deleted since drop out. */
import { lstatSync } from 'node:fs';
import { isAbsolute, relative, resolve } from 'node:path';
import { z } from 'zod';
import type { DownloadRecord } from '../../shared/records.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { HISTORY_LIMIT } from './identity-downloads.ts';
import { sanitizeDownloadFilename } from '../base/file-name.ts';

const FILE_LIMIT = 512 * 1024;
const RETENTION_MS = 90 * 24 * 60 * 60 * 1000;
const FUTURE_SKEW_MS = 5 * 60 * 1000;
const PATH_LIMIT = 2048;

const count = z.int().min(0);
const entry = z
  .object({
    name: z.string().refine((name) => name === sanitizeDownloadFilename(name)),
    path: z.string().max(PATH_LIMIT).default(''),
    received: count,
    total: count,
    state: z.enum(['completed', 'failed']),
    reason: z.string().max(200).optional(),
    startedAt: count,
    finishedAt: count,
  })
  .refine(({ startedAt, finishedAt }) => finishedAt >= startedAt);

export class ProfileDownloadHistory {
  readonly #file: string;
  readonly #folder: string;
  readonly #now: () => number;

  constructor(file: string, downloadsFolder: string, { now = Date.now } = {}) {
    this.#file = file;
    this.#folder = downloadsFolder;
    this.#now = now;
  }

  load(): Omit<DownloadRecord, 'id'>[] {
    return (
      readJson(this.#file, (value) => {
        const { version, records } = (value ?? {}) as { version?: unknown; records?: unknown };
        return version === 1 && Array.isArray(records)
          ? this.#sound(records).filter(({ finishedAt }) => finishedAt <= this.#now() + FUTURE_SKEW_MS)
          : [];
      }) ?? []
    );
  }

  /** False if nothing was written; the earlier file is unchanged. */
  save(records: DownloadRecord[]): boolean {
    const stored = { version: 1, records: this.#sound(records) };
    if (Buffer.byteLength(JSON.stringify(stored)) > FILE_LIMIT) return false;
    writeJsonAtomic(this.#file, stored, { secret: true });
    return true;
  }

  #sound(records: unknown[]): z.infer<typeof entry>[] {
    return records.slice(-HISTORY_LIMIT).flatMap((record) => {
      const { data } = entry.safeParse(record);
      if (!data || data.finishedAt < this.#now() - RETENTION_MS) return [];
      if (data.state === 'failed') return [{ ...data, path: '' }];
      const path = safeCompletedPath(data.path, this.#folder);
      return path ? [{ ...data, path }] : [];
    });
  }
}

/** A regular file inside the folder, or null: a manipulated history must not make "Open" show anything else. */
export function safeCompletedPath(path: string, folder: string): string | null {
  if (!path || path.length > PATH_LIMIT || !isAbsolute(path)) return null;
  const full = resolve(path);
  const inside = relative(resolve(folder), full);
  if (!inside || inside.startsWith('..') || isAbsolute(inside)) return null;
  return lstatSync(full, { throwIfNoEntry: false })?.isFile() ? full : null;
}
