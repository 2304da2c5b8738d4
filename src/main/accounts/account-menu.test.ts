import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { settingsFor } from '../../shared/settings.ts';
import { postJson } from '../base/http.ts';
import { type FakeWindow, fakePlatform } from '../../platform/testing/fake-platform.ts';
import type { FakeCookies } from '../../platform/testing/fake-session.ts';
import { createShell } from '../shell/index.ts';
import { capabilities } from '../app/capabilities.ts';
import { forgetAccount, refreshAccount } from './account-menu.ts';
import { ownSignIns } from './own-sign-in.ts';

vi.mock('../base/http.ts');

const settings = settingsFor('https://quibnet.test');
const url = settings.serviceOrigin;
let platform: ReturnType<typeof fakePlatform>;
let shell: ReturnType<typeof createShell>;

/** The service identifies users by their token. */
beforeEach(() => {
  platform = fakePlatform();
  shell = createShell({
    platform,
    settings,
    userData: mkdtempSync(join(tmpdir(), 'menu-')),
    version: '1',
    capabilities,
  });
  vi.mocked(postJson).mockImplementation(
    async (_address, _input, { token } = {}) =>
      ({ ok: true, json: () => ({ result: { userId: token, name: token, searchEngineId: 'brave' } }) }) as never,
  );
});
afterEach(async () => {
  for (const window of shell.windows.all()) window.close();
  await new Promise(setImmediate);
});

const signIn = (localId: string, value: string) =>
  shell.sessionForLocalId(localId).cookies.set({ url, name: settings.authCookie, value });
const shown = () => shell.windows.all().map((window) => shell.contextOf(window)?.localId);

test('signing in and out updates the windows, the account file, and the search engine', async () => {
  const window = shell.openUnifiedShell({ forceNew: true }) as FakeWindow;
  await signIn('default', 'ann');
  await refreshAccount(shell, true);
  expect(window.contents.sent).toContainEqual([
    'vantle:state',
    { ui: { account: expect.objectContaining({ loggedIn: true, name: 'ann' }) } },
  ]);
  expect(shell.accounts.lastUsed()).toMatchObject({ userId: 'ann', localId: 'default' });
  expect(window.contents.sent).toContainEqual([
    'vantle:state',
    { ui: { searchQueryUrl: 'https://search.brave.com/search?q=' } },
  ]);
  await shell.sessionForLocalId('default').cookies.remove(url, settings.authCookie); // as on a page of the service
  expect(shell.accounts.lastUsed()).toBeNull();
});

const restore = (): unknown => shell.openUnifiedShell({ forceNew: true });
const expire = () => (shell.sessionForLocalId('default').cookies as FakeCookies).emit('known', []);
/** As at the next start, if the engine was killed before it had deleted the cookie. */
const refuse = () => {
  vi.mocked(postJson).mockResolvedValue({ ok: false, status: 401, json: () => ({}) } as never);
  forgetAccount(shell, 'default');
  return refreshAccount(shell, true);
};

test.each([
  ['expired closes if it was restored at startup', restore, expire, []],
  ['expired stays if the user switches to the account', () => shell.openAccountWindow('default'), expire, ['default']],
  ['ended with the last run closes once the service refuses it', restore, refuse, []],
])('a window whose sign-in has %s', async (_what, open, end, left) => {
  open();
  await signIn('default', 'ann');
  await refreshAccount(shell, true);
  await end();
  await new Promise((resolve) => setTimeout(resolve, 50));
  await expect.poll(shown).toEqual(left);
});

test('a response that arrives after signing out does not sign the user back in', async () => {
  shell.openUnifiedShell({ forceNew: true });
  await signIn('default', 'ann');
  let answer = () => {};
  vi.mocked(postJson).mockImplementation(
    () =>
      new Promise((resolve) => {
        answer = () => resolve({ json: () => ({ result: { userId: 'ann' } }) } as never);
      }),
  );
  const refresh = refreshAccount(shell, true);
  await expect.poll(() => vi.mocked(postJson).mock.calls.length).toBeGreaterThan(0);
  forgetAccount(shell, 'default');
  answer();
  await refresh;
  expect(shell.accounts.list()).toEqual([]);
});

test("signing in where another account's data is stored opens a separate window", async () => {
  shell.accounts.bind('ann', 'Ann', true);
  shell.accounts.signOut('ann');
  shell.openUnifiedShell({ forceNew: true });
  await signIn('default', 'bob');
  const own = () => shell.accounts.find('bob')?.localId;
  await expect.poll(() => shown().join() === own()).toBe(true);
  expect(await shell.sessionForLocalId('default').cookies.get({ url, name: settings.authCookie })).toEqual([]);
  expect(await shell.sessionForLocalId(own()).cookies.get({ url, name: settings.authCookie })).toMatchObject([
    { value: 'bob' },
  ]);
});

test("signing in on a page in someone else's window opens a new window, and both users stay signed in", async () => {
  shell.openUnifiedShell({ forceNew: true });
  await signIn('default', 'ann');
  await expect.poll(() => shell.accounts.list()).toHaveLength(1);
  const speaking: string[] = [];
  ownSignIns.of(shell, shell.identities.default).on('changed', (token) => speaking.push(token));
  await signIn('default', 'bob');
  await expect.poll(() => shown().length).toBe(2);
  const tokens = await Promise.all(
    shell.accounts
      .list()
      .map(({ localId }) => shell.sessionForLocalId(localId).cookies.get({ url, name: settings.authCookie })),
  );
  expect(tokens).toMatchObject([[{ value: 'ann' }], [{ value: 'bob' }]]);
  expect(speaking).toEqual([]); // her pushes and tasks were not interrupted
  const { lastUsedAt } = shell.accounts.find('ann')!;
  await refreshAccount(shell, true);
  expect(shell.accounts.find('ann')?.lastUsedAt).toBe(lastUsedAt); // her window was not used
});

test('a service that returns a different user each time opens only one window and mixes no accounts', async () => {
  shell.openUnifiedShell({ forceNew: true });
  await signIn('default', 'ann');
  await expect.poll(() => shell.accounts.list()).toHaveLength(1);
  let count = 0;
  vi.mocked(postJson).mockImplementation(
    async () => ({ ok: true, json: () => ({ result: { userId: `u${++count}` } }) }) as never,
  );
  await refreshAccount(shell, true);
  expect(shown()).toEqual(['default']);
  await signIn('default', 'bob');
  await expect.poll(shown).toHaveLength(2);
  for (const localId of shown()) await refreshAccount(shell, true, localId);
  expect(shown()).toHaveLength(2);
});

test("signing in where the last user deleted their data leaves no window behind in nobody's name", async () => {
  const { localId } = shell.accounts.bind('bob', 'Bob');
  shell.accounts.signOut('bob');
  shell.openUnifiedShell({ forceNew: true });
  await signIn('default', 'bob');
  await expect.poll(shown).toEqual([localId]);
});

test('signing in to a known account through "Add account" reopens its existing data', async () => {
  const { localId } = shell.accounts.bind('bob', 'Bob');
  const pending = shell.accounts.pendingLocalId();
  shell.state.pendingAccountWindows.set(pending, 'adding');
  shell.openUnifiedShell({ profileId: pending });
  await signIn(pending, 'bob');
  await expect.poll(shown).toEqual([localId]);
  expect(await shell.sessionForLocalId(localId).cookies.get({ url, name: settings.authCookie })).toMatchObject([
    { value: 'bob' },
  ]);
});
