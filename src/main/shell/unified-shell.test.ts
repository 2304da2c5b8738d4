/*
 * Runs the shell with its capabilities on the fake platform and checks how windows open, close,
 * and come back after a restart. `setup` builds one shell over a data folder; tests open windows
 * through it, and `load` plays the part of the page. What happened is then read from the recorded
 * messages, the window bounds and the saved files. Closing and restoring finish in a later turn,
 * so tests await `turn()` before they look. A restart is a second `setup` on the folder of a shell
 * that has quit.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import type { Window } from '../../platform/index.ts';
import type { SessionPayload } from '../../shared/records.ts';
import { settingsFor } from '../../shared/settings.ts';
import { capabilities } from '../app/capabilities.ts';
import { dockScopeFor, withOpenedTab } from '../dock/docks.ts';
import { closedWindows, mayQuit } from '../windows/index.ts';
import { type FakeWindow, fakePlatform } from '../../platform/testing/fake-platform.ts';
import { createShell } from './unified-shell.ts';

/**
 * Filled by `setup` and emptied after each test, so a shell is also shut down when its test fails
 * halfway.
 */
const running: (() => Promise<void>)[] = [];
afterEach(async () => {
  for (const quit of running.splice(0)) await quit();
});

/**
 * Without a folder each call gets a fresh one. Passing the `userData` of an earlier setup
 * continues with its files, and values in `env` override the default given here.
 */
function setup({ userData = mkdtempSync(join(tmpdir(), 'shell-')), env = {} as Record<string, string> } = {}) {
  const platform = fakePlatform();
  const shell = createShell({
    platform,
    settings: settingsFor('https://quibnet.test'),
    userData,
    version: '1.0',
    env: { QUIB_ADBLOCK_REFRESH: '0', ...env },
    capabilities,
  });
  const command = (window: Window, name: string, args?: unknown) =>
    platform.invoke(window, 'vantle:invoke', name, args);
  // `beforeQuit` has to come first, or the closes would look like windows the user closed one by
  // one. The turn lets their queued events run. A test may call this itself: the second call,
  // after the test, finds no windows left.
  const quit = async () => {
    shell.beforeQuit();
    for (const window of shell.windows.all()) window.close();
    await turn();
  };
  running.push(quit);
  return {
    platform,
    shell,
    userData,
    command,
    quit,
    // Reads without removing, so the result covers the window's whole life, earlier loads
    // included.
    sent: (window: Window, channel: string) =>
      (window as FakeWindow).contents.sent.filter(([name]) => name === channel).map(([, payload]) => payload),
    /** Loads the window's page and reports it as ready. */
    async load(window: Window) {
      // The order is that of a real load: the address is committed, the page finishes, then it
      // reports itself. A second call on the same window acts as a reload. The newest state with
      // `tabs` is returned, because 'vantle:state' also carries partial updates such as
      // `primaryWindow` alone.
      const { contents } = window as FakeWindow;
      contents.emit('committed', { url: contents.url, mainFrame: true, sameDocument: false });
      contents.emit('finished-load');
      await command(window, 'ready');
      return contents.sent
        .filter(([name, payload]) => name === 'vantle:state' && 'tabs' in (payload as object))
        .at(-1)?.[1] as SessionPayload & { ui: { panel: { size: number } | null }; privateWindow: boolean };
    },
    // Only the default account's windows; another account keeps its own file under `accounts`.
    // Throws if nothing has been saved yet.
    layout: () => JSON.parse(readFileSync(join(userData, 'chrome-window-state.json'), 'utf8')).windows,
  };
}

test('a launch reuses the front window, unless it is private', async () => {
  const { shell, sent, load } = setup();
  const first = shell.openUnifiedShell();
  // With both addresses given, only the external one is used: a.test arrives as
  // 'vantle:external-open', and no new tab is sent for b.test.
  expect(shell.openUnifiedShell({ externalUrl: 'https://a.test/', initialUrl: 'https://b.test/' })).toBe(first);
  expect(sent(first, 'vantle:external-open')).toEqual([]); // waits for the page
  await load(first);
  expect(sent(first, 'vantle:external-open')).toEqual([{ url: 'https://a.test/' }]);
  expect(sent(first, 'vantle:new-tab')).toEqual([]);

  // The private window is now in front. The next launch must neither reuse it nor fall back to the
  // ordinary window behind it.
  const secret = shell.openUnifiedShell({ privateSessionId: 'p1' });
  const second = shell.openUnifiedShell();
  expect(second).not.toBe(first);
  // A new window is offset by 28 pixels each way from the one in front, so it does not cover it
  // exactly.
  expect(second.bounds).toMatchObject({ x: secret.bounds.x + 28, y: secret.bounds.y + 28 });
});

