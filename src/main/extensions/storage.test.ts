/*
 * Checks the stored area against real files in a temporary folder, and alarms against fake timers.
 * Reopening an area on the same folder shows what reached the disk.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { Alarms } from './alarms.ts';
import { localArea } from './storage.ts';

afterEach(() => vi.useRealTimers());

test("an extension's storage persists, and only real changes are reported", () => {
  const root = mkdtempSync(join(tmpdir(), 'storage-'));
  const { area, end } = localArea(root, 'a');
  expect(area.set({ a: 1, b: { c: 2 } })).toEqual({ a: { newValue: 1 }, b: { newValue: { c: 2 } } });
  // JSON.parse makes `__proto__` an own key, which an object literal would not. `a` is still 1, so
  // it is missing from the changes.
  expect(area.set(JSON.parse('{ "a": 1, "b": 3, "__proto__": 4 }'))).toEqual(
    Object.fromEntries([
      ['b', { oldValue: { c: 2 }, newValue: 3 }],
      ['__proto__', { newValue: 4 }],
    ]),
  );
  expect([area.remove(null), area.remove(['x'])]).toEqual([{}, {}]);
  end();
  expect([localArea(root, 'a').area.get(['b', 'x']), localArea(root, 'b').area.get(null)]).toEqual([{ b: 3 }, {}]);
  const file = join(root, 'a/storage-local.json');
  // A file cut off in the middle counts as empty, and the next change replaces it.
  writeFileSync(file, '{ "a": ');
  const next = localArea(root, 'a');
  expect([next.area.get(null), next.area.set({ d: 1 })]).toEqual([{}, { d: { newValue: 1 } }]);
  next.end();
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ d: 1 });
  rmSync(root, { recursive: true });
});

test.each([
  ['an invalid period', { period: 0 }, [1, 2, 3]],
  ['a delay, then a period', { delay: 0.5, period: 2 }, [0.5, 2.5]],
  ['a delay longer than timers allow', { delay: 40_000 }, []],
  ['neither', {}, [0]],
])('an alarm with %s', (_what, wish, rings) => {
  vi.useFakeTimers({ now: 0 });
  const heard: number[] = [];
  const alarms = new Alarms(() => heard.push(performance.now() / 60_000));
  alarms.create('a', 'tea', wish);
  vi.setSystemTime(-1e8); // the clock is set back
  // In 3.2 minutes, a period of 0 rings as if it were 1, and the ring after 2.5 would come at 4.5.
  // A delay of 40,000 minutes is 2.4 billion ms, above the 2,147,483,647 that setTimeout accepts.
  vi.advanceTimersByTime(3.2 * 60_000);
  expect(heard).toEqual(rings);
  alarms.end();
  vi.advanceTimersByTime(10 * 60_000);
  expect([heard, alarms.list('a')]).toEqual([rings, []]);
});
