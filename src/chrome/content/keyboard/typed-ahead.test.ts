// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { letterKey } from '../../../shared/page-key.ts';
import { dropTyped, isTooLate } from './typed-ahead.ts';

afterEach(() => void vi.restoreAllMocks());

test('setting the clock back does not discard letters typed later', () => {
  vi.spyOn(performance, 'now').mockReturnValue(5000);
  const clock = vi.spyOn(Date, 'now');
  const isDropped = (time: number) => isTooLate({ key: letterKey('a'), time });
  const closed = performance.timeOrigin + 5000;
  clock.mockReturnValue(closed);
  dropTyped(closed);
  expect(isDropped(closed - 10)).toBe(true);

  const setBack = closed - 3_600_000;
  clock.mockReturnValue(setBack);
  expect(isDropped(setBack)).toBe(false);
  dropTyped(setBack);
  expect(isDropped(setBack - 10)).toBe(true);
});
