import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FrameKeyboard } from './frame-keyboard.ts';

const top = { id: 'top', top: true };
const editor = { id: 'editor', top: false };
const key = (letter: string) => ({
  key: { key: letter, code: letter, location: 0, modifiers: 0, autoRepeat: false, windowsVirtualKeyCode: 0 },
  time: 0,
});

function setUp() {
  const told: string[] = [];
  const page = {
    frameSwappedAt: Number.NEGATIVE_INFINITY,
    sendTo: (frame: string, channel: string) => void told.push(`${channel} ${frame}`),
    press: (typed: ReturnType<typeof key>) => void told.push(typed.key.key),
  };
  const other = { ...page, sendTo: vi.fn(), press: vi.fn() };
  const keyboard = new FrameKeyboard();
  keyboard.came(page, top);
  keyboard.pressed(page, editor);
  keyboard.came(page, editor);
  return { told, page, other, keyboard };
}

type Given = ReturnType<typeof setUp>;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a frame gets the keyboard back though the engine takes it through the top document, late, and also on the way out', () => {
  const { told, page, other, keyboard } = setUp();
  vi.advanceTimersByTime(10_000);
  keyboard.leaves(page);
  keyboard.came(page, top);
  expect(told).toEqual([]);
  keyboard.came(other, top);
  keyboard.came(page, editor);
  vi.advanceTimersByTime(1000);
  keyboard.came(page, top);
  expect(told).toEqual(['quib:focus-again editor']);
});

test.each([
  ['the window gives it to the page once more', ({ keyboard, other }: Given) => keyboard.leftWindow(other)],
  ["another site's frame arrives there", ({ page }: Given) => void (page.frameSwappedAt = performance.now())],
])('a frame in which somebody has just pressed keeps the keyboard though %s', (_what, happen) => {
  const given = setUp();
  const { told, page, keyboard } = given;
  happen(given);
  keyboard.tabbed(page);
  keyboard.came(page, top);
  expect(told, 'who leaves it by the Tab key does').toEqual([]);
  keyboard.pressed(page, editor);
  keyboard.came(page, editor);
  happen(given);
  keyboard.came(page, top);
  keyboard.came(page, editor);
  expect(told).toEqual(['quib:focus-again editor']);
  keyboard.came(page, top);
  expect(told, 'who goes to the top document then means it').toHaveLength(1);
});

test('what is typed before the frame has the keyboard again is given to it; who goes to the top document then stays there', () => {
  const { told, page, other, keyboard } = setUp();
  keyboard.came(other, top);
  keyboard.came(page, top);
  keyboard.strayed(page, key('a'));
  expect(told.splice(0)).toEqual(['quib:focus-again editor']);
  keyboard.came(page, editor);
  keyboard.strayed(page, key('b')); // pressed before, but told by another process
  expect(told.splice(0)).toEqual(['a', 'b']);
  keyboard.came(page, top);
  keyboard.strayed(page, key('c'));
  keyboard.came(other, top);
  keyboard.came(page, top);
  expect(told).toEqual([]);
});

test('what is typed in a page whose frame does not take the keyboard is not kept for it', () => {
  const { told, page, other, keyboard } = setUp();
  keyboard.came(other, top);
  keyboard.came(page, top);
  keyboard.strayed(page, key('a'));
  vi.advanceTimersByTime(10_000);
  keyboard.came(page, editor);
  expect(told).toEqual(['quib:focus-again editor']);
});