// Asks for a window three times: with one display the full-screen window is reused, with a free
// second display a new window opens there, and after that the new one is reused.
test('a launch opens a window on a free display if the only one fills another, where customers may watch it', async () => {
  const { shell, load, platform } = setup();
  const shown = shell.openUnifiedShell();
  await load(shown);
  shown.setFullscreen(true);
  await turn();
  expect(shell.openUnifiedShell()).toBe(shown); // there is no other display
  const [display] = platform.displayList;
  const area = { x: 5000, y: 0, width: 1440, height: 900 };
  platform.displayList = [display!, { ...display!, id: 2, bounds: area, workArea: area }];
  const second = shell.openUnifiedShell();
  // The second display begins at x 5000, so 5080, 40 lies 80 pixels in from its left edge and 40
  // from its top.
  expect(second.bounds).toMatchObject({ x: 5080, y: 40 });
  // Even with the full-screen window in front again, the launch picks the window on the other
  // display and does not open a third.
  shown.focus();
  expect(shell.openUnifiedShell()).toBe(second);
});

test('a window that requests its tabs again keeps the address it was opened for', async () => {
  const { shell, load } = setup();
  await load(shell.openUnifiedShell());
  const window = shell.openUnifiedShell({ forceNew: true, externalUrl: 'https://a.test/' });
  // The second round is a reload. It would fail if the first request for the tabs used up the
  // address.
  for (let question = 1; question <= 2; question++) {
    const { tabs, activeTabId } = await load(window);
    expect(tabs.find(({ id }) => id === activeTabId)?.url).toBe('https://a.test/');
  }
});

test('messages sent while the page loads, reloads, or crashes are delivered to the next one in order', async () => {
  const { shell, load, sent } = setup();
  const win = shell.openUnifiedShell() as FakeWindow;
  // Goes through the window's context, which holds messages until the page is ready;
  // `contents.send` would deliver at once.
  const send = (url: string) => shell.contextOf(win)!.send('vantle:new-tab', { url, background: false });
  send('1');
  await load(win);
  const { send: deliver } = win.contents;
  // A send that resolves to false reached no page. Message 2 therefore has to be kept for the next
  // page, although no crash has been reported yet.
  win.contents.send = async () => false; // crashing, unnoticed so far
  send('2');
  win.contents.send = deliver;
  await turn();
  win.contents.emit('gone', { reason: 'crashed' });
  send('3');
  expect(sent(win, 'vantle:new-tab')).toMatchObject([{ url: '1' }]);
  await load(win);
  // The record still holds message 1 from the first page, so finding it once shows that it was not
  // repeated. Message 2, which failed, comes before 3, which was sent after the crash.
  expect(sent(win, 'vantle:new-tab')).toMatchObject([{ url: '1' }, { url: '2' }, { url: '3' }]);
});

