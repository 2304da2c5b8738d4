/** In characters. Nobody misses less, and shorter text could occur anywhere. */
export const FORM_TEXT = 12;

/** Notes and drafts that the page has saved locally are not lost. The longest line stands for all. */
export function isInStorage(lines: string[]): boolean {
  const text = lines.reduce((long, line) => (line.length > long.length ? line : long), '');
  if (text.length < FORM_TEXT) return false;
  const quoted = JSON.stringify(text).slice(1, -1);
  try {
    return Object.values<string>(localStorage).some((value) => value.includes(quoted) || value.includes(text));
  } catch {
    return false; // the page has no access to storage
  }
}
