/*
 * These tests check which windows, tabs and panels come back after a shutdown, a crash or damage
 * to the stored files, and that closing or losing one window leaves the others alone. Tests about
 * restoring create the app without starting it, lay state files into its data folder, start it,
 * and compare what the windows report with what was laid or seen before. Windows are compared in
 * the order of their places on the screen, so the starting places must differ. Saving happens in
 * the background, so a test that ends the app polls the stored layout first.
 */
import { once } from 'node:events';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { type App, startApp } from './harness/app.ts';
import { type Page, until } from './harness/page.ts';
import { shareApp } from './harness/shared.ts';

const sharedApp = shareApp();

/** As long as the harness waits for one window: on a busy machine, four starting together once took twenty seconds. */
const SOON = { timeout: 60_000 };
type Place = { x: number; y: number; width: number; height: number };
/**
 * Sorts from left to right, and from top to bottom where x is equal: a difference of 0 is falsy,
 * so the second one decides.
 */
const byPlace = (a: Place, b: Place) => a.x - b.x || a.y - b.y;
/**
 * The first account keeps its files at the top of the data folder, others in a folder of their
 * own, such as accounts/a-bob. A file that does not exist yet counts as a layout without windows,
 * which lets callers poll from the beginning.
 */
const layout = (app: App, account = '') =>
  JSON.parse(app.read(join(account, 'chrome-window-state.json')) ?? '{"windows":[]}').windows as (Place & {
    view?: Record<string, unknown>;
  })[];

/**
 * Puts a file where the app will look for it and replaces what is there. The folders are created
 * as needed, since an account's folder may not exist before the first start.
 */
function lay(app: App, name: string, value: unknown): void {
  const file = join(app.userData, name);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, JSON.stringify(value));
}
const layLayout = (app: App, windows: unknown[]) => lay(app, 'chrome-window-state.json', { version: 4, windows });

/** A dock with three tabs that load without a network. */
const dock = (of: string) => ({
  apps: [{ appId: 'ungrouped', type: 'web', order: 2000, pinned: false, selectedTabId: 'One', rev: '' }],
  tabs: ['One', 'Two', 'Three'].map((tabId, order) => ({
    tabId,
    appId: 'ungrouped',
    url: `https://alpha.test/page?title=${of}-${tabId}`,
    title: tabId,
    order,
    lastActive: 1,
    rev: '',
  })),
  currentTabId: 'One',
  seedVersion: 3,
});
/**
 * Matches a tab by its id from the dock ('One', 'Two' or 'Three'), not by its title, which changes
 * when the page loads.
 */
const tab = (name: string) => `.tab[data-drag-id="${name}"]`;
type Seen = Place & { of: string; shows: string; panel: boolean };
/**
 * Reads a window's state from inside it. The first account has no profileId and is reported as ''.
 * The three selectors cover the ways in which a tab may be marked as the current one.
 */
const look = (window: Page) =>
  window.run<Seen>(`({
  of: vantleBoot.identity.profileId ?? '', x: screenX, y: screenY, width: outerWidth, height: outerHeight,
  shows: document.querySelector('.tab[aria-selected=true], .tab.active, .tab[data-active]')?.dataset.dragId, panel: document.body.innerText.includes('Task Manager'),
})`);
/**
 * Sorting makes two calls comparable across a restart, after which the windows may be listed in
 * another order.
 */
const lookAtAll = async (app: App) => {
  const windows = await Promise.all((await app.windows()).map((_, index) => app.window(index)));
  return (await Promise.all(windows.map(look))).sort(byPlace);
};

