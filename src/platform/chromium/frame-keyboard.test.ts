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

test('an iframe regains focus even if the engine first focuses the top document', () => {
  const { told, page, other, keyboard } = setUp();
  vi.advanceTimersByTime(10_000);
  keyboard.leaves(page);
  keyboard.came(page, top);
  expect(told).toEqual([]);
  keyboard.came(other, top);
  keyboard.came(page, editor);
  vi.advanceTimersByTime(1000);
  keyboard.came(page, top);
  vi.advanceTimersByTime(100);
  expect(told).toEqual(['quib:focus-again editor']);
});

test('an iframe keeps the focus that a click has given it, even if the click is reported late', () => {
  const { told, page, other, keyboard } = setUp();
  keyboard.came(other, top);
  keyboard.came(page, top);
  keyboard.pressed(page, { id: 'form', top: false });
  keyboard.came(page, { id: 'form', top: false });
  vi.advanceTimersByTime(1000);
  expect(told).toEqual([]);
});

test('an iframe keeps the focus if the click there has also brought the page the focus, which the engine moves late', () => {
  const { told, page, other, keyboard } = setUp();
  keyboard.came(other, top);
  keyboard.pressed(page, top);
  keyboard.came(page, top);
  keyboard.pressed(page, editor);
  keyboard.came(page, editor);
  keyboard.came(page, top);
  keyboard.strayed(page, key('a'));
  vi.advanceTimersByTime(100);
  keyboard.came(page, editor);
  expect(told).toEqual(['quib:focus-again editor', 'a']);
});

test.each([
  ['the window focuses the page again', ({ keyboard, other }: Given) => keyboard.leftWindow(other)],
  ['a cross-site iframe loads', ({ page }: Given) => void (page.frameSwappedAt = performance.now())],
])('an iframe that was just clicked keeps focus even if %s', (_what, happen) => {
  const given = setUp();
  const { told, page, keyboard } = given;
  happen(given);
  keyboard.tabbed(page);
  keyboard.came(page, top);
  vi.advanceTimersByTime(100);
  expect(told, 'who leaves it by the Tab key does').toEqual([]);
  keyboard.pressed(page, editor);
  keyboard.came(page, editor);
  happen(given);
  keyboard.came(page, top);
  keyboard.came(page, editor);
  vi.advanceTimersByTime(100);
  expect(told).toEqual(['quib:focus-again editor']);
  keyboard.came(page, top);
  vi.advanceTimersByTime(100);
  expect(told, 'who goes to the top document then means it').toHaveLength(1);
});

test('text typed before an iframe regains focus is passed on to it', () => {
  const { told, page, other, keyboard } = setUp();
  keyboard.came(other, top);
  keyboard.came(page, top);
  keyboard.strayed(page, key('a'));
  vi.advanceTimersByTime(100);
  expect(told.splice(0)).toEqual(['quib:focus-again editor']);
  keyboard.came(page, editor);
  keyboard.strayed(page, key('b')); // pressed earlier, but reported by another process
  expect(told.splice(0)).toEqual(['a', 'b']);
  keyboard.came(page, top);
  keyboard.strayed(page, key('c'));
  keyboard.came(other, top);
  keyboard.came(page, top);
  expect(told).toEqual([]);
});

test('text typed in a page whose iframe never takes focus is not kept for it', () => {
  const { told, page, other, keyboard } = setUp();
  keyboard.came(other, top);
  keyboard.came(page, top);
  keyboard.strayed(page, key('a'));
  vi.advanceTimersByTime(10_000);
  keyboard.came(page, editor);
  expect(told).toEqual(['quib:focus-again editor']);
});
