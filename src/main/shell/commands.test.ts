/*
 * Sends commands to a whole shell on a fake platform, as the chrome page would, and checks the
 * replies, the state that other windows are told and the files left on disk. `setup` gives each
 * test its own data folder and shell, and queues their shutdown for `afterEach`. Tests open
 * windows, call `ask` with a command name and read through `told` what a window was sent. Reading
 * empties that window's record, so a test calls `told` before a step whose effect it wants to see
 * alone. A few tests bypass the commands and change a store or call a capability's function
 * directly.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import type { Window } from '../../platform/index.ts';
import type { ChromeTab } from '../../shared/records.ts';
import { settingsFor } from '../../shared/settings.ts';
import { flushFileWriters } from '../base/files.ts';
import { capabilities } from '../app/capabilities.ts';
import { dockScope, dockStore, rememberAppColors } from '../dock/index.ts';
import { inspectHost } from '../inspect/index.ts';
import { type FakeWindow, fakePlatform } from './testing/fake-platform.ts';
import { createShell } from './unified-shell.ts';

/**
 * Shutdown of each shell that `setup` has created. `afterEach` empties the list as it runs them,
 * so none is shut down twice.
 */
const running: (() => Promise<void>)[] = [];
afterEach(async () => {
  // The real clock comes back before the shutdown, even if the test failed while `Date` was faked.
  vi.useRealTimers();
  for (const quit of running.splice(0)) await quit();
});

async function setup() {
  const userData = mkdtempSync(join(tmpdir(), 'commands-'));
  const platform = fakePlatform();
  const shell = createShell({
    platform,
    settings: settingsFor('https://quibnet.test'),
    userData,
    version: '1.0',
    capabilities,
  });
  // The order matters: layouts are saved while the windows are still open, closing them may leave
  // work for the next turn of the event loop, and pending writes must reach the folder before it
  // is deleted.
  running.push(async () => {
    shell.beforeQuit();
    for (const window of shell.windows.all()) window.close();
    await new Promise(setImmediate);
    flushFileWriters();
    rmSync(userData, { recursive: true });
  });
  // Takes the same channel as the chrome page, so the declared rules, such as rate limits and who
  // may ask, apply here too.
  const ask = (window: Window, name: string, args?: unknown) => platform.invoke(window, 'vantle:invoke', name, args);
  const open = async (options = {}) => {
    // Without `forceNew`, a second call could return the window that is already open, and tests
    // with siblings would compare a window with itself.
    const window = shell.openUnifiedShell({ forceNew: true, ...options }) as FakeWindow;
    // What is sent to a window is queued until its page says "ready"; before that, `told` would
    // miss it.
    await ask(window, 'ready');
    return window;
  };
  /** What the window was told since the last look. */
  const told = (window: Window) =>
    (window as FakeWindow).contents.sent
      .splice(0)
      .map(([channel, payload]) => ({ channel, ...(payload as Record<string, unknown>) }));
  return { shell, platform, userData, ask, open, told };
}

type State = { tabs: ChromeTab[]; apps: unknown[]; groups: unknown[]; activeTabId: string; dockVersion: number };

test('a written tab reaches the other windows of the identity, and no others', async () => {
  const { ask, open, told } = await setup();
  // Two ordinary windows, and two that share the private session `p`.
  const [own, sibling, secret, secretSibling] = [
    await open(),
    await open(),
    await open({ privateSessionId: 'p' }),
    await open({ privateSessionId: 'p' }),
  ];
  // Does what a chrome page does: takes the state it was last told, adds a tab and sends
  // everything back with the `dockVersion` it has seen. Needs an unread patch with tabs, so nobody
  // may call `told` on that window first.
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
  // Discards what opening has sent to the two observers. The writing windows keep theirs, because
  // `write` reads it.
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
  // The private session's revision stays 0 although the ordinary windows have reached 2: the two
  // don't share a count.
  expect(await write(secret, 'https://secret.test/')).toMatchObject({ ok: true, dockRevision: 0 });
  expect(told(secretSibling)).toMatchObject([
    { dockRevision: 0, tabs: expect.arrayContaining([expect.objectContaining({ url: 'https://secret.test/' })]) },
  ]);
  expect(told(sibling)).toEqual([]);
  expect(await ask(own, 'set-session', { tabs: [] })).toBeNull();
});

