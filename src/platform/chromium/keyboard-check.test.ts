/*
 * Tests the keyboard check with made-up windows and pages and a fake clock. `releaseKey` stands in
 * for the engine: it reports the key's number on behalf of `given.holder`, so a test chooses who
 * has the keyboard by setting that field. Actions that the check lets through put their word into
 * `told`, and `heard` takes them out, so each expectation covers what came since the last one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { KeyboardCheck } from './keyboard-check.ts';
import type { Page } from './page.ts';
import type { EngineWindows } from './windows.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A window with two pages in sight. `holder` gets the keys; it hears none while it hangs. */
function setUp() {
  const given: { holder: Page | null; hangs: boolean } = { holder: null, hangs: false };
  const frame = {
    kind: 'chrome',
    run: async () => {},
    async releaseKey(number: number) {
      // Never settles, so the check has to rely on its own time limit.
      if (given.hangs) await new Promise(() => {});
      if (given.holder) check.answered(given.holder, number);
    },
  };
  const window = { frame };
  const visited = () => ({ kind: 'guest', shown: true, window, run: async () => {} }) as unknown as Page;
  const [one, two] = [visited(), visited()];
  const check = new KeyboardCheck({ visitedIn: () => [one, two] } as unknown as EngineWindows);
  const told: string[] = [];
  const say = (word: string) => () => void told.push(word);
  /** What the check has let through by now. */
  const heard = async () => {
    // Moves no time, but lets the pending promises of the check finish.
    await vi.advanceTimersByTimeAsync(0);
    return told.splice(0);
  };
  return { given, check, one, two, say, heard };
}

test('a page next to another one gets the keyboard only if the engine gives it the keys', async () => {
  const { given, check, one, two, say, heard } = setUp();
  given.holder = one;
  check.whenHere(one, say('one'));
  check.whenHere(two, say('two'));
  check.whenTyped(two, say('key of two'));
  // Waits behind the two before it, which are dropped when the answer names the other page.
  check.inTurn(two, say('two is left'));
  expect(await heard()).toEqual(['one', 'two is left']);
  given.holder = two;
  check.whenHere(two, say('two'));
  check.whenTyped(two, say('key of two'));
  expect(await heard()).toEqual(['two', 'key of two']);
  check.whenTyped(one, say('last key of one'));
  // Longer than the 5 seconds in which last keys still count, so the engine is asked again and
  // names the other page.
  vi.advanceTimersByTime(6000);
  check.whenTyped(one, say('late key of one'));
  expect(await heard()).toEqual(['last key of one']);
});

test('a hung page holds up the keyboard only briefly, and one without our scripts does not', async () => {
  const { given, check, one, two, say, heard } = setUp();
  // No holder is set, so nobody answers, which counts in favour of the page that asked.
  check.whenHere(one, say('PDF'));
  expect(await heard()).toEqual(['PDF']);
  given.hangs = true;
  check.whenHere(two, say('two'));
  expect(await heard()).toEqual([]);
  await vi.advanceTimersByTimeAsync(2000);
  expect(await heard()).toEqual(['two']);
});
