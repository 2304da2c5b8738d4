/** Visited pages of another browser, newest first, as the history here takes them. */
import { basename } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { historySafeUrl } from '../../shared/history-url.ts';
import type { HistoryImportResult, ImportedVisit, ImportedVisits } from '../../shared/import-records.ts';
import { sanitizeImportedLabel } from '../../shared/imported-labels.ts';
import { hasColumns, readSnapshot } from './snapshot.ts';

export const CHROMIUM_HISTORY_MAX_BYTES = 256 * 1024 * 1024;
const DAY_MS = 24 * 3_600_000;
const MOST_ENTRIES = 10_000;
const MOST_ROWS = 2 * MOST_ENTRIES;
const RETENTION_MS = 90 * DAY_MS;
/** From 1601, where Chromium's timestamps start, to 1970. */
const CHROMIUM_EPOCH_OFFSET_MS = 11_644_473_600_000;

export function readChromiumHistoryImport(path: string, now: number = Date.now()): Promise<HistoryImportResult> {
  const read = (database: DatabaseSync): HistoryImportResult => {
    if (!hasColumns(database, 'urls', 'url', 'title', 'visit_count', 'last_visit_time'))
      return { ok: false, reason: 'invalid-schema' };
    const time = `last_visit_time / 1000 - ${CHROMIUM_EPOCH_OFFSET_MS}`;
    return { ok: true, format: 'chromium-history', ...readVisits(database, 'urls', 'last_visit_time', time, now) };
  };
  return readSnapshot(path, { name: 'chromium-history', most: CHROMIUM_HISTORY_MAX_BYTES }, read).catch(() => ({
    ok: false,
    reason: /^history$/i.test(basename(path)) ? 'read-failed' : 'not-history',
  }));
}

/** `column` contains the time of the last visit; `time` converts it to milliseconds since 1970. */
export function readVisits(
  database: DatabaseSync,
  table: string,
  column: string,
  time: string,
  now: number,
): ImportedVisits {
  const seen = hasColumns(database, table, 'hidden') ? 'AND ifnull(hidden, 0) = 0' : '';
  const query = database.prepare(
    `SELECT url, title, visit_count AS visits, ${time} AS at FROM ${table}
     WHERE ${column} IS NOT NULL ${seen} ORDER BY ${column} DESC LIMIT ${MOST_ROWS}`,
  );
  query.setReadBigInts(true); // the column may contain any number
  const entries: ImportedVisit[] = [];
  const known = new Set<string>();
  const counts = { rejected: 0, expired: 0, duplicates: 0, truncated: 0 };
  let rows = 0;
  for (const row of query.iterate()) {
    rows++;
    const url = typeof row.url === 'string' ? historySafeUrl(row.url) : null;
    const lastVisitedAt = Number(row.at);
    if (!url || !Number.isSafeInteger(lastVisitedAt) || lastVisitedAt <= 0) counts.rejected++;
    else if (lastVisitedAt < now - RETENTION_MS || lastVisitedAt > now + DAY_MS) counts.expired++;
    else if (known.has(url)) counts.duplicates++;
    else if (entries.length >= MOST_ENTRIES) counts.truncated++;
    else {
      known.add(url);
      const visitCount = Math.min(1_000_000, Math.max(1, Math.floor(Number(row.visits)) || 1));
      entries.push({ url, title: sanitizeImportedLabel(row.title), lastVisitedAt, visitCount });
    }
  }
  if (rows === MOST_ROWS) counts.truncated++; // there may be more visits
  return { entries, ...counts };
}
