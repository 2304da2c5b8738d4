import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import type { Window } from '../../platform/index.ts';
import type { ChromeTab } from '../../shared/records.ts';
import { startMain } from '../shell/testing/main.ts';
import { dockScope, dockStore, rememberAppColors } from './index.ts';

type State = { tabs: ChromeTab[]; apps: unknown[]; groups: unknown[]; activeTabId: string; dockVersion: number };

afterEach(() => void vi.useRealTimers());

test("a new tab reaches the identity's other windows and no others", async () => {
  await using main = startMain();
  const { ask, open, told } = main;
  const [own, sibling, secret, secretSibling] = [
    await open(),
    await open(),
    await open({ privateSessionId: 'p' }),
    await open({ privateSessionId: 'p' }),
  ];
  const write = async (window: Window, url: string) => {
    const { tabs, apps, groups, activeTabId, dockVersion } = told(window).findLast(
      (patch) => 'tabs' in patch,
    ) as unknown as State;
    const tab = { ...tabs[0]!, id: 't900', app: null, url };
    return ask(window, 'set-session', {
      tabs: [...tabs, tab],
      apps,
      groups,
      activeTabId,
      activeAppId: null,
      split: null,
      dockVersion,
    });
  };
  for (const window of [sibling, secretSibling]) told(window);
  expect(await write(own, 'https://mine.test/')).toEqual({ ok: true, dockRevision: 2, dockVersion: 2 });
  expect(told(sibling)).toMatchObject([
    {
      channel: 'vantle:state',
      dockRevision: 2,
      tabs: expect.arrayContaining([expect.objectContaining({ url: 'https://mine.test/' })]),
    },
  ]);
  expect(told(secretSibling)).toEqual([]);
  expect(await write(secret, 'https://secret.test/')).toMatchObject({ ok: true, dockRevision: 0 });
  expect(told(secretSibling)).toMatchObject([
    { dockRevision: 0, tabs: expect.arrayContaining([expect.objectContaining({ url: 'https://secret.test/' })]) },
  ]);
  expect(told(sibling)).toEqual([]);
  expect(await ask(own, 'set-session', { tabs: [] })).toBeNull();
});

test('a tab from another device reaches every window, and cannot be removed by one that has not seen it', async () => {
  await using main = startMain();
  const { shell, ask, open, told } = main;
  const own = await open();
  const { tabs, apps, groups, activeTabId, dockVersion } = told(own).findLast(
    (patch) => 'tabs' in patch,
  ) as unknown as State;
  const store = dockStore(shell);
  store.createTab({
    appId: store.createApp({ appId: 'g9', type: 'group', title: 'From the phone' }).appId,
    url: 'https://phone.test/',
  });
  expect(told(own).at(-1)).toMatchObject({
    tabs: expect.arrayContaining([expect.objectContaining({ url: 'https://phone.test/', group: 'g9' })]),
  });
  await ask(own, 'set-session', {
    tabs: tabs.slice(1),
    apps,
    groups,
    activeTabId,
    activeAppId: null,
    split: null,
    dockVersion,
  });
  expect(store.tabs.map(({ tabId }) => tabId)).not.toContain(tabs[0]!.id);
  expect(store.tabs.map(({ url }) => url)).toContain('https://phone.test/');
});

test("an app's manifest colors are used for its splash screen in every window and after a restart", async () => {
  await using main = startMain();
  const { shell, open, told } = main;
  const own = await open();
  told(own);
  const context = shell.contextOf(own)!;
  const colours = { backgroundColor: '#0b5cff', themeColor: '#ffffff' };
  rememberAppColors(context, 'https://notes.quibnet.test/today', colours);
  await expect
    .poll(() => told(own).at(-1))
    .toMatchObject({
      apps: expect.arrayContaining([
        expect.objectContaining({ title: 'Notes', splash: expect.objectContaining({ bgLight: '#0b5cff' }) }),
      ]),
    });
  const { version } = dockScope(shell);
  rememberAppColors(context, 'https://notes.quibnet.test/', colours);
  rememberAppColors(context, 'https://elsewhere.test/', colours);
  expect(dockScope(shell).version).toBe(version);
});

test('a tab can be moved to another window by dragging or by command', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  await using main = startMain();
  const { platform, ask, open, told } = main;
  const [source, target] = [await open(), await open()];
  const [, tab] = (told(source).findLast((patch) => 'tabs' in patch) as unknown as State).tabs as [
    ChromeTab,
    ChromeTab,
  ];
  const show = (window: Window, mode?: string) => ask(window, 'show-tab-in-window', { tabId: tab.id, mode });
  const shown = { ok: true, destinationContentsId: target.contents.id };
  const refused = { ok: false, reason: 'unauthorized-drag' };

  expect(await show(target, 'drag-drop')).toEqual(refused);
  expect(await show(source, 'drag-start')).toEqual({ ok: true });
  expect(await show(source, 'drag-drop')).toEqual(refused);
  told(target);
  expect(await show(target, 'drag-drop')).toEqual(shown);
  expect(told(target)).toContainEqual({ channel: 'vantle:state', activeTabId: tab.id, activeAppId: tab.app });
  expect(await show(target, 'drag-drop')).toEqual(refused); // each drag works only once
  await show(source, 'drag-start');
  vi.advanceTimersByTime(30_000);
  expect(await show(target, 'drag-drop')).toEqual(refused);

  expect(await show(source)).toEqual(shown);
  expect(platform.boxes.at(-1)).toMatchObject({ buttons: ['Window 1', 'Cancel'], cancelId: 1, parent: source });
  platform.answer = 1;
  expect(await show(source)).toEqual({ ok: false, reason: 'cancelled' });
  platform.answer = 0;
  const choosing = show(source);
  target.close();
  expect(await choosing).toMatchObject({ ok: false });
  await new Promise(setImmediate);
  expect(await show(source)).toEqual({ ok: false, reason: 'no-destination' });
  expect(await ask(source, 'show-tab-in-window', { tabId: 'gone' })).toEqual({ ok: false, reason: 'tab-not-found' });
});

test.each([
  ['missing', undefined],
  ['unreadable', '{"apps":'],
  ['an object of another kind', '{"apps":{},"tabs":{}}'],
  ['a list', '[]'],
])('if the dock file is %s, the windows’ copy replaces it, without malformed records', async (_, content) => {
  await using main = startMain();
  const { shell, userData, open, told } = main;
  const session = {
    tabs: [{ id: 't1', app: null, group: 'g1', url: 'https://one.test/', title: 'One' }, null, { id: 7 }],
    groups: [{ id: 'g1', title: 'Trip', order: 0 }],
  };
  writeFileSync(join(userData, 'chrome-session.json'), JSON.stringify(session));
  if (content) writeFileSync(join(userData, 'dock-store.json'), content);
  const { tabs, groups } = told(await open()).findLast((patch) => 'tabs' in patch) as unknown as State;
  expect(tabs).toMatchObject([{ id: 't1', group: 'g1', url: 'https://one.test/', title: 'One' }]);
  expect(groups).toMatchObject([{ id: 'g1', title: 'Trip' }]);
  expect(dockStore(shell).hadLoadRecovery).toBe(content !== undefined);
});
