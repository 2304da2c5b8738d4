import { expect, test } from 'vitest';
import { holdsPanelOpen, toCssPoint } from './drag-region-hover.ts';

test('the cursor position is converted to CSS pixels, and invalid ones are ignored', () => {
  expect(toCssPoint({ x: 100, y: 50, width: 2000, height: 1000 }, 1000, 500)).toEqual({ x: 50, y: 25 });
  for (const reply of [
    null,
    {},
    { x: 1, y: 1, width: 0, height: 5 },
    { x: Number.NaN, y: 1, width: 5, height: 5 },
    { x: '1', y: 1, width: 5, height: 5 },
  ]) {
    expect(toCssPoint(reply, 1000, 500)).toBeNull();
  }
});

const boxes = [{ left: 8, top: 8, right: 308, bottom: 692 }];
test.each([
  ['in the panel', 200, 300, true],
  ["between the panel and the window's edge", 1, 300, true],
  ['over the page', 500, 300, false],
  ['over the scroll bar on the other side', 999, 300, false],
  ['outside the window', -1, 300, false],
])('%s', (_, x, y, open) => {
  expect(holdsPanelOpen({ boxes, x, y, viewport: { width: 1000, height: 700 }, margin: 10 })).toBe(open);
});
