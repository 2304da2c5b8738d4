import { expect, test } from 'vitest';
import { placeAside } from './small-window.ts';

test.each([
  ['on the screen', { x: 100, y: 50 }, [656, 400]],
  ['beyond the right edge', { x: 900, y: 300 }, [956, 650]],
  ['beyond the left and bottom edges', { x: -900, y: 850 }, [0, 676]],
])('a dialog at the right of a window %s stays on screen', (_, place, wanted) => {
  const screen = { x: 0, y: 0, width: 1400, height: 900 };
  const { x, y } = placeAside({ ...place, width: 1000, height: 700 }, screen, { width: 420, height: 200 });
  expect([x, y]).toEqual(wanted);
});
