/** Finds misspelled words in a page or in the frame, because the engine does not report the words that it marks. */
import { join } from 'node:path';
import type { TypedWord } from '../../shared/guest-reports.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { type Capability, perShell, type Shell } from '../shell/index.ts';

const MOST_OWN = 10_000;
const LONGEST = 60;

/** Words that the user has added. Those from private windows are forgotten when the program ends. */
const ownWords = perShell((shell) => new Set(readJson(file(shell), wordList) ?? []));
const file = ({ userData }: Shell): string => join(userData, 'own-words.json');
const wordList = (given: unknown): string[] | null =>
  Array.isArray(given) ? given.filter((word) => typeof word === 'string') : null;

export const spelling: Capability = {
  name: 'spelling',
  commands: {
    'spell-add-word'({ shell, isPrivate }, { word }) {
      const own = ownWords.of(shell);
      if (typeof word !== 'string' || !word || word.length > LONGEST || own.size >= MOST_OWN) return { ok: false };
      if (!isPrivate) writeJsonAtomic(file(shell), [...(readJson(file(shell), wordList) ?? []), word]);
      own.add(word);
      return { ok: true };
    },
  },
};

/** An empty `misspelledWord` means that no word is wrong. */
export type Misspelled = { misspelledWord: string; dictionarySuggestions: string[] };

export async function misspelled(shell: Shell, typed: TypedWord | null): Promise<Misspelled> {
  if (typed && typed.word.length <= LONGEST) {
    const { spellingOf } = await import('./suggest.ts'); // loads 80,000 words, so only on demand
    const found = spellingOf(typed, (word) => ownWords.of(shell).has(word));
    if (found) return { misspelledWord: typed.word, dictionarySuggestions: found };
  }
  return { misspelledWord: '', dictionarySuggestions: [] };
}
