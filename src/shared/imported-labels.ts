/** Names that come from another browser's files. */
export const UNFILED_BOOKMARK_FOLDER_ID = 'unfiled';
/** The maximum number of bookmarks that one import turns into tabs. */
export const SAVED_TAB_IMPORT_LIMIT = 10_000;

const MAX_LENGTH = 500;

/** A single line without invisible characters; empty if the value is not text. */
export function sanitizeImportedLabel(value: unknown, maxLength = MAX_LENGTH): string {
  if (typeof value !== 'string') return '';
  const limit = Math.min(MAX_LENGTH, Math.max(1, Math.floor(maxLength) || MAX_LENGTH));
  return value
    .replace(/[\p{Cc}\p{Cf}]/gu, '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, limit);
}

export const cleanGroupTitle = (value: unknown): string => sanitizeImportedLabel(value, 100) || 'Favorites';
