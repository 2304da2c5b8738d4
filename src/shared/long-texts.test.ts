/*
 * Sends awkward texts through `pack` and back, including lone surrogates and leading marks.
 */
import { expect, test } from 'vitest';
import { pack, unpack } from './long-texts.ts';

test('messages survive packing, whatever text they contain', () => {
  const every = String.fromCharCode(...Array.from({ length: 256 }, (_, code) => code)).repeat(8);
  const message = [
    'event',
    { b: every, 7: '~7', a: ['~~', '~', `~${every}`, null, 1, 'short'] },
    `\ud800${every}`,
    `~\udc00${every}`,
    '🌍'.repeat(999),
  ];
  expect(unpack(pack(message))).toEqual(message);
  expect(unpack(JSON.stringify(message))).toEqual(message);
  // The head `~["~100000"]` has 12 characters, so the result has 3 + 12 + 100,000.
  expect(pack(['\0'.repeat(100_000)]).length).toBeLessThan(100_020);
});
