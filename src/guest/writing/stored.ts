/** In characters. Nobody misses less, and shorter text could occur anywhere. */
export const FORM_TEXT = 12;

/** Notes and drafts that the page has saved locally are not lost. The longest line stands for all. */
export function isInStorage(lines: string[]): boolean {
  const text = lines.reduce((long, line) => (line.length > long.length ? line : long), '');
  if (text.length < FORM_TEXT) return false;
  const quoted = JSON.stringify(text).slice(1, -1);
  return stored().some((value) => value.includes(quoted) || value.includes(text));
}

/** For what was in a field: even short text hardly occurs elsewhere as a value of its own. */
export const isValueInStorage = (text: string): boolean =>
  isInStorage([text]) || stored().some((value) => value === text || value.includes(JSON.stringify(text)));

function stored(): string[] {
  try {
    return Object.values<string>(localStorage);
  } catch {
    return []; // the page has no access to storage
  }
}