test('quitting and restarting restores the same windows, each with its view', async () => {
  const before = setup();
  const windows = [
    before.shell.openUnifiedShell(),
    before.shell.openUnifiedShell({ forceNew: true }),
    before.shell.openUnifiedShell({ forceNew: true }),
  ];
  for (const [index, window] of windows.entries()) {
    await before.load(window);
    // Gives each window its own bounds: 0, 0 at 900 by 150, then 100, 50 at 901 by 700, then 200,
    // 100 at 902 by 700. The height of 150 is deliberately below the minimum.
    window.setBounds({ x: index * 100, y: index * 50, width: 900 + index, height: index ? 700 : 150 });
  }
  await turn(); // by then they are in position
  // Must not come back: the restart below expects exactly three windows.
  before.shell.openUnifiedShell({ privateSessionId: 'secret' });
  before.shell.beforeQuit();
  for (const [index, window] of windows.entries()) // the last state they report
    before.shell.contextOf(window)!.view = { panel: { kind: 'history', pos: 'right', size: 300 + index } };
  // Asked to quit twice, with the views changed in between. The second save has to win, which the
  // sizes 300, 301 and 302 show after the restart.
  before.shell.beforeQuit();
  // Once quitting has begun, a closing window must stay in the saved layout and must not enter the
  // list of closed windows.
  windows[0]!.close(); // by an engine that was also told to quit
  await turn();
  await before.quit();

  const after = setup({ userData: before.userData });
  // One request brings back the saved windows; the turn gives the remaining ones time to open.
  after.shell.openUnifiedShell();
  await turn();
  // The first window returns 240 high instead of 150, while the others keep their 700.
  expect(after.platform.opened.map(({ bounds }) => bounds)).toEqual(
    windows.map(({ bounds }) => ({ ...bounds, height: Math.max(bounds.height, 240) })),
  );
  const states = await Promise.all(after.platform.opened.map((window) => after.load(window)));
  expect(states.map(({ ui }) => ui.panel?.size)).toEqual([300, 301, 302]);
  after.platform.opened[1]!.focus(); // only within the window, which is still behind the first one
  expect(after.shell.windows.active()).toBe(after.platform.opened[0]);
  expect(after.layout()).toHaveLength(3);
  expect(closedWindows(after.shell).list()).toEqual([]);
});

test("every account with open windows gets them back, starting with the front window's account", async () => {
  const before = setup();
  before.shell.accounts.bind('ann', 'Ann', true);
  // These hold local ids, not the names. The default account is Ann's, which `undefined` selects
  // below.
  const [bob, cid, dan] = ['bob', 'cid', 'dan'].map((name) => before.shell.accounts.bind(name, name).localId);
  const opened = [undefined, cid, bob, dan].map((profileId) =>
    before.shell.openUnifiedShell({ forceNew: true, ...(profileId && { profileId }) }),
  );
  for (const window of opened) await before.load(window);
  // Cid's only window is closed before the quit, so his account has nothing to restore. Bob's is
  // focused last, which puts his account first.
  opened[1]!.close();
  await turn();
  opened[2]!.focus();
  await turn();
  await before.quit();

  const after = setup({ userData: before.userData });
  after.shell.openUnifiedShell();
  await turn();
  // Bob leads as the owner of the front window; the default account and Dan follow in the order
  // their windows were opened.
  expect(after.platform.opened.map((window) => after.shell.contextOf(window)!.localId)).toEqual([bob, 'default', dan]);
  for (const index of [0, 2, 1]) await after.load(after.platform.opened[index]!); // in any order
  const [first, , last] = after.platform.opened;
  expect(after.shell.windows.active()).toBe(first);
  last!.focus(); // only within the window, which is still behind the first one
  expect(after.shell.windows.active()).toBe(first);
  // The fake does not take focus away by itself, so the flag and the event are set by hand. Only
  // then does the earlier focus of the last window count.
  first!.focused = false;
  first!.emit('blur');
  expect(after.shell.windows.active()).toBe(last);
});

test('the page that the browser was started for is in front of the restored windows', async () => {
  const { userData, shell, platform, load } = setup();
  const saved = { width: 700, height: 500 };
  // Written after the shell was created, so the saved windows have to be read when the first one
  // opens. They have no position, only a size.
  writeFileSync(join(userData, 'chrome-window-state.json'), JSON.stringify({ version: 4, windows: [saved, saved] }));
  const asked = shell.openUnifiedShell({ externalUrl: 'https://alpha.test/' });
  await turn();
  for (const window of platform.opened) await load(window);
  // Two windows, not three: the requested one takes the place of a saved window, and it stays
  // active although the other loads after it.
  expect(platform.opened).toHaveLength(2);
  expect(shell.windows.active()).toBe(asked);
});

test("an interrupted start keeps every window's saved position", async () => {
  const { userData, shell } = setup();
  const saved = { x: 5, y: 6, width: 700, height: 500, maximized: true, view: { fullscreen: true } };
  writeFileSync(join(userData, 'chrome-window-state.json'), JSON.stringify({ version: 4, windows: [saved, saved] }));
  // No page is ever loaded here, as if the start broke off. Saving now must not replace the stored
  // maximized and full-screen state with that of windows that have only just opened.
  shell.openUnifiedShell();
  await turn();
  expect(JSON.parse(readFileSync(join(userData, 'chrome-window-state.json'), 'utf8')).windows).toMatchObject([
    saved,
    saved,
  ]);
});

