/** Tells requests that save what the user has written from all others: "is typing", signs of life, statistics. */
import { withLetters } from './named-letters.ts';

/** In characters. Longer texts are sent in parts, or in requests too long to be looked at. */
const LONGEST_TEXT = 100_000;
const MOST_WORDS = 100;
/** Shorter words could be anywhere. */
const LONG_WORDS = /[\p{L}\p{N}]{4,}|\p{Ideographic}{2,}/gu;
const WORDS = /[\p{L}\p{N}]+/gu;
/** Text that was encrypted or packed before it was sent. Keys and ids are shorter. */
const CODED = /(?=\S*[a-z])(?=\S*[A-Z])(?=\S*\d)[\w+/=-]{40,}/g;
const LEAST_CODED = 200;

/** `sent`: null if it could not be read. `text`: all of it; `typed`: what the user has added since it was last saved. */
export function carries(sent: string | null, text: string, typed: string): boolean {
  if (carriesAll(sent, text)) return true;
  if (!sent) return false;
  const last = typed.match(WORDS)?.at(-1); // some editors only send what has changed
  return last === undefined || plainOf(sent).match(WORDS)?.includes(last) === true;
}

/** Whether most of the text is in it, as far as that can be told. */
export function carriesAll(sent: string | null, text: string): boolean {
  return sent === null || isCoded(sent) || hasMost(sent, longWords(text));
}

/** The same for a single field in what was sent with its form, where short words count, too. */
export function carriesField(sent: string | null, text: string): boolean {
  if (sent === null) return true;
  const words = longWords(text);
  return words.length > 0 ? hasMost(sent, words) : isIn(text.match(WORDS) ?? [], plainOf(sent).match(WORDS) ?? []);
}

const longWords = (text: string): string[] =>
  text.length > LONGEST_TEXT ? [] : [...new Set(text.match(LONG_WORDS))].slice(-MOST_WORDS);

function hasMost(sent: string, words: string[]): boolean {
  const plain = plainOf(sent);
  return words.length > 0 && words.filter((word) => plain.includes(word)).length >= words.length / 2;
}

const isIn = (words: string[], all: string[]): boolean => words.every((word) => all.includes(word));

const plainOf = (sent: string): string =>
  withLetters(
    sent.replace(/\\u([\da-f]{4})|\\+./gi, (_, code) => (code ? String.fromCharCode(Number.parseInt(code, 16)) : ' ')),
  );

export const isCoded = (sent: string): boolean => (sent.match(CODED)?.join('').length ?? 0) >= LEAST_CODED;
