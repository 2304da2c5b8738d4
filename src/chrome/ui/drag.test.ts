// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canStartDrag, trackPress } from './drag.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  ['mouse', 4, 0, false],
  ['mouse', 5, 0, true],
  ['touch', 20, 200, false],
  ['touch', 20, 300, true],
  ['pen', 13, 900, false],
])('a %s moved by %i px after %i ms', (pointerType, dx, heldMs, starts) =>
  expect(canStartDrag({ pointerType, dx, dy: 0, heldMs })).toBe(starts),
);

/** Simulates the steps of a touch, and returns what a list receives. */
function touch(...steps: [wait: number, event: string, x: number][]): string[] {
  const heard: string[] = [];
  const event = (type: string, x: number) =>
    new PointerEvent(type, { pointerType: 'touch', pointerId: 1, clientX: x, clientY: 0 });
  trackPress(event('pointerdown', 0), {
    onStart: () => heard.push('drag'),
    onMove: () => {},
    onEnd: (cancelled) => heard.push(cancelled ? 'cancelled' : 'drop'),
    onTap: () => heard.push('tap'),
    onLongPress: () => heard.push('menu'),
  });
  for (const [wait, type, x] of steps) {
    vi.advanceTimersByTime(wait);
    dispatchEvent(event(type, x));
  }
  expect(document.querySelector('.drag-sheet')).toBeNull();
  return heard;
}

test('touch is recognized as a tap, long press, drag, scroll, or cancellation', () => {
  expect(touch([80, 'pointerup', 0])).toEqual(['tap']);
  expect(touch([510, 'pointerup', 2])).toEqual(['menu']);
  expect(touch([320, 'pointermove', 20], [50, 'pointerup', 40])).toEqual(['drag', 'drop']);
  expect(touch([50, 'pointermove', 20], [10, 'pointercancel', 20])).toEqual([]);
  expect(touch([320, 'pointermove', 20], [50, 'pointercancel', 40])).toEqual(['drag', 'cancelled']);
});
