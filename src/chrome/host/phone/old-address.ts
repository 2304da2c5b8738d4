/**
 * What the page stored under the address that it had in an older version of the app. The app reads it and passes it on. It is taken over
 * once, key by key, and never replaces anything newer.
 */
type Keys = Pick<Storage, 'getItem' | 'setItem'>;
export type OriginMigrationResult = {
  applied: string[];
  skipped: null | 'already-migrated' | 'malformed-payload' | 'no-payload';
  rejected: string[];
};

export const ORIGIN_MIGRATION_MARKER = 'quib.originMigrated.v1';
export const ORIGIN_MIGRATION_KEYS: ReadonlySet<string> = new Set([
  'quib.chat.conversations.v1',
  'quib.pwaVerdicts.v1',
  'quib.pwaExclusions.v1',
  'quib-bookmarks-to-tab-groups-v1',
  'reader.font',
  'reader.width',
  'reader.face',
  'reader.theme',
  'reader.voice',
]);
const MOST_OF_ONE = 128 * 1024;
const MOST_OF_ALL = 512 * 1024;

export function originMigrationDone(storage: Keys): boolean {
  try {
    return storage.getItem(ORIGIN_MIGRATION_MARKER) !== null;
  } catch {
    return true; // unreadable storage can't be written either
  }
}

export function applyOriginMigration(storage: Keys, payload: unknown): OriginMigrationResult {
  const result: OriginMigrationResult = { applied: [], skipped: null, rejected: [] };
  if (originMigrationDone(storage)) return { ...result, skipped: 'already-migrated' };
  const entries = parsePayload(payload);
  let total = 0;
  for (const [key, value] of entries ?? []) {
    const fits =
      ORIGIN_MIGRATION_KEYS.has(key) &&
      typeof value === 'string' &&
      value.length <= MOST_OF_ONE &&
      total + value.length <= MOST_OF_ALL;
    try {
      if (!fits) result.rejected.push(key);
      else if (storage.getItem(key) === null) {
        storage.setItem(key, value);
        total += value.length;
        result.applied.push(key);
      }
    } catch {
      result.rejected.push(key);
    }
  }
  // Notify the app last, so that it hands over everything again if it ends before that.
  try {
    storage.setItem(ORIGIN_MIGRATION_MARKER, String(Date.now()));
  } catch {}
  return { ...result, skipped: entries ? (entries.length > 0 ? null : 'no-payload') : 'malformed-payload' };
}

/** The entries of a record, or of one given as text. A missing value counts as an empty record; null for anything else. */
function parsePayload(payload: unknown): [string, unknown][] | null {
  try {
    const value = typeof payload === 'string' && payload ? JSON.parse(payload) : payload || {};
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? Object.entries(value) : null;
  } catch {
    return null;
  }
}