test("an identity's last closed window is restored at the next start, and others can be reopened", async () => {
  const { shell, userData, layout, load } = setup();
  const { localId } = shell.accounts.bind('bob', 'Bob');
  const first = shell.openUnifiedShell({ forceNew: true });
  const own = shell.openUnifiedShell({ forceNew: true });
  const other = shell.openUnifiedShell({ profileId: localId });
  // Closed in turn, with a different outcome for each: `first` leaves another window of its
  // account open, while `own` and `other` are the last of theirs. Windows of another account do
  // not count, so `own` is a last window although `other` is still open.
  for (const window of [first, own, other]) {
    await load(window);
    shell.contextOf(window)!.visibleTabIds = ['t1'];
    window.close();
    await turn();
  }
  // Only `own` stays in the default layout. `first` went to the list of closed windows instead,
  // hence the counts 1 and 0 below.
  expect(layout()).toMatchObject([own.bounds]);
  expect(
    JSON.parse(readFileSync(join(userData, 'accounts', localId, 'chrome-window-state.json'), 'utf8')).windows,
  ).toHaveLength(1);
  expect([closedWindows(shell).list().length, closedWindows(shell, localId).list().length]).toEqual([1, 0]);
  expect(shell.windows.all()).toEqual([]);
  // An account's identity is dropped with its last window; the saved layout remains on disk.
  expect(shell.identities.byId(localId)).toBeNull();
});

test('each window has its own split, and a new one shows the tab it was opened for', async () => {
  const { shell, load, command, platform } = setup();
  const first = shell.openUnifiedShell();
  const scope = dockScopeFor(shell.contextOf(first)!);
  // Puts both pages in the dock and yields their tab ids, which the split and the view state refer
  // to.
  const [left, right] = ['https://a.test/', 'https://b.test/'].map((url) => withOpenedTab(scope, url));
  const split = { left, right, ratio: 0.3 };
  await load(first);
  await command(first, 'set-window-view-state', { activeTabId: left, visibleTabIds: [left, right], split });
  // Opens a window from `from` and loads it. The newest entry in `opened` is the one that the
  // command created.
  const opened = async (from: Window, showing?: { tabId: string }) => {
    await command(from, 'open-new-window', showing);
    const { activeTabId, split, privateWindow } = await load(platform.opened.at(-1)!);
    return { activeTabId, split, privateWindow };
  };
  expect(await opened(first, { tabId: right! })).toEqual({ activeTabId: right, split: null, privateWindow: false });
  expect(await opened(first)).toMatchObject({ split: null });
  // Loading the first window again returns its own split, untouched by the two windows opened from
  // it.
  expect(await load(first)).toMatchObject({ split });

  const secret = shell.openUnifiedShell({ privateSessionId: 'p1', initialUrl: 'https://secret.test/' });
  const { activeTabId: tabId } = await load(secret);
  // Moving a private tab to a new window keeps it private and under the same identity, which then
  // has two windows. Without a tab, the new window is an ordinary one.
  expect(await opened(secret, { tabId: tabId! })).toEqual({ activeTabId: tabId, split: null, privateWindow: true });
  expect(shell.windows.ofIdentity('p1')).toHaveLength(2);
  const { activeTabId: added, privateWindow } = await opened(secret);
  expect([privateWindow, [left, right].includes(added!)]).toEqual([false, false]); // not the page that the owner has open
});

test('a private window leaves no files behind', async () => {
  const { shell, userData, command, load } = setup();
  const files = () => readdirSync(userData, { recursive: true }).sort();
  // Taken before the private window opens. Only names are compared, so this catches added or
  // removed files, not changed contents.
  const before = files();
  const win = shell.openUnifiedShell({ privateSessionId: 'p1', initialUrl: 'https://secret.test/' });
  const state = await load(win);
  expect(state).toMatchObject({ privateWindow: true, profile: null, tabs: [{ url: 'https://secret.test/' }] });
  expect(state.ui).not.toHaveProperty('account');
  // Three changes to settings, none of which may leave a file behind for a private window.
  await command(win, 'set-theme', 'dark');
  await command(win, 'set-chrome-config', { width: 400 });
  await command(win, 'site-permissions-set', { origin: 'https://secret.test', permission: 'media', state: 'allow' });
  win.close();
  await turn();
  expect(files()).toEqual(before);
  expect(shell.identities.byId('p1')).toBeNull();
});

