import { expect, test } from 'vitest';
import { startMain } from '../shell/testing/main.ts';
import { InspectSources } from './sources.ts';

test('the inspector merges partial tab updates from a window, and sees no tabs of other accounts', async () => {
  await using main = startMain();
  const { platform, open } = main;
  const window = await open();
  const tabs = ['t1', 't2'].map((tabId) => ({ tabId, app: 'a1', url: `https://${tabId}.test/`, title: tabId }));
  const tell = (told: unknown[], revision: number, to = window) =>
    platform.invoke(to, 'vantle:inspect:set-source', { tabs: told, apps: [{ id: 'a1', title: 'Mail' }], revision });
  const targets = (to = window) =>
    platform.invoke(to, 'vantle:inspect:invoke', { channel: 'inspect.listTargets', payload: {} });

  expect(await tell(tabs, 1)).toEqual({ unwatched: true });
  await tell(['t2', { ...tabs[0], url: 'https://next.test/' }], 2);
  await tell([], 1); // an older message that arrives late
  expect(await targets()).toMatchObject({
    targets: [
      { id: 't2', url: 'https://t2.test/', open: false, app: { id: 'a1', title: 'Mail' } },
      { id: 't1', url: 'https://next.test/' },
    ],
  });
  await expect(
    platform.invoke(window, 'vantle:inspect:invoke', { channel: 'inspect.eval', payload: { targetId: 't1' } }),
  ).rejects.toMatchObject({ code: 'gone' });
});

test('a tab is looked up first in the requesting window, then in the most recently updated one', () => {
  const sources = new InspectSources();
  const page = (webContentsId: number) => [{ tabId: 't1', live: webContentsId > 0, webContentsId }];
  expect(sources.update(1, { revision: 7, tabs: page(11) })).toBe(true);
  expect(sources.update(2, { revision: 1, tabs: page(12) })).toBe(true);
  expect(sources.update(1, { revision: 5, tabs: page(13) })).toBe(false);
  expect(sources.update(1, { revision: 8, tabs: page(11) })).toBe(false);
  expect([1, 2, 3, null].map((window) => sources.liveTab('t1', window)?.webContentsId)).toEqual([11, 12, 12, 12]);
  sources.update(2, { revision: 2, tabs: page(-1) });
  expect(sources.liveTab('t1', 2)?.webContentsId).toBe(11);
  sources.remove(1);
  expect(sources.liveTab('t1', 2)).toBeNull();
});
