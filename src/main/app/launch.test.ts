import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Cookie, Emitter, type Platform, type Window } from '../../platform/index.ts';
import { settingsFor } from '../../shared/settings.ts';
import type { Shell, ShellOpenOptions } from '../shell/context.ts';
import { Launch } from './launch.ts';

const origin = 'https://quibnet.test';

/** A fake desktop with one cookie store, a gate that only records calls, and a shell that only counts them. */
function desktop({
  argv = ['quib-vantle'],
  account = null,
  owner = null,
}: {
  argv?: string[];
  account?: { localId: string } | null;
  /** Whose tabs the first account has. */
  owner?: { signedOut: true } | null;
} = {}) {
  const jar = new Map<string, Cookie>();
  const changed = new Emitter<{ changed: [{ cookie: Cookie; removed: boolean; cause: 'explicit' }] }>();
  const cookies = {
    get: async ({ name }: { name?: string }) => [...jar.values()].filter((cookie) => cookie.name === name),
    on: changed.on.bind(changed),
  };
  const opened: ShellOpenOptions[] = [];
  const gates: { pages: string[]; closed: boolean }[] = [];
  const windows = new Emitter<{ 'focus-changed': [Window | null] }>();
  const openPage = async ({ url }: { url: string }) => {
    const gate = { pages: [url], closed: false };
    gates.push(gate);
    const events = new Emitter<{ closed: [] }>();
    return Object.assign(events, {
      destroyed: false,
      show() {},
      focus() {},
      contents: {
        ...{ url, loading: false, once() {}, insertStyle: async () => {} },
        load: async (page: string) => void gate.pages.push(page),
      },
      close: () => {
        gate.closed = true;
        events.emit('closed');
      },
    });
  };
  const platform = {
    sessions: { default: { cookies, contents: () => [] } },
    windows: Object.assign(windows, { openPage, all: () => [] }),
  } as unknown as Platform;
  const shell = {
    userData,
    accounts: { lastUsed: () => account, byLocalId: () => owner },
    windows: { all: () => [], externalOpenTarget: () => null },
    openUnifiedShell: (options: ShellOpenOptions) => void opened.push(options),
  } as unknown as Shell;
  const launch = new Launch({
    platform,
    settings: settingsFor(origin),
    shell,
    env: {},
    argv,
    packaged: true,
    giveUp: () => {},
  });
  const change = (cookie: Partial<Cookie>, removed = false) => {
    const full = {
      name: 'auth_token',
      value: 'token',
      domain: '.quibnet.test',
      path: '/',
      secure: true,
      httpOnly: true,
      sameSite: 'lax',
      ...cookie,
    } as Cookie;
    if (!removed) jar.set(full.name + full.domain, full);
    changed.emit('changed', { cookie: full, removed, cause: 'explicit' });
  };
  return { launch, opened, gates, change };
}

let userData: string;
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'vantle-launch-'));
  vi.spyOn(console, 'log').mockImplementation(() => {});
});
afterEach(() => rmSync(userData, { recursive: true, force: true }));

test('when signed out, the requested address waits for the sign-in cookie', async () => {
  const { launch, opened, gates, change } = desktop();
  await launch.launchQuibVantle('https://a.test/', 'external');
  expect(gates).toEqual([{ pages: [`${origin}/oauth?origin=https%3A%2F%2Fquibnet.test`], closed: false }]);
  change({ name: 'other' });
  change({ value: '' });
  change({ domain: 'evilquibnet.test' });
  change({}, true);
  expect(opened).toEqual([]);
  change({});
  expect([opened, gates[0]!.closed]).toEqual([[{ externalUrl: 'https://a.test/' }], true]);
  change({ value: 'renewed' });
  expect(opened).toHaveLength(1);
  await launch.launchQuibVantle('https://b.test/');
  expect([opened[1], gates.length]).toEqual([{ initialUrl: 'https://b.test/' }, 1]);
});

test('a sign-in link opens in the open sign-in window, and the latest launch decides what follows', async () => {
  const { launch, opened, gates, change } = desktop();
  await launch.launchQuibVantle('https://a.test/');
  const link = `${origin}/auth/magic-link/verify?token=once`;
  await launch.launchQuibVantle(link, 'external');
  expect(gates.map(({ pages }) => pages.at(-1))).toEqual([link]);
  change({});
  expect(opened).toEqual([{ initialUrl: undefined }]);
});

test('an address on the command line overrides any other', async () => {
  const { launch, opened, change } = desktop({ argv: ['quib-vantle', '--url=https://c.test/'] });
  change({});
  await launch.launchQuibVantle('https://a.test/', 'external');
  expect(opened).toEqual([{ initialUrl: 'https://c.test/' }]);
});

test('the next start knows whether the user is signed in without loading a page', async () => {
  const inAnHour = Date.now() / 1000 + 3600;
  const starts = async (before: (change: ReturnType<typeof desktop>['change']) => void) => {
    before(desktop().change);
    return desktop().launch.hasQuibAuth();
  };
  expect(await starts(() => {})).toBe(false);
  expect(await starts((change) => change({ expirationDate: inAnHour }))).toBe(true);
  expect(await starts(() => {})).toBe(true);
  expect(await desktop({ owner: { signedOut: true } }).launch.hasQuibAuth()).toBe(false); // whatever the other records say
  expect(await starts((change) => change({ expirationDate: inAnHour }, true))).toBe(false);
  expect(await starts((change) => change({ expirationDate: inAnHour - 7200 }))).toBe(false);
  expect(await starts((change) => change({}))).toBe(false); // expired with the last run
});

test('no sign-in is needed if a non-default account is signed in', async () => {
  const signedIn = (localId: string) => desktop({ account: { localId } }).launch.hasQuibAuth();
  expect([await signedIn('a-1'), await signedIn('default')]).toEqual([true, false]);
});