// The second column ends the app, and the test starts it again right after. With kill the app gets
// no chance to save anything at the end, so whatever is restored must have been on disk before.
test.each<[string, (app: App) => Promise<void>]>([
  ['logging out', (app) => app.stop()],
  ['a crash and an immediate restart', (app) => app.kill()],
])(
  'after %s, the windows of all accounts are restored with their tabs and panels, except private ones',
  async (_, end) => {
    await using app = await startApp({ start: false });
    // Gives the windows the places (10, 5), (40, 20) and (70, 35). Bob's window at x = 100 sorts
    // after them.
    layLayout(
      app,
      [10, 40, 70].map((x) => ({ x, y: x / 2, width: 600, height: 400 })),
    );
    lay(app, 'dock-store.json', dock('ada'));
    lay(app, 'accounts/a-bob/dock-store.json', dock('bob'));
    lay(app, 'accounts/a-bob/chrome-window-state.json', {
      version: 4,
      windows: [{ x: 100, y: 60, width: 640, height: 420 }],
    });
    await app.start();
    const own = [await app.window(0), await app.window(1), await app.window(2)];
    await until(() => app.read('browser-accounts.json'), 'the first account');
    const registry = JSON.parse(app.read('browser-accounts.json')!) as { accounts: object[] };
    // Bob is added to the registry that the running app has written, not laid beforehand, so the
    // entry of the first account stays as the app made it. Hence the wait for the file above.
    lay(app, 'browser-accounts.json', {
      version: 1,
      accounts: [...registry.accounts, { userId: 'bob', localId: 'a-bob', name: 'Bob', addedAt: 1, lastUsedAt: 1 }],
    });
    await own[0]!.run("vantle.invoke('accounts-switch', { localId: 'a-bob' })");
    const bob = await app.window(3);
    // Each window gets a different current tab, in an order unlike that of the dock, so a mix-up
    // of windows would show after the restart.
    for (const [index, name] of ['Three', 'One', 'Two'].entries()) await own[index]!.click(tab(name));
    await bob.click(tab('Two'));
    await own[1]!.press('Control+Shift+Escape');
    await expect.poll(async () => (await lookAtAll(app)).filter(({ panel }) => panel).length, SOON).toBe(1);
    const before = await lookAtAll(app);
    // The first account's windows have an empty name, so their entries begin with a space and sort
    // before Bob's.
    expect(before.map(({ of, shows }) => `${of} ${shows}`).sort()).toEqual([' One', ' Three', ' Two', 'a-bob Two']);

    await bob.press('Control+Shift+N');
    const secret = await app.window(4);
    // The word zebra marks the private window's state and occurs nowhere else, so finding it in a
    // stored layout would prove that the window was saved.
    await secret.run("vantle.invoke('set-window-view-state', { activeTabId: 'zebra' })");
    // What is on disk for both accounts, in the same order and shape as the windows seen on
    // screen. The test must not end the app before the two agree, or a restart would bring back an
    // older state.
    const saved = () =>
      [...layout(app), ...layout(app, 'accounts/a-bob')]
        .sort(byPlace)
        .map(({ view }) => ({ shows: view?.activeTabId, panel: !!view?.panel }));
    await expect.poll(saved, SOON).toEqual(before.map(({ shows, panel }) => ({ shows, panel })));
    await new Promise((resolve) => setTimeout(resolve, 1000)); // the private window's state would have been saved by now, too
    await end(app);
    await app.start();
    await expect.poll(() => lookAtAll(app), SOON).toEqual(before);
    expect(JSON.stringify([layout(app), app.read('accounts/a-bob/chrome-window-state.json')])).not.toContain('zebra');
  },
);

test('the last window, closed by the user, reopens in the same place', async () => {
  await using app = await startApp({ start: false });
  layLayout(app, [{ x: 30, y: 20, width: 640, height: 420 }]);
  lay(app, 'dock-store.json', dock('ada'));
  await app.start();
  const window = await app.window();
  await window.click(tab('Two'));
  await window.press('Control+Shift+Escape');
  await expect.poll(async () => (await look(window)).panel, SOON).toBe(true);
  const before = await lookAtAll(app);
  await expect.poll(() => layout(app)[0]?.view?.panel, SOON).toBeTruthy();
  // Listens before the keys are pressed: the app may exit at once, and an exit that came before
  // the listener would leave the test waiting forever.
  const ended = once(app.main, 'exit');
  await window.press('Control+Shift+W');
  await ended;
  await app.stop();
  await app.start();
  await expect.poll(() => lookAtAll(app), SOON).toEqual(before);
});

