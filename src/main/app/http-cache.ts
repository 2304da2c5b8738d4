/** The size limit of the engine's page cache. The engine reads it at its start only. */
import { join } from 'node:path';
import { readJson } from '../base/files.ts';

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

/** Bytes, as the engine's switch wants them. */
export const diskCacheSizeSwitchValue = (megabytes: number): string => String(megabytes * 1048576);

const DECIMAL = /^\s*[+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?\s*$/i;
