import { expect, test, vi } from 'vitest';
import { startMain } from '../shell/testing/main.ts';
import { inspectHost } from './index.ts';

test('the inspector gets whole lists of tabs, though a window repeats only what changed', async () => {
  await using main = startMain();
  const { shell, platform, open } = main;
  const window = await open();
  const setSource = vi.fn();
  inspectHost.set(shell, { setSource, dispatch: () => null, watch: () => () => {} });
  const [one, two, three] = ['t1', 't2', 't3'].map((tabId) => ({ tabId, url: `https://${tabId}.test/` }));
  const next = { ...two, url: 'https://next.test/' };
  for (const [sent, seen] of [
    [
      [one, two],
      [one, two],
    ],
    [
      [next, 't1', three],
      [next, one, three],
    ],
    [
      ['t3', 't2'],
      [three, next],
    ],
  ]) {
    await platform.invoke(window, 'vantle:inspect:set-source', { tabs: sent, apps: [], revision: 1 });
    expect(setSource).toHaveBeenLastCalledWith(window.contents.id, { tabs: seen, apps: [], revision: 1 });
  }
  inspectHost.set(shell, null);
  expect(await platform.invoke(window, 'vantle:inspect:set-source', { tabs: [one], revision: 2 })).toEqual({
    unwatched: true,
  });
});
