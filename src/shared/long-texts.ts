/**
 * Messages as text. Long texts in a message are appended unchanged, so that nobody along the way reads them character by character, or
 * writes six characters for one that JSON does not know.
 */

const LONG = 1000;
/**
 * Followed by a length, it replaces a long text, which is appended at the end. A short text that starts with this character gets a second
 * one.
 */
const MARK = '~';

export function pack(message: unknown): string {
  const long: string[] = [];
  const head = takeApart(message, (text) => void long.push(text));
  return head.startsWith(MARK) ? `${head.length} ${head}${long.join('')}` : head;
}

/** Also accepts a list as plain JSON. */
export function unpack(text: string): unknown {
  if (text.startsWith('[')) return JSON.parse(text);
  const start = text.indexOf(' ') + 1;
  let at = start + Number(text.slice(0, start));
  return putTogether(text.slice(start, at), (length) => text.slice(at, (at += length)));
}

const { apply } = Reflect;
const { parse, stringify } = JSON;
const { isWellFormed, slice } = String.prototype;
const withoutMark = (text: string): string => apply(slice, text, [1]);

// These also run in a page's own world, so they read nothing that the page could have replaced.

/** Passes the long texts of a message to `keep`, in order. What remains is plain JSON if nothing was replaced. */
export function takeApart(message: unknown, keep: (text: string) => void): string {
  let isPlain = true;
  const head = stringify(message, (_key, value: unknown) => {
    if (typeof value !== 'string') return value;
    const isLong = value.length > LONG && apply(isWellFormed, value, []); // half a character would be lost in transit
    if (!isLong && value[0] !== MARK) return value;
    isPlain = false;
    if (!isLong) return MARK + value;
    keep(value);
    return MARK + value.length;
  });
  return isPlain ? head : MARK + head;
}

export function putTogether(head: string, next: (length: number) => string): unknown {
  if (head[0] !== MARK) return parse(head);
  return parse(withoutMark(head), (_key, value: unknown) => {
    if (typeof value !== 'string' || value === '' || value[0] !== MARK) return value;
    const rest = withoutMark(value);
    return rest[0] === MARK ? rest : next(+rest);
  });
}
