import { expect, test } from 'vitest';
import { nearestScrollDelta, sentence, splitSegments } from './text-map.ts';

test('long text is split at sentence ends where possible, and nothing is lost', () => {
  const blank = (at: number[], length: number, mark = ' ') => {
    const text = [...'x'.repeat(length)];
    for (const place of at) text.splice(place, mark.length, ...mark);
    return text.join('');
  };
  const early = `${'x'.repeat(300)}. ${'x'.repeat(348)} ${'x'.repeat(300)}`;
  for (const [text, lengths] of [
    ['short', [5]],
    ['x'.repeat(1500), [700, 700, 100]],
    [early, [651, 300]],
    [`${blank([], 400)}. ${'x'.repeat(198)}; ${'x'.repeat(300)}`, [402, 500]],
  ] as const) {
    const segments = splitSegments(text);
    expect(segments.map(({ length }) => length)).toEqual(lengths);
    expect(segments.join('')).toBe(text);
  }
});

test('each position belongs to exactly one sentence, including the space before it', () => {
  expect(sentence('One. Two three. Four', 8)).toEqual([4, 15]);
  expect(sentence('One. Two three. Four', 19)).toEqual([15, 20]);
});

test('the article scrolls only as far as the current sentence needs', () => {
  const view = { top: 100, bottom: 500 };
  for (const [top, bottom, delta] of [
    [520, 540, 48],
    [90, 110, -18],
    [150, 650, 0],
    [495, 945, 387],
    [200, 220, 0],
  ] as const)
    expect(nearestScrollDelta({ top, bottom }, view)).toBe(delta);
});
