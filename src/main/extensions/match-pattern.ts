/** The patterns by which a manifest names pages: "https://*.example.org/mail/*". They reach http and https pages only. */

/** The engine knows files of this machine and the pages of extensions by names that end so, and no site can have such a name. */
const OURS = '[^/?#]*\\.invalid(?:[:/?#]|$)';

/** Source of the regular expression for whole addresses; null for what is no pattern, or can match no page. */
export function matchSource(pattern: string): string | null {
  const whole = pattern === '<all_urls>' ? '*://*/*' : pattern;
  const [, scheme, named = '', path = ''] = /^(\*|https?):\/\/([^/]+)(\/.*)$/s.exec(whole) ?? [];
  if (!scheme || /[?#]/.test(path)) return null; // only the path itself is looked at
  const suffix = named.replace(/^\*\./, '');
  if (named !== '*' && (suffix.includes('*') || /:\d*$/.test(suffix))) return null;
  const host =
    named === '*' ? '[^/?#@]+' : `${named === suffix ? '' : '(?:[^/?#@]+\\.)?'}${escape(suffix.toLowerCase())}`;
  const rest = path.split('*').map(escape).join('[^?#]*');
  return `^${scheme === '*' ? 'https?' : scheme}://(?!${OURS})(?:[^/?#@]*@)?${host}(?::\\d+)?${rest}(?:[?#].*)?$`;
}

/** One expression for all patterns. When none of them can match, it matches nothing. */
export function anySource(patterns: readonly string[]): string {
  const sources = patterns.map(matchSource).filter((source) => source !== null);
  return sources.length > 0 ? sources.join('|') : '(?!)';
}

export function anyMatch(patterns: readonly string[], url: string): boolean {
  const { href } = URL.parse(url) ?? {};
  return href !== undefined && new RegExp(anySource(patterns), 's').test(href);
}

const escape = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
