/** The patterns by which a manifest names pages: "https://*.example.org/mail/*". They reach http and https pages only. */

/** The engine uses host names with this ending for local files and extension pages. No site can have such a name. */
const OURS = '[^/?#]*\\.invalid(?:[:/?#]|$)';

/** Regular expression source for whole URLs; null if the pattern is invalid or can't match any page. */
export function matchSource(pattern: string): string | null {
  const whole = pattern === '<all_urls>' ? '*://*/*' : pattern;
  const [, scheme, named = '', path = ''] = /^(\*|https?):\/\/([^/]+)(\/.*)$/s.exec(whole) ?? [];
  if (!scheme || /[?#]/.test(path)) return null; // only the path itself is matched
  const suffix = named.replace(/^\*\./, '');
  if (named !== '*' && (suffix.includes('*') || /:\d*$/.test(suffix))) return null;
  const host =
    named === '*' ? '[^/?#@]+' : `${named === suffix ? '' : '(?:[^/?#@]+\\.)?'}${escape(suffix.toLowerCase())}`;
  const rest = path.split('*').map(escape).join('[^?#]*');
  return `^${scheme === '*' ? 'https?' : scheme}://(?!${OURS})(?:[^/?#@]*@)?${host}(?::\\d+)?${rest}(?:[?#].*)?$`;
}

/** One expression for all patterns. If none of them can match, it matches nothing. */
export function anySource(patterns: readonly string[]): string {
  const sources = patterns.map(matchSource).filter((source) => source !== null);
  return sources.length > 0 ? sources.join('|') : '(?!)';
}

export function anyMatch(patterns: readonly string[], url: string): boolean {
  const { href } = URL.parse(url) ?? {};
  return href !== undefined && new RegExp(anySource(patterns), 's').test(href);
}

const escape = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
