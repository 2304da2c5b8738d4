/*
 * Checks how saved windows come back: where they are placed on the displays present now, which
 * stored layouts can be read, and which tabs a reopened window still gets. The cases call the
 * functions directly with plain objects, so no real window or display is needed.
 */
import { expect, test } from 'vitest';
import { resolveClosedWindow } from '../windows/closed-windows.ts';
import { decodeWindowStates, restoreWindowPlacement, sanitizeWindowViewState, type WinState } from './window-state.ts';

const screen = (id: string, x: number, width = 1920, height = 1080, primary = false) => ({
  id,
  workArea: { x, y: 0, width, height },
  scaleFactor: 1,
  primary,
});
const main = screen('1', 0, 1920, 1080, true);
const gone = { id: '9', workArea: { x: 1920, y: 0, width: 3840, height: 2160 }, scaleFactor: 2 };

// The second case scales by the ratio of the work areas: x is (2880 - 1920) / 3840 = 1/4 of the
// old width, so 480 of 1920, and the width 1600 is halved to 800. The third centers: (1920 - 800)
// / 2 = 560.
test.each<[string, WinState, object]>([
  [
    'stays where it was',
    { x: 2000, y: 50, width: 800, height: 600, display: screen('2', 1920) },
    { x: 2000, y: 50, width: 800, height: 600 },
  ],
  [
    'moves over from a disconnected display, in proportion',
    { x: 2880, y: 1080, width: 1600, height: 1000, display: gone },
    { x: 480, y: 540, width: 800, height: 500 },
  ],
  ['is centered if it would be off screen', { x: -9000, y: 0, width: 800, height: 600 }, { x: 560, y: 240 }],
  ['shrinks to fit the work area', { x: 10, y: 10, width: 16384, height: 900 }, { x: 0, y: 10, width: 1920 }],
])('a window %s', (name, state, expected) => {
  // The displays depend on how the case's name begins, so renaming the first case would take away
  // its second display.
  const displays = name.startsWith('stays') ? [main, screen('2', 1920)] : [main];
  expect(restoreWindowPlacement(state, displays)).toMatchObject(expected);
});

test('layouts of all versions are read, and a damaged window affects only itself', () => {
  const good = {
    id: 'w1',
    width: 800,
    height: 600,
    view: {
      panel: { kind: 'no panel', pos: 'left', size: 1 },
      sidebar: { side: 'left', mode: 'full', autohide: false, width: 100 },
    },
  };
  // The window 300 wide and the null are dropped. The good one stays, with its sidebar raised from
  // 100 to 220 and its unknown panel left out.
  expect(decodeWindowStates({ version: 4, windows: [{ width: 300, height: 600 }, null, good] })).toEqual([
    {
      id: 'w1',
      width: 800,
      height: 600,
      maximized: false,
      view: { sidebar: { side: 'left', mode: 'full', autohide: false, width: 220 } },
    },
  ]);
  expect(decodeWindowStates({ x: 1, y: 2, width: 800, height: 600 })).toHaveLength(1);
  expect(decodeWindowStates({ version: 5, windows: [good] })).toEqual([]);
  expect(sanitizeWindowViewState({ panel: null, activeTabId: 'x'.repeat(201) })).toEqual({ panel: null });
});

// If the active tab t3 is gone, the last tab still visible takes over, and if none is left, one
// from the dock.
test.each([
  [['t2', 't3'], ['t1', 't2', 't3'], { visibleTabIds: ['t2', 't3'], missingTabs: 0, view: { activeTabId: 't3' } }],
  [['t2', 't3'], ['t1', 't2'], { visibleTabIds: ['t2'], missingTabs: 1, view: { activeTabId: 't2' } }],
  [['t2', 't3'], ['t1'], { visibleTabIds: [], missingTabs: 2, view: { activeTabId: 't1' } }],
])('reopening a window with %j restores the tabs that are still in %j', (tabIds, dock, expected) => {
  expect(resolveClosedWindow({ id: 'w', tabIds, view: { activeTabId: 't3' }, closedAt: 0 }, dock)).toEqual(expected);
});
