import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Flusher } from './flusher.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('changes are sent after a short pause, or every two seconds if there is none, and retried', async () => {
  const sent: number[] = [];
  let fails = 0;
  const start = Date.now();
  const flusher = new Flusher(async () => {
    sent.push(Date.now() - start);
    if (fails-- > 0) throw new Error('no');
  });
  const during = async (work: () => Promise<unknown>) => {
    sent.length = 0;
    const since = Date.now() - start;
    await work();
    return sent.map((at) => at - since);
  };
  expect(
    await during(async () => {
      flusher.arm();
      await vi.advanceTimersByTimeAsync(5000);
    }),
  ).toEqual([600]);
  expect(
    await during(async () => {
      for (let at = 0; at < 5000; at += 100) {
        flusher.arm();
        await vi.advanceTimersByTimeAsync(100);
      }
      await vi.advanceTimersByTimeAsync(5000);
    }),
  ).toEqual([2000, 4000, 5500]);
  fails = 3;
  expect(
    await during(async () => {
      void flusher.flushNow();
      await vi.advanceTimersByTimeAsync(60_000);
    }),
  ).toEqual([0, 1000, 3000, 7000]);
  flusher.stop();
  flusher.arm();
  expect(await during(() => vi.advanceTimersByTimeAsync(60_000))).toEqual([]);
});
