/**
 * Messages as texts. Long texts in a message stand behind the rest just as they are, so that nobody on the way reads them letter
 * by letter, nor writes six letters for one that JSON does not know.
 */

const LONG = 1000;
/** Begins what stands for a long text, which follows, by its length. Short ones that begin so are given another one. */
const MARK = '~';

export function pack(message: unknown): string {
  const long: string[] = [];
  let isPlain = true;
  const head = JSON.stringify(message, (_key, value: unknown) => {
    if (typeof value !== 'string') return value;
    const isLong = value.length > LONG && value.isWellFormed(); // half a character would be lost on its way
    if (!isLong && !value.startsWith(MARK)) return value;
    isPlain = false;
    if (!isLong) return MARK + value;
    long.push(value);
    return MARK + value.length;
  });
  return isPlain ? head : `${head.length} ${head}${long.join('')}`;
}

/** Takes plain JSON of a list as well. */
export function unpack(text: string): unknown {
  if (text.startsWith('[')) return JSON.parse(text);
  const start = text.indexOf(' ') + 1;
  let at = start + Number(text.slice(0, start));
  return JSON.parse(text.slice(start, at), (_key, value: unknown) => {
    if (typeof value !== 'string' || !value.startsWith(MARK)) return value;
    if (value.startsWith(MARK, 1)) return value.slice(1);
    const from = at;
    at += Number(value.slice(1));
    return text.slice(from, at);
  });
}
