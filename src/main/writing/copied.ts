/** What the user has written, as it goes to the clipboard and into the notice about it. */
import type { WrittenField } from '../../shared/writing.ts';

/** In characters. */
const MOST_WORDS = 200;

/** Several fields stand below each other, with their labels. */
export function asCopied(all: WrittenField[]): { text: string; markup?: string } {
  const fields = all.filter(({ text }) => text.trim());
  const isAlone = fields.length === 1;
  const text = fields.map(({ label, text }) => (isAlone || !label ? text : `${label}: ${text}`)).join('\n');
  if (!fields.some(({ markup }) => markup)) return { text };
  const parts = fields.map(({ label, text, markup }) => {
    const own = markup ?? escape(text).replaceAll('\n', '<br>');
    return isAlone ? own : `<div>${label ? `${escape(label)}: ` : ''}${own}</div>`;
  });
  return { text, markup: parts.join('') };
}

const escape = (text: string): string =>
  text.replace(/[&<>]/g, (sign) => ({ '&': '&amp;', '<': '&lt;', '>': '&gt;' })[sign]!);

export const firstWords = (fields: WrittenField[]): string =>
  fields
    .map(({ text }) => text.slice(0, MOST_WORDS).replace(/\s+/g, ' ').trim())
    .filter(Boolean)
    .join(' · ')
    .slice(0, MOST_WORDS);
