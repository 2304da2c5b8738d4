import { expect, test, vi } from 'vitest';
import { PassedKeys } from './passed-keys.ts';

const key = (code: string, time = 1000, location = 0) => ({
  key: { key: code, code, location, modifiers: 0, autoRepeat: false, windowsVirtualKeyCode: 0 },
  time,
});

test('keys returned by the engine do not loop, and arrive once the page has focus', async () => {
  vi.useFakeTimers();
  try {
    let hasKeyboard = false;
    const wantKeyboard = vi.fn();
    const frame: string[] = [];
    const page: string[] = [];
    const keys = new PassedKeys({
      hasKeyboard: async () => hasKeyboard,
      wantKeyboard,
      async send(_method, params) {
        const { type, code, location, timestamp } = params as Record<'type' | 'code', string> &
          Record<'location' | 'timestamp', number>;
        if (type === 'keyUp') return {};
        (hasKeyboard ? page : frame).push(code);
        if (!hasKeyboard) setTimeout(() => keys.press(key(code, timestamp * 1000, location)), 5); // the frame passes it on again
        return {};
      },
    });
    for (const [index, code] of ['a', 'b', 'a'].entries()) keys.press(key(code, 1000 + index * 2)); // as from a barcode scanner
    await vi.advanceTimersByTimeAsync(500);
    expect(frame).toEqual(['a', 'b', 'a']);
    expect(wantKeyboard).toHaveBeenCalled();
    hasKeyboard = true;
    await vi.advanceTimersByTimeAsync(100);
    expect(page).toEqual(['a', 'b', 'a']);

    hasKeyboard = false;
    keys.press(key('d'));
    await vi.advanceTimersByTimeAsync(10_000);
    hasKeyboard = true;
    await vi.advanceTimersByTimeAsync(10_000);
    expect([frame, page]).toEqual([
      ['a', 'b', 'a', 'd'],
      ['a', 'b', 'a'],
    ]);
  } finally {
    vi.useRealTimers();
  }
});
