/** Whether a word is spelled correctly, and which words may have been meant. */
import type { TypedWord } from '../../shared/guest-reports.ts';
import { words } from './words.ts';

const MOST = 5;
const LETTERS = 'abcdefghijklmnopqrstuvwxyz';
/** Endings that a word can have: "it's", "didn't". */
const ENDING = /(?:'(?:s|d|ll|m|re|ve)|n't|s')$/;
const DATES =
  `monday tuesday wednesday thursday friday saturday sunday january february march april june july august september
  october november december english`.split(/\s+/);
const SHORTENED = ["can't", "won't", "shan't", "o'clock", "ma'am", "y'all", 'ok', 'i'];
/** Added to the rank of words with two mistakes, so that all likely words with one mistake come first. */
const SECOND = 100;

/** Words that may have been meant. Null if the word is correct, as far as we know. */
export function spellingOf({ word, before, after }: TypedWord, isOwn: (word: string) => boolean): string[] | null {
  if (/\d|\p{L}\p{Lu}/u.test(word) || isWord(word) || isOwn(word) || !isEnglish(`${before} ${after}`)) return null;
  if (!/^\p{Lu}/u.test(word)) return suggestionsFor(word);
  const found = suggestionsFor(word, unlikeliest(word, /(?:^|[.!?\n])\s*$/.test(before)));
  return found.length > 0 ? found : null;
}

/**
 * The highest rank for suggestions for a capitalized word. Names aren't in the word list: most resemble some word, but seldom a common one.
 */
const unlikeliest = (name: string, isFirst: boolean): number => (!isFirst ? 25 : name.length > 6 ? SECOND + 20 : 60);

/** Whether most words of the text are English. With too few words to tell, it counts as English. */
function isEnglish(text: string): boolean {
  const others = text.match(/(?<![\p{L}\p{M}'’])\p{Ll}[\p{L}\p{M}'’]+/gu) ?? [];
  return others.length < 4 || others.filter(isWord).length > others.length / 2;
}

function isWord(text: string): boolean {
  const word = plain(text);
  return (
    words.has(word) ||
    SHORTENED.includes(word) ||
    DATES.includes(word) ||
    (ENDING.test(word) && words.has(word.replace(ENDING, '')))
  );
}

function suggestionsFor(text: string, most = Number.POSITIVE_INFINITY): string[] {
  const word = plain(text);
  const found = new Map<string, number>();
  const note = (other: string, likely: number) => {
    const rarity = words.get(other) ?? (isLongDate(other) ? 10 : undefined);
    const rank = rarity === undefined ? undefined : rarity + likely;
    if (rank !== undefined && rank < (found.get(other) ?? Number.POSITIVE_INFINITY)) found.set(other, rank);
  };
  for (const [other, likely] of oneMistake(word)) note(other, likely);
  const shortened = [word.length - 1, word.length - 2].map((at) => `${word.slice(0, at)}'${word.slice(at)}`);
  for (const other of shortened) if (isWord(other)) found.set(other, 0);
  if (found.size < MOST)
    for (const other of words.keys()) if (other[0] === word[0] && isNear(word, other)) note(other, SECOND);
  for (let at = 1; at < word.length; at++) {
    const parts = [word.slice(0, at), word.slice(at)];
    const rarity = Math.max(...parts.map((part) => words.get(part) ?? Number.POSITIVE_INFINITY));
    if (rarity <= 10) found.set(parts.join(' '), rarity + 5);
  }
  const isTitle = /^\p{Lu}/u.test(text);
  return [...found]
    .filter(([, rank]) => rank <= most)
    .sort(([, one], [, other]) => one - other)
    .slice(0, MOST)
    .map(([other]) => (isTitle ? other[0]!.toUpperCase() + other.slice(1) : other));
}

/** Names resemble the shorter ones: "Jane", "Augusta". */
const isLongDate = (word: string): boolean => word.length > 6 && DATES.includes(word);

const plain = (text: string): string => text.toLowerCase().replaceAll('’', "'");

/**
 * All strings that differ from the word by one mistake, each with how unlikely that mistake is. Swapped letters and mixed-up vowels are the
 * most common.
 */
function* oneMistake(word: string): Generator<[string, number]> {
  for (let at = 0; at <= word.length; at++) {
    const [before, letter, after] = [word.slice(0, at), word[at] ?? '', word.slice(at + 1)];
    if (letter) yield [before + after, letter === word[at - 1] ? 0 : 15];
    if (after) yield [before + after[0] + letter + after.slice(1), 0];
    for (const other of LETTERS) {
      if (letter) yield [before + other + after, isVowel(letter) && isVowel(other) ? 0 : 20];
      yield [before + other + letter + after, other === letter || other === word[at - 1] ? 0 : 10];
    }
  }
}

const isVowel = (letter: string): boolean => 'aeiouy'.includes(letter);

/** Whether the words differ by at most two changed, missing, or extra letters. */
function isNear(one: string, other: string): boolean {
  if (Math.abs(one.length - other.length) > 2 || one.length < 4) return false;
  let above = Array.from({ length: other.length + 1 }, (_, at) => at);
  for (let row = 1; row <= one.length; row++) {
    const line = [row];
    for (let at = 1; at <= other.length; at++)
      line[at] = Math.min(above[at]! + 1, line[at - 1]! + 1, above[at - 1]! + (one[row - 1] === other[at - 1] ? 0 : 1));
    if (Math.min(...line) > 2) return false;
    above = line;
  }
  return above[other.length]! <= 2;
}