test('a tab that another device sent reaches the windows, and a window that does not know it yet cannot remove it', async () => {
  const { shell, ask, open, told } = await setup();
  const own = await open();
  // Taken before the other device's tab exists, so these lists and this `dockVersion` are what a
  // window that is behind would send.
  const { tabs, apps, groups, activeTabId, dockVersion } = told(own).findLast(
    (patch) => 'tabs' in patch,
  ) as unknown as State;
  const store = dockStore(shell);
  // The app comes first because the tab refers to its id. Since the app is of type `group`,
  // windows see it as the tab's `group`, here `g9`.
  store.createTab({
    appId: store.createApp({ appId: 'g9', type: 'group', title: 'From the phone' }).appId,
    url: 'https://phone.test/',
  });
  expect(told(own).at(-1)).toMatchObject({
    tabs: expect.arrayContaining([expect.objectContaining({ url: 'https://phone.test/', group: 'g9' })]),
  });
  // Lacks two tabs for different reasons: the first was known at this `dockVersion` and has been
  // removed, the phone's tab came later. The first must go and the second must stay.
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

test('the colours in an app’s manifest become those of its cover, in every window and at the next start', async () => {
  const { shell, open, told } = await setup();
  const own = await open();
  told(own);
  const context = shell.contextOf(own)!;
  const colours = { backgroundColor: '#0b5cff', themeColor: '#ffffff' };
  rememberAppColors(context, 'https://notes.quibnet.test/today', colours);
  // The change arrives some time after the call, so this polls. Each attempt empties the record
  // and looks at the newest message since the one before.
  await expect
    .poll(() => told(own).at(-1))
    .toMatchObject({
      apps: expect.arrayContaining([
        expect.objectContaining({ title: 'Notes', splash: expect.objectContaining({ bgLight: '#0b5cff' }) }),
      ]),
    });
  // Neither colours that are already known, from another path of the same host, nor those of a
  // host without an app may count as a change: the version stays the same.
  const { version } = dockScope(shell);
  rememberAppColors(context, 'https://notes.quibnet.test/', colours);
  rememberAppColors(context, 'https://elsewhere.test/', colours);
  expect(dockScope(shell).version).toBe(version);
});

test('a tab is shown in another window by a drop or by choice, and only while both are there', async () => {
  // Only `Date` is faked, to let a drag grow old. Real timers and `setImmediate` keep running,
  // which the awaits below need.
  vi.useFakeTimers({ toFake: ['Date'] });
  const { platform, ask, open, told } = await setup();
  const [source, target] = [await open(), await open()];
  const [, tab] = (told(source).findLast((patch) => 'tabs' in patch) as unknown as State).tabs as [
    ChromeTab,
    ChromeTab,
  ];
  // With a `mode` this is one step of a drag; without one, the user picks the destination in a
  // dialog.
  const show = (window: Window, mode?: string) => ask(window, 'show-tab-in-window', { tabId: tab.id, mode });
  const shown = { ok: true, destinationContentsId: target.contents.id };
  const refused = { ok: false, reason: 'unauthorized-drag' };

  // No drag has started yet, so there is nothing to drop.
  expect(await show(target, 'drag-drop')).toEqual(refused);
  expect(await show(source, 'drag-start')).toEqual({ ok: true });
  // A drop on the window where the drag began is refused but doesn't use the drag up: the drop on
  // `target` below still succeeds.
  expect(await show(source, 'drag-drop')).toEqual(refused);
  told(target);
  expect(await show(target, 'drag-drop')).toEqual(shown);
  expect(told(target)).toContainEqual({ channel: 'vantle:state', activeTabId: tab.id, activeAppId: tab.app });
  expect(await show(target, 'drag-drop')).toEqual(refused); // a drag counts once
  await show(source, 'drag-start');
  // Thirty seconds after its start, a drag no longer counts.
  vi.advanceTimersByTime(30_000);
  expect(await show(target, 'drag-drop')).toEqual(refused);

  expect(await show(source)).toEqual(shown);
  expect(platform.boxes.at(-1)).toMatchObject({ buttons: ['Window 1', 'Cancel'], cancelId: 1, parent: source });
  // The answer is the index of a button: 1 is "Cancel", 0 is "Window 1".
  platform.answer = 1;
  expect(await show(source)).toEqual({ ok: false, reason: 'cancelled' });
  platform.answer = 0;
  // Deliberately not awaited, so that the destination closes while the request is still under way.
  const choosing = show(source);
  target.close();
  expect(await choosing).toMatchObject({ ok: false });
  // Lets the closing finish. Then `source` is the last window, and there is no destination to
  // offer.
  await new Promise(setImmediate);
  expect(await show(source)).toEqual({ ok: false, reason: 'no-destination' });
  expect(await ask(source, 'show-tab-in-window', { tabId: 'gone' })).toEqual({ ok: false, reason: 'tab-not-found' });
});

test('settings of the frame: what belongs to the identity reaches its windows, the rest stays in one', async () => {
  const { userData, ask, open, told } = await setup();
  const [own, sibling] = [await open(), await open()];
  told(sibling);
  // The width is limited to 560 and the unknown field is dropped; the reply shows the values as
  // they were accepted.
  expect(await ask(own, 'set-chrome-config', { width: 900, metrics: true, unknown: 1 })).toMatchObject({
    width: 560,
    metrics: true,
  });
  // Of the accepted settings, `metrics` alone reaches the sibling; the width concerns the window
  // that set it.
  expect(told(sibling)).toEqual([{ channel: 'vantle:state', sharedConfig: { metrics: true } }]);
  // Changes `mode` for this window without telling the sibling, yet the file read below contains
  // it.
  expect(await ask(own, 'toggle-chrome-config', { field: 'mode' })).toBeNull();
  expect(told(sibling)).toEqual([]);
  expect(JSON.parse(readFileSync(join(userData, 'chrome-config.json'), 'utf8'))).toMatchObject({
    width: 560,
    metrics: true,
    mode: 'min',
  });
  expect(JSON.parse(readFileSync(join(userData, 'chrome-config.json'), 'utf8'))).not.toHaveProperty('unknown');
  expect(await ask(own, 'media-set-pref', { audioinput: 'mic', videoinput: 'cam' })).toEqual({
    audioinput: 'mic',
    videoinput: 'cam',
  });
  expect(await ask(own, 'media-set-pref', { audioinput: '' })).toEqual({ videoinput: 'cam' });
});

test('the inspector gets whole lists of tabs, though a window repeats only what changed', async () => {
  const { shell, platform, open } = await setup();
  const window = await open();
  const setSource = vi.fn();
  inspectHost.set(shell, { setSource, dispatch: () => null, watch: () => () => {} });
  const [one, two, three] = ['t1', 't2', 't3'].map((tabId) => ({ tabId, url: `https://${tabId}.test/` }));
  const next = { ...two, url: 'https://next.test/' };
  // Pairs of what the window sends and what the inspector must see. A bare id stands for a tab as
  // it was last sent in full. In the third pair `t2` therefore gives `next`, from the second pair,
  // not `two`; the pairs only work in this order.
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
  // With no inspector set, the reply tells the window that nobody is watching.
  expect(await platform.invoke(window, 'vantle:inspect:set-source', { tabs: [one], revision: 2 })).toEqual({
    unwatched: true,
  });
});

test('site data goes for the hosts that were named, after the user said so', async () => {
  const { platform, ask, open } = await setup();
  const window = await open();
  const { cookies } = platform.sessions.default;
  // The third host merely ends in the same letters as `example.com` and isn't a subdomain of it,
  // so its cookie must survive.
  for (const domain of ['example.com', 'a.b.example.com', 'notexample.com'])
    await cookies.set({ url: `https://${domain}/`, domain, name: 'n', value: 'v' });
  const clear = (args: object) => ask(window, 'clear-site-data', args);
  // The fake platform hasn't been told to agree yet, so the dialog counts as cancelled and nothing
  // is deleted.
  expect(await clear({ domain: '*.example.com', subdomains: true, types: ['cookies'] })).toEqual({
    ok: false,
    reason: 'cancelled',
  });
  platform.answer = 1;
  // The leading `*.` and the capital letter make no difference: the name is read as `example.com`,
  // and `subdomains` adds `a.b.example.com`.
  expect(await clear({ domain: '*.Example.com', subdomains: true, types: ['cookies'] })).toEqual({
    ok: true,
    hosts: ['example.com', 'a.b.example.com'],
  });
  expect((await cookies.get({})).map(({ domain }) => domain)).toEqual(['notexample.com']);
  expect(await clear({ domain: ' . ' })).toEqual({ ok: false });
});

test('an icon is fetched once, whatever came of it', async () => {
  const { ask, open } = await setup();
  const window = await open();
  const asked: string[] = [];
  // Records each request, so the test can tell a repeated answer from a repeated fetch. The
  // parameter `x=1` must not show up in the data address.
  const server = createServer(({ url = '' }, response) => {
    asked.push(url);
    response.setHeader('content-type', url === '/page' ? 'text/html' : 'image/png; x=1');
    response.end(url === '/large' ? Buffer.alloc(600_000) : 'abc');
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose a free port, which is known once the server is listening.
  await new Promise((resolve) => server.once('listening', resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const icon = (path: string) => ask(window, 'fetch-icon', { url: origin + path });
  // Both requests for `/icon` are made at once and must share one fetch. `abc` is `YWJj` in
  // base64. A page that isn't an image and a body of 600,000 bytes both give null.
  expect(await Promise.all(['/icon', '/icon', '/page', '/large'].map(icon))).toEqual([
    'data:image/png;base64,YWJj',
    'data:image/png;base64,YWJj',
    null,
    null,
  ]);
  // Failures are remembered too: five questions so far have led to three requests. The list is
  // sorted because parallel requests can arrive in any order.
  expect(await icon('/page')).toBeNull();
  expect(asked.sort()).toEqual(['/icon', '/large', '/page']);
  expect(await ask(window, 'fetch-icon', { url: 'data:image/png,x' })).toBeNull();
  server.close();
});

test.each([
  ['missing', undefined],
  ['beyond repair', '{"apps":'],
  ['of another shape', '{"apps":{},"tabs":{}}'],
  ['a list', '[]'],
])('a dock file that is %s: the windows’ own copy stands in, without its malformed records', async (_, content) => {
  const { shell, userData, open, told } = await setup();
  // One usable tab, an empty entry and a tab whose id is a number. Just the first may reach the
  // window.
  const session = {
    tabs: [{ id: 't1', app: null, group: 'g1', url: 'https://one.test/', title: 'One' }, null, { id: 7 }],
    groups: [{ id: 'g1', title: 'Trip', order: 0 }],
  };
  // Both files must be in place before a window opens and the dock is read.
  writeFileSync(join(userData, 'chrome-session.json'), JSON.stringify(session));
  if (content) writeFileSync(join(userData, 'dock-store.json'), content);
  const { tabs, groups } = told(await open()).findLast((patch) => 'tabs' in patch) as unknown as State;
  expect(tabs).toMatchObject([{ id: 't1', group: 'g1', url: 'https://one.test/', title: 'One' }]);
  expect(groups).toMatchObject([{ id: 'g1', title: 'Trip' }]);
  // A missing file is no damage, so recovery is reported for the three files that exist but can't
  // be used.
  expect(dockStore(shell).hadLoadRecovery).toBe(content !== undefined);
});
