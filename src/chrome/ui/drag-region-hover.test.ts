import { expect, test } from 'vitest';
import { holdsPanelOpen, toCssPoint } from './drag-region-hover.ts';

test("the cursor is told in the page's pixels, or not at all", () => {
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
  ['in the panel', 200, 300, false, true],
  ["on the panel's last pixel", 308, 692, false, true],
  ['over the page', 500, 300, false, false],
  ['at the right edge', 986, 300, false, true],
  ['just off the right edge', 985, 300, false, false],
  ['at the top without a top bar', 500, 14, false, false],
  ['at the top with one', 500, 14, true, true],
  ['outside the window', -1, 300, false, false],
])('%s', (_, x, y, topEdge, open) => {
  expect(holdsPanelOpen({ boxes, x, y, viewport: { width: 1000, height: 700 }, edge: 14, topEdge })).toBe(open);
});