test('a note that was begun beside another page of notes outlives what that one saves', async () => {
  const app = await sharedApp('https://notes.quibnet.test/');
  const notes = await app.tab('notes.quibnet.test');
  // The frame loads the same address, so two documents of one origin each hold their own view of
  // the stored notes. Waiting for onload makes sure that its elements exist.
  await notes.run(`new Promise((resolve) => {
    document.body.append(Object.assign(document.createElement('iframe'), { src: location.href, onload: resolve }));
  })`);
  // Setting a value from a script fires no input event, so the page's handler is called by hand.
  // The braces keep the constant local to one evaluation, as this runs more than once.
  const write = (page: string, words: string) =>
    notes.run(`{ const text = ${page}.document.getElementById('text'); text.value += '${words}'; text.oninput(); }`);
  await notes.run("frames[0].document.getElementById('add').click()");
  await write('frames[0]', 'Flight QX 417');
  await notes.until("document.getElementById('list').innerText.includes('QX 417')");
  // The outer page saves last, while its own editor holds the older note. Had it written back just
  // the notes it started with, the flight would be gone.
  await write('window', ' Thanks!');
  // The mark disappears with the old document, so the next wait cannot be met by the list from
  // before the reload.
  await notes.run('globalThis.isOld = true; location.reload()');
  await notes.until(
    "!globalThis.isOld && ['Welcome', 'QX 417'].every((title) => document.getElementById('list').innerText.includes(title))",
  );
  await notes.click('text=Welcome');
  expect(await notes.run("document.getElementById('text').value")).toContain('Thanks!');
});

test('a window from a disconnected display opens where it is visible', async () => {
  await using app = await startApp({ start: false });
  const display = { id: '77', workArea: { x: 5000, y: 0, width: 1920, height: 1080 }, scaleFactor: 1 };
  // The first entry has no usable size and must not become a window. The second lies within the
  // display at x = 5000 that is no longer there; the expected single window is this one, moved
  // into view.
  layLayout(app, [{ width: 'wide' }, { x: 5100, y: 60, width: 900, height: 650, display }]);
  await app.start();
  const window = await app.window();
  await window.until('screenX >= 0 && screenX + outerWidth <= screen.availWidth', SOON.timeout);
  expect(await app.windows()).toHaveLength(1);
});

test('damaged files lose only what cannot be read', async () => {
  await using app = await startApp({ start: false });
  const bob = { userId: 'bob', localId: 'a-bob', name: 'Bob', addedAt: 1, lastUsedAt: 1, signedOut: true };
  lay(app, 'browser-accounts.json', { version: 1, accounts: [null, { userId: 'x' }, bob] });
  // The width is the one usable value among wrong ones. It must survive, as the sidebar's 260
  // pixels show further down.
  lay(app, 'chrome-config.json', { mode: 'sideways', side: 5, autohide: 'no', width: 260, collapsedSections: 'all' });
  layLayout(app, [
    {
      x: 20,
      y: 10,
      width: 700,
      height: 450,
      view: { sidebar: 'left', panel: { kind: 'taskmgr', pos: 'bottom', size: 200 } },
    },
    'window',
  ]);
  for (const name of [
    'theme-pref.json',
    'search-engine.json',
    'displays.json',
    'site-permissions.json',
    'recently-closed-windows.json',
  ]) {
    // JSON cut off in the middle, which cannot be parsed at all, unlike the files above that parse
    // but hold wrong entries.
    writeFileSync(join(app.userData, name), '{"version":1,');
  }
  await app.start();
  const window = await app.window();
  await window.until("document.body.innerText.includes('Ada')"); // in the sidebar
  await expect.poll(() => look(window), SOON).toMatchObject({ x: 20, y: 10, width: 700, height: 450, panel: true });
  expect(await window.run("document.querySelector('aside').offsetWidth")).toBe(260);
  const { accounts } = JSON.parse(app.read('browser-accounts.json')!) as { accounts: unknown[] };
  expect(accounts).toEqual([bob, expect.objectContaining({ name: 'Ada', localId: 'default' })]);
  // A damaged file is kept under its name with '.damaged-' and a suffix. Splitting there gives two
  // parts for such a copy and one for other files, which the filter drops. Further copies are
  // allowed.
  expect(
    readdirSync(app.userData)
      .map((name) => name.split('.damaged-'))
      .filter(([, time]) => time)
      .map(([name]) => name),
  ).toEqual(expect.arrayContaining(['browser-accounts.json', 'chrome-window-state.json']));
});

