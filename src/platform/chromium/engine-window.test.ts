/*
 * Runs EngineWindow against a fake engine, a send function that answers reads from a local
 * variable and applies or refuses each change of bounds. Both windows are placed while hidden and
 * then shown. What follows runs in promises nobody awaits, so the tests poll for it.
 */
import { expect, test } from 'vitest';
import { type Connection, type Fields, StillMinimized } from './connection.ts';
import { EngineWindow } from './engine-window.ts';
import type { Page } from './page.ts';

test('a window that should open maximized is maximized as soon as the desktop has shown it', async () => {
  let windowState = 'minimized';
  const asked: string[] = [];
  const send = async (method: string, { bounds }: Fields) => {
    if (method !== 'Browser.setWindowBounds') return { windowId: 1, bounds: { windowState } };
    asked.push(bounds.windowState);
    if (bounds.windowState === 'normal') return {}; // the desktop takes its time
    if (windowState === 'minimized') throw new StillMinimized();
    windowState = bounds.windowState;
    return {};
  };
  const place = { x: 0, y: 0, width: 900, height: 600 };
  const window = new EngineWindow(1, 'shell', place, () => ({ target: null }) as Page);
  // Without a connection yet, the request waits in #wanted until show().
  window.maximize();
  await window.placed({ send } as unknown as Connection, '', {}, place);
  window.show();
  await expect.poll(() => asked).toEqual(['normal', 'maximized']);
  // The next refresh finds the window no longer minimized and repeats the refused request, hence
  // the third entry below.
  windowState = 'normal';
  await expect.poll(() => window.maximized).toBe(true);
  expect(asked).toEqual(['normal', 'maximized', 'maximized']);
});

test('a window does not stay maximized because the last one was, perhaps before a crash', async () => {
  const place = { x: 40, y: 20, width: 900, height: 600 };
  let bounds: Fields = { left: 0, top: 0, width: 1920, height: 1080, windowState: 'minimized' };
  const send = async (method: string, { bounds: asked }: Fields) => {
    if (method !== 'Browser.setWindowBounds') return { windowId: 1, bounds };
    // Restoring brings back the last window's state, so refresh() sees it maximized and calls
    // shrink().
    if (asked.windowState === 'normal' && bounds.windowState === 'minimized')
      bounds = { ...bounds, windowState: 'maximized' };
    else bounds = { ...bounds, ...asked };
    return {};
  };
  const window = new EngineWindow(1, 'shell', place, () => ({ target: null }) as Page);
  await window.placed({ send } as unknown as Connection, '', {}, place);
  window.show();
  // placed() has read 1920 by 1080, so this holds only after shrink().
  await expect.poll(() => window.bounds).toEqual(place);
  expect(window.maximized).toBe(false);
});
