/** Which part of a file a request wants. */

/** Both ends are inclusive; null means the whole file. */
export type ParsedRange = { start: number; end: number } | 'unsatisfiable' | null;

/** Parses a single range. Headers that it doesn't understand are ignored. */
export function parseRange(header: string | undefined, total: number): ParsedRange {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '') ?? [];
  if (!first && !last) return null;
  if (!first) {
    const count = Number(last);
    if (!Number.isFinite(count) || count === 0 || total === 0) return 'unsatisfiable';
    return { start: Math.max(0, total - count), end: total - 1 };
  }
  const start = Number(first);
  if (!Number.isFinite(start)) return null;
  if (start >= total) return 'unsatisfiable';
  const end = last ? Number(last) : total - 1;
  if (!Number.isFinite(end)) return null;
  return end < start ? 'unsatisfiable' : { start, end: Math.min(end, total - 1) };
}
