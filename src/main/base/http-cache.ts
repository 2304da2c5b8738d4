/** The size limit of the engine's page cache. The engine reads it at its start only. */
import { join } from 'node:path';
import { readJson, replaceFile } from './files.ts';

export type HttpCacheSettings = { version: 1; maxCacheSizeMb: number };

export const DEFAULT_MAX_HTTP_CACHE_MB = 2048;
export const MIN_HTTP_CACHE_MB = 64;
export const MAX_HTTP_CACHE_MB = 65536;

export const httpCacheSettingsFile = (userData: string): string => join(userData, 'http-cache.json');

export function normalizeMaxHttpCacheMb(value: unknown): number {
  const size =
    typeof value === 'number' ? value : typeof value === 'string' && DECIMAL.test(value) ? Number(value) : Number.NaN;
  if (!Number.isFinite(size) || size <= 0) return DEFAULT_MAX_HTTP_CACHE_MB;
  return Math.min(MAX_HTTP_CACHE_MB, Math.max(MIN_HTTP_CACHE_MB, Math.round(size)));
}

export function readMaxHttpCacheMb(file: string): number {
  const stored = readJson(file, (value) =>
    value && typeof value === 'object' ? (value as Partial<HttpCacheSettings>) : null,
  );
  return normalizeMaxHttpCacheMb(stored?.maxCacheSizeMb);
}

/** Returns the normalized value. Rejects if the disk refuses it, so that the user can be told. */
export async function writeMaxHttpCacheMb(file: string, value: unknown): Promise<number> {
  const settings: HttpCacheSettings = { version: 1, maxCacheSizeMb: normalizeMaxHttpCacheMb(value) };
  await replaceFile(file, JSON.stringify(settings, null, 2));
  return settings.maxCacheSizeMb;
}

/** Bytes, as the engine's switch expects. It ignores anything even one byte larger (seen in 156). */
export const diskCacheSizeSwitchValue = (megabytes: number): string =>
  String(Math.min(megabytes * 1048576, 2 ** 31 - 1));

const DECIMAL = /^\s*[+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?\s*$/i;
