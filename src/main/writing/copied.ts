/** What the user has written, as it goes to the clipboard and into the notice about it. */
import type { WrittenField } from '../../shared/writing.ts';

/** In characters. */
const MOST_WORDS = 200;

/** Several fields stand below each other, with their labels. Those of editors are meant for screen readers, and explain their keys. */
export function asCopied(all: WrittenField[]): { text: string; markup?: string } {
  const fields = all.filter(({ text }) => text.trim());
  const isAlone = fields.length === 1;
  const text = fields
    .map(({ label, text, markup }) => (isAlone || markup || !label ? text : `${label}: ${text}`))
    .join('\n');
  if (!fields.some(({ markup }) => markup)) return { text };
  const parts = fields.map(({ label, text, markup }) => {
    if (markup) return isAlone ? markup : `<div>${markup}</div>`;
    return `<div>${label ? `${escape(label)}: ` : ''}${escape(text).replaceAll('\n', '<br>')}</div>`;
  });
  return { text, markup: parts.join('') };
}

const escape = (text: string): string =>
  text.replace(/[&<>]/g, (sign) => ({ '&': '&amp;', '<': '&lt;', '>': '&gt;' })[sign]!);

/** `lackFrom`: where the part that the page lacks begins in each text. */
export const firstWords = (fields: WrittenField[], lackFrom: number[] = []): string =>
  fields
    .map(({ text }, index) => text.slice(lackFrom[index]).slice(0, MOST_WORDS).replace(/\s+/g, ' ').trim())
    .filter(Boolean)
    .join(' · ')
    .slice(0, MOST_WORDS);