test('a start address is added to the dock once, and a reload does not open it again', async () => {
  const { shell, load } = setup();
  const first = await load(shell.openUnifiedShell());
  const win = shell.openUnifiedShell({ forceNew: true, initialUrl: 'https://new.test/' });
  const opened = await load(win);
  // One more tab than the first window had. The reload below has to find that tab again instead of
  // adding another.
  expect(opened.tabs).toHaveLength(first.tabs.length + 1);
  expect(opened.tabs.find(({ id }) => id === opened.activeTabId)?.url).toBe('https://new.test/');
  expect((await load(win)).tabs).toHaveLength(opened.tabs.length);
});

test('a window closed while opening and an account without a sign-in leave nothing behind', async () => {
  const { shell, userData, command, load } = setup();
  const win = shell.openUnifiedShell();
  // Closed in the same turn in which it was opened, before its page could load. It must not remain
  // among the open windows.
  shell.openUnifiedShell({ forceNew: true }).close();
  await turn();
  expect(shell.windows.all()).toEqual([win]);
  await load(win);
  const { localId } = (await command(win, 'accounts-add')) as { localId: string };
  expect(existsSync(join(userData, 'accounts', localId))).toBe(true);
  // Closing the new account's window without signing in discards the account. Its folder is
  // removed in the background, so the check polls, and its id is refused afterwards.
  shell.windows.ofIdentity(localId)[0]!.close();
  await turn();
  await expect.poll(() => existsSync(join(userData, 'accounts', localId))).toBe(false);
  expect(() => shell.openUnifiedShell({ profileId: localId })).toThrow('That account is not signed in on this device.');
});

test('links in the app store open in other tabs, but only while the tab shows the store', async () => {
  const { platform, shell, sent, load } = setup();
  const window = shell.openUnifiedShell();
  await load(window);
  const guest = platform.guest(window as FakeWindow, 'https://quibnet.test/apps');
  // Reports that the tab now shows the store. On the same host the tab may navigate itself;
  // notes.quibnet.test is refused and opens in a new tab instead.
  guest.emit('committed', { url: guest.url, mainFrame: true, sameDocument: false });
  expect(['https://quibnet.test/home', 'https://notes.quibnet.test/'].map((url) => guest.mayGo(url))).toEqual([
    true,
    false,
  ]);
  // Only the address changes, without a commit. The guard has to judge by where the page is at
  // that moment, not by where it was when the guard was set.
  guest.url = 'https://news.test/'; // typed into the address field
  expect(guest.mayGo('https://elsewhere.test/')).toBe(true);
  // Exactly one message: the two permitted navigations opened no tab.
  expect(sent(window, 'vantle:new-tab')).toEqual([
    { url: 'https://notes.quibnet.test/', background: false, fromAppStore: true },
  ]);
});

test("signing out opens a window for a new sign-in, not another account's", async () => {
  const { shell, command, platform, load } = setup();
  // The fake `run` never settles, and signing out has the page save first. The mock answers with
  // null so that signing out can continue.
  platform.windows.on('opened', ({ contents }) => vi.spyOn(contents, 'run').mockResolvedValue(null));
  const signIns: number[] = [];
  // Replaces the real sign-in and notes how many windows are open when it is called.
  shell.openSignIn = async () => void signIns.push(shell.windows.all().length);
  shell.accounts.bind('ann', 'Ann', true);
  const { localId } = shell.accounts.bind('bob', 'Bob');
  const own = shell.openUnifiedShell({ forceNew: true });
  await load(own);
  await load(shell.openUnifiedShell({ privateSessionId: 'p1', privateAccountId: 'default' }));
  const { cookies } = platform.sessions.default;
  await cookies.set({ url: 'https://quibnet.test', name: 'auth_token', value: 'x' });
  expect(await command(own, 'accounts-sign-out')).toEqual({ ok: true, switchedTo: null });
  await turn();
  expect(own.contents.run).toHaveBeenCalledWith('quibSaveNow()'); // the last visits and addresses
  expect(await cookies.get({ name: 'auth_token' })).toEqual([]);
  const [newcomers, ...others] = shell.windows.all();
  // Ann's window and the private one opened from her account are gone. The single window left
  // belongs to an identity that has no account yet, and not to Bob.
  expect([others, shell.accounts.byLocalId(shell.contextOf(newcomers!)!.localId)]).toEqual([[], null]);
  const bobs = shell.openUnifiedShell({ profileId: localId });
  newcomers!.close();
  expect(await command(bobs, 'accounts-sign-out')).toEqual({ ok: true, switchedTo: null });
  await turn();
  // The sign-in was requested once, with one window open. Bob signing out from the last window
  // requests none and leaves no window.
  expect([signIns, shell.windows.all()]).toEqual([[1], []]);
});

