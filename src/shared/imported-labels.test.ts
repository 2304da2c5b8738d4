/*
 * Checks that labels lose control and format characters, get single spaces, and are cut to a limit
 * kept between 1 and 500.
 */
import { expect, test } from 'vitest';
import { cleanGroupTitle, sanitizeImportedLabel } from './imported-labels.ts';

test.each([
  [' a\u202e\u0007b \t c ', undefined, 'ab c'],
  ['abcdef', 2.7, 'ab'],
  ['x'.repeat(600), 0, 'x'.repeat(500)],
  ['x'.repeat(600), 1000, 'x'.repeat(500)],
  [7, 5, ''],
])('a label of %j, at most %s', (value, limit, label) => {
  expect(sanitizeImportedLabel(value, limit)).toBe(label);
});

test('a group always has a title', () => expect(cleanGroupTitle('\u0001')).toBe('Favorites'));
