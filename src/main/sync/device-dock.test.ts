import { expect, test } from 'vitest';
import { DeviceTabs } from './device-dock.ts';

const tab = (id: string, rev = 'r1') => ({
  tabId: id,
  appId: 'a',
  url: `https://${id}.test/`,
  order: 0,
  lastActive: 0,
  rev,
});

test('a window that keeps polling ends up with exactly the open tabs, whatever changed in between', () => {
  const device = new DeviceTabs({ part: 2 });
  const known = new Map<string, string>();
  let since = 0;
  const ask = () => {
    const { tabs, gone, whole, version, more } = device.since(since);
    if (whole) known.clear();
    for (const id of gone) known.delete(id);
    for (const { id, url } of tabs) known.set(id, url);
    since = version;
    return more;
  };
  const askOn = () => {
    while (ask());
    return [...known.keys()].sort().join('');
  };
  device.take({ apps: [], tabs: ['a', 'b', 'c', 'd', 'e'].map((id) => tab(id)) });
  expect(ask()).toBe(true);
  expect(device.take({ apps: [], tabs: [tab('b'), tab('c', 'r2'), tab('d'), tab('f')] })).toBe(true); // a and e are closed
  expect(askOn()).toBe('bcdf');
  expect(device.take({ apps: [], tabs: [tab('b'), tab('c', 'r2'), tab('d'), tab('f')] })).toBe(false);
  device.take({ apps: [], tabs: [tab('a'), tab('f')] });
  expect(askOn()).toBe('af');

  // If nobody looks for a while, the next look starts over, whatever the window knew before.
  const later = new DeviceTabs({ now: since + 1 });
  later.take({ apps: [], tabs: [tab('f')] });
  known.set('old', '');
  expect(later.since(since)).toMatchObject({ whole: true, more: false, tabs: [{ id: 'f' }] });
});

test('folders of saved pages are listed after open tabs', () => {
  const device = new DeviceTabs();
  const app = (appId: string, type: 'group' | 'web') => {
    return { appId, type, order: 0, pinned: false, selectedTabId: '', rev: '' };
  };
  const saved = (id: string, appId: string) => ({ ...tab(id), appId, savedUrl: 'https://s.test/' });
  const apps = [app('bookmarks', 'group'), app('trip', 'group'), app('ungrouped', 'web')];
  device.take({ apps, tabs: [saved('s', 'bookmarks'), saved('loose', 'ungrouped'), { ...tab('b'), appId: 'trip' }] });
  expect(device.since(0).apps.map(({ id }) => id)).toEqual(['trip', 'ungrouped', 'bookmarks']);
});