test('deleting an account asks in a native dialog, and a failure keeps the account', async () => {
  const { shell, command, platform, userData, load } = setup();
  const { localId } = shell.accounts.bind('bob', 'Bob');
  const own = shell.openUnifiedShell({ forceNew: true });
  await load(own);
  const profile = shell.openUnifiedShell({ profileId: localId });
  await load(profile);
  const remove = () => command(own, 'accounts-delete-data', { id: localId });
  // Refused before anything is asked: the list of boxes further down holds only the one from the
  // second attempt.
  expect(await remove()).toEqual({ ok: false, error: 'Close every window for this account first.' });
  profile.close();
  await turn();
  // A marker in the account's folder; whether it exists shows if the folder is in place.
  const mine = join(userData, 'accounts', localId, 'mine');
  writeFileSync(mine, '');
  expect(await remove()).toEqual({ ok: false, error: 'Cancelled.' });
  expect(platform.boxes).toMatchObject([{ parent: own, defaultId: 0, buttons: ['Cancel', 'Delete'] }]);

  // Index 1 is the Delete button; the initial 0 was Cancel.
  platform.answer = 1;
  const session = shell.sessionForLocalId(localId);
  const { clearStorage } = session;
  let movedAside = false;
  // Fails halfway on purpose. By then the folder has already been moved aside, and the account
  // cannot be switched to while it is being deleted.
  session.clearStorage = async () => {
    movedAside = !existsSync(mine);
    expect(await command(own, 'accounts-switch', { localId })).toMatchObject({ ok: false });
    throw new Error('busy');
  };
  expect(await remove()).toMatchObject({
    ok: false,
    partial: true,
    error: expect.stringMatching(/^Could not finish clearing profile cookies and storage\. .* busy$/),
  });
  // The first value was noted during the deletion, the second is read now: the folder was away and
  // has been put back after the failure.
  expect([movedAside, existsSync(mine)]).toEqual([true, true]);
  // The session outlives the failed attempt, so its own method has to return before the retry can
  // succeed.
  session.clearStorage = clearStorage;
  expect(await remove()).toEqual({ ok: true });
  expect(existsSync(join(userData, 'accounts', localId))).toBe(false);
  expect(shell.accounts.byLocalId(localId)).toBeNull();
});

test('a window that asks before the browser quits comes to the front', async () => {
  const { shell, sent, command, load } = setup();
  const behind = shell.openUnifiedShell() as FakeWindow;
  const front = shell.openUnifiedShell({ forceNew: true }) as FakeWindow;
  for (const window of [behind, front]) await load(window);
  Object.assign(behind.contents, { touched: true, window: behind });
  Object.assign(behind, { focused: false });
  // Not awaited, because it settles only after the window has answered. The question has already
  // been sent when the call returns, and its id is needed for the answers.
  const quits = mayQuit(shell);
  const [id] = sent(behind, 'vantle:ask-to-leave');
  behind.focused = true; // the question has the focus of its document
  let shown = 0;
  behind.on('show', () => shown++);
  // Reports that the question is on screen. The window has to be shown even though it already
  // counts as focused; the answer 'stay' then stops the quit.
  await command(behind, 'leave-answer', { id, word: 'asking' });
  expect(shown).toBe(1);
  await command(behind, 'leave-answer', { id, word: 'stay' });
  expect(await quits).toBe(false);
});

test('a window that leaves full screen where a display was unplugged comes back into view', async () => {
  const { shell, load } = setup();
  const window = shell.openUnifiedShell() as FakeWindow;
  await load(window);
  // Far to the right of the only display, which ends at x 1920. The event alone has to trigger the
  // correction, and the check polls because that may happen later.
  window.bounds = { x: 9000, y: 0, width: 800, height: 600 };
  window.emit('leave-full-screen');
  await expect.poll(() => window.bounds.x).toBeLessThan(9000);
});
