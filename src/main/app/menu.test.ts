import { expect, test, vi } from 'vitest';
import type { Platform, Window } from '../../platform/index.ts';
import type { Shell } from '../shell/context.ts';
import type { Launch } from './launch.ts';
import { Menu } from './menu.ts';
import { buildMenuTemplate } from './menu-template.ts';

function setup(identity = {}) {
  const calls: unknown[][] = [];
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void calls.push([name, ...args]);
  const window = () =>
    ({
      destroyed: false,
      fullscreen: true,
      maximized: true,
      close: note('close'),
      setFullscreen: note('fullscreen'),
      unmaximize: note('unmaximize'),
      contents: { send: note('send'), setZoom: note('zoom'), edit: async (command: string) => note('edit')(command) },
    }) as unknown as Window;
  const focused = window();
  const shell = {
    platform: { contents: { all: () => [] } },
    windows: { identityOf: (win: Window | null) => (win ? identity : null), activeBrowser: () => null },
  } as unknown as Shell;
  const launch = { openNewBrowserShell: note('new'), openPrivateBrowserShell: note('private') } as unknown as Launch;
  return {
    menu: new Menu({ windows: { focused: () => focused } } as unknown as Platform, shell, launch),
    calls,
    other: window(),
  };
}

test.each<[string, object, unknown[][]]>([
  ['file.newWindow', { privateSessionId: 'p' }, [['new', { privateSessionId: 'p' }]]],
  ['file.newWindow', { profileId: 'a-1' }, [['new', { profileId: 'a-1' }]]],
  ['file.newPrivateWindow', { profileId: 'a-1' }, [['private', 'a-1']]],
  ['file.openProfile', {}, [['send', 'vantle:state', { ui: { quibMenu: true } }]]],
  ['view.openTaskManager', {}, [['send', 'menu-action', 'toggleTaskManager']]],
  ['view.toggleFullScreen', {}, [['fullscreen', false]]],
  ['help.checkForUpdates', {}, [['send', 'vantle:toast', expect.objectContaining({ title: 'Not available yet' })]]],
])('%s in a window of %j', (id, identity, expected) => {
  const { menu, calls } = setup(identity);
  menu.runMenuAction(id);
  expect(calls).toEqual(expected);
});

test('the window in front is closed, wherever the click came from', async () => {
  const { menu, calls, other } = setup();
  other.close = () => {
    throw new Error('the wrong one');
  };
  menu.runMenuAction('file.closeWindow', other);
  await vi.waitFor(() => expect(calls).toEqual([['close']]));
});

test('the zoom of a window is kept, told to its page, and ends at the last step', () => {
  const { menu, calls } = setup();
  for (let step = 0; step < 30; step++) menu.applyZoomStep('up');
  menu.runMenuRole('zoomOut');
  const zooms = calls.filter(([name]) => name === 'zoom').map(([, factor]) => Math.round((factor as number) * 100));
  expect([zooms[0], ...zooms.slice(-2)]).toEqual([110, 300, 290]);
  expect(calls.at(-1)).toEqual(['send', 'zoom-level-changed', expect.closeTo(5.84, 2)]);
});

test('every item of the menu bar that is no role runs an action that exists', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { menu } = setup();
  for (const { submenu } of buildMenuTemplate(true, (id) => menu.runMenuAction(id)))
    for (const item of submenu) if ('click' in item) item.click?.();
  expect(warn).not.toHaveBeenCalled();
  menu.runMenuAction('no.such');
  expect(warn).toHaveBeenCalledOnce();
});
