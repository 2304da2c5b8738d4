/** The engine's patterns know "*", "?" and a backslash before either. */
export const escapePattern = (text: string): string => text.replace(/[*?\\]/g, '\\$&');

/** Source of a regular expression that matches the same addresses as the pattern. */
export function patternSource(pattern: string): string {
  const source = pattern.replace(/\\([*?\\])|[*?]|[.+^${}()|[\]\\]/g, (part, literal) =>
    literal ? `\\${literal}` : part === '*' ? '.*' : part === '?' ? '.' : `\\${part}`,
  );
  return `^${source}$`;
}