test('closing a window while it opens does not affect other windows', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const first = await app.window(0);
  await first.run("Promise.all([vantle.invoke('open-new-window'), vantle.invoke('open-new-window')])");
  const late = await app.window(1);
  await late.press('Control+Shift+W');
  // One window, two more opened, one closed: two must remain. The pause and the second count catch
  // a window that goes or comes back late.
  await expect.poll(() => app.windows(), SOON).not.toContain(late.targetId);
  await expect.poll(() => app.windows(), SOON).toHaveLength(2);
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(await app.windows()).toHaveLength(2);
  expect(await first.run('vantle.invoke("accounts-list")')).toMatchObject({ currentLocalId: 'default' });
});

test('a window whose own page crashes returns with its tabs, and opens addresses sent in the meantime', async () => {
  await using app = await startApp({ start: false });
  lay(app, 'dock-store.json', dock('ada'));
  await app.start();
  const frame = await app.window();
  await frame.click(tab('Two'));
  await app.tab('ada-Two');
  frame.crash();
  // The address is sent right after the crash, without waiting for the window to return, so it has
  // to be kept until there is a window to open it in.
  app.launch(['https://alpha.test/page?title=Later']);
  const again = await app.window();
  await again.until("document.querySelector('[data-id=address]')?.textContent.includes('Later')");
  await again.click(tab('Two'));
  await app.tab('ada-Two');
  expect(await app.windows()).toHaveLength(1);
});

// The last column is the number of tabs the existing window gains. Addresses that belong in a tab
// move there, while the browser's own pages add none.
test.each([
  ['a new tab', 'chrome://newtab/', 1],
  ['its own history', 'chrome://history/', 0],
  ['its own help', 'https://alpha.test/page?p=help&ctx=keyboard', 0],
  ['a page', 'https://alpha.test/page?title=Stray', 1],
])('a window that the engine opens on its own for %s is closed', async (_, url, more) => {
  const app = await sharedApp('https://alpha.test/page');
  const frame = await app.window();
  const tabs = () => frame.run<number>("document.querySelectorAll('.tab').length");
  await frame.until("document.querySelector('.tab')");
  const before = await tabs();
  const { targetId } = await app.protocol.send('Target.createTarget', { url, newWindow: true });
  // The empty filter entry matches targets of any type; without a filter, the protocol leaves some
  // types out.
  const isOpen = async () =>
    (await app.protocol.send('Target.getTargets', { filter: [{}] })).targetInfos.some(
      (target: { targetId: string }) => target.targetId === targetId,
    );
  await expect.poll(isOpen, SOON).toBe(false);
  await expect.poll(tabs, SOON).toBe(before + more);
});

test('a double-click that closes a window leaves the one below it open', async () => {
  await using app = await startApp();
  const frame = await app.window();
  // However slow this machine is, the second press comes in time.
  await frame.run(
    '{ const later = setTimeout; window.setTimeout = (run, ms, ...rest) => later(run, ms === 500 ? 1e6 : ms, ...rest); }',
  );
  await frame.press('Control+n');
  // The place is found once and used for both clicks, the second of which goes to the window below
  // at the same coordinates. Searching again there could yield a different spot.
  const place = await (await app.window(1)).find('[aria-label="Close"]');
  await (await app.window(1)).click(place);
  await expect.poll(async () => (await app.windows()).length, SOON).toBe(1);
  await frame.click(place);
  await frame.until("!document.querySelector('.second-press')"); // it has caught the press
  expect(await app.windows()).toHaveLength(1);
});
