/*
 * Passes a letter with an oversized photo through withoutPictures and compares the whole resulting
 * markup.
 */
import { expect, test } from 'vitest';
import { withoutPictures } from './pictures.ts';

test('a letter keeps its words and icons without its photos, however large', () => {
  // Four characters repeated 4,000,000 times give over 16 million, far beyond the 500,000 of
  // MOST_TEXT.
  const photo = `data:image/png;base64,${'aB3/'.repeat(4_000_000)}`;
  const letter = (src: string) => `<p>Dear "Ada",</p><img src="data:,icon"><img alt="" src="${src}"><p>Best</p>`;
  const mark = `data:,kept-${photo.length}-${photo.slice(-24)}`;
  expect(withoutPictures(letter(photo), true) === letter(mark)).toBe(true); // `toBe` would print it
});
