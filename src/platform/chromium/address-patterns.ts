/** The engine's patterns know "*", "?" and a backslash before either. */
export const escapePattern = (text: string): string => text.replace(/[*?\\]/g, '\\$&');

/** Source of the regular expression that means the same. */
export function patternSource(pattern: string): string {
  const source = pattern.replace(/\\([*?\\])|[*?]|[.+^${}()|[\]\\]/g, (part, literal) =>
    literal ? `\\${literal}` : part === '*' ? '.*' : part === '?' ? '.' : `\\${part}`,
  );
  return `^${source}$`;
}
