/** Apple's property lists as XML, as far as bookmarks need them. */
import { decodeHtml } from './html-text.ts';

export type PlistValue = string | boolean | PlistValue[] | { [key: string]: PlistValue };

const MAX_VALUES = 100_000;
const MAX_TOKENS = 4 * MAX_VALUES;
const DEEPEST = 500;
const IGNORABLE = /^(\s*$|<\?[\s\S]*\?>$|<!)/;

/** Null for anything but a valid property list. */
export function xmlPlist(source: string): PlistValue | null {
  const all = tokensOf(source);
  const start = all?.findIndex((token) => isStart(token, 'plist')) ?? -1;
  if (!all || start < 0) return null;
  const reader = new Reader(all, start + 1);
  try {
    const value = reader.value(0);
    return isEnd(reader.next(), 'plist') ? value : null;
  } catch (error) {
    if (error instanceof Unsound) return null;
    throw error;
  }
}

class Unsound extends Error {}

class Reader {
  readonly #tokens: string[];
  #at: number;
  #values = 0;

  constructor(tokens: string[], at: number) {
    this.#tokens = tokens;
    this.#at = at;
  }

  next(): string {
    while (IGNORABLE.test(this.#tokens[this.#at] ?? '<')) this.#at++;
    return this.#tokens[this.#at++] ?? '';
  }

  value(depth: number): PlistValue {
    if (++this.#values > MAX_VALUES || depth > DEEPEST) throw new Unsound();
    const token = this.next();
    if (/^<true\s*\/>$/i.test(token)) return true;
    if (/^<false\s*\/>$/i.test(token)) return false;
    const text = ['string', 'date', 'integer', 'data'].find((name) => isStart(token, name));
    if (text) return this.#text(text);
    if (isStart(token, 'array')) {
      const list: PlistValue[] = [];
      while (!this.#ends('array')) list.push(this.value(depth + 1));
      return list;
    }
    if (!isStart(token, 'dict')) throw new Unsound();
    const record = new Map<string, PlistValue>();
    while (!this.#ends('dict')) {
      if (!isStart(this.next(), 'key')) throw new Unsound();
      const key = this.#text('key');
      if (record.has(key)) throw new Unsound();
      record.set(key, this.value(depth + 1));
    }
    return Object.fromEntries(record);
  }

  #text(name: string): string {
    const token = this.#tokens[this.#at] ?? '';
    const text = token.startsWith('<') ? '' : token;
    if (text) this.#at++;
    if (!isEnd(this.#tokens[this.#at++], name)) throw new Unsound();
    return decodeHtml(text);
  }

  #ends(name: string): boolean {
    const before = this.#at;
    if (isEnd(this.next(), name)) return true;
    this.#at = before;
    return false;
  }
}

const isStart = (token: string, name: string) => new RegExp(`^<${name}(\\s[^/]*)?>$`, 'i').test(token);
const isEnd = (token = '', name: string) => new RegExp(`^</${name}\\s*>$`, 'i').test(token);

function tokensOf(source: string): string[] | null {
  const tokens: string[] = [];
  for (let at = 0; at < source.length; ) {
    const open = source.indexOf('<', at);
    if (open !== at) tokens.push(source.slice(at, open < 0 ? undefined : open));
    const close = open < 0 ? -1 : source.indexOf('>', open);
    if (close < 0) break;
    tokens.push(source.slice(open, close + 1));
    if (tokens.length > MAX_TOKENS) return null;
    at = close + 1;
  }
  return tokens;
}
