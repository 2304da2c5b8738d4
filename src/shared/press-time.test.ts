/*
 * Simulates sleep by moving the mocked wall clock while the document's own clock stands still.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { sharedTime } from './press-time.ts';

afterEach(() => void vi.restoreAllMocks());

test('after sleep, old documents report the same press times as new ones', () => {
  const { timeOrigin } = performance;
  vi.spyOn(performance, 'now').mockReturnValue(5000);
  const clock = vi.spyOn(Date, 'now');
  // Order matters because the offset persists between calls: 3,600,001 is within 5 ms of it, so
  // 3,600,000 stays.
  const told = [0, 2, 3_600_000, 3_600_001, 0].map((slept) => {
    clock.mockReturnValue(timeOrigin + 5000 + slept);
    return Math.round(sharedTime(4000) - timeOrigin - 4000);
  });
  expect(told, 'small differences put no letter before another').toEqual([0, 0, 3_600_000, 3_600_000, 0]);
});
