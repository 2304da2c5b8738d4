import { expect, test } from 'vitest';
import type { Fields } from './connection.ts';
import { PageGone } from '../errors.ts';
import { CookieMirror } from './cookie-mirror.ts';
import { type CookieCommand, fromEngine, PartitionCookies } from './cookies.ts';

const url = 'https://quibnet.test';
const cookie = (value: string) => ({ name: 'auth', value, domain: 'quibnet.test', path: '/' });

/** Has no keyring, so nothing is known about the cookies that the engine already has. */
function partition(
  live: CookieCommand,
  { mirror = new CookieMirror({ read: () => null, write() {} }, () => null), isUnread = false } = {},
) {
  const cookies = new PartitionCookies({
    partition: '',
    mirror,
    watched: { url, names: ['auth'] },
    live: () => live,
    canBorrow: true,
    hasStorage: () => true,
    hasKept: () => true,
    forgetKept() {},
    findUnread: async () => isUnread && cookies.noteUnread(),
    borrow: (work) => work(live),
  });
  const changes: string[] = [];
  cookies.on('changed', ({ cookie: { value }, removed }) => changes.push(`${removed ? '-' : '+'}${value}`));
  return { cookies, changes };
}

test('the removal of a cookie from an earlier run is reported, even as the first change', async () => {
  let stored: Fields[] = [cookie('old')];
  const { cookies, changes } = partition(async (method) => {
    if (method === 'Network.deleteCookies') stored = [];
    return { cookies: stored };
  });
  await cookies.remove(url, 'auth');
  expect(changes).toEqual(['+old', '-old']);
});

test.each([
  ['deleted in the last run', false, ['known', '-old']],
  ['unreadable in this run', true, []],
])('cookies that are missing at the first look were %s', async (_, isUnread, reported) => {
  const mirror = new CookieMirror({ read: () => null, write() {} }, () => null);
  mirror.write('', { cookies: [fromEngine(cookie('old'))], pending: [] });
  const { cookies, changes } = partition(async () => ({ cookies: [] }), { mirror, isUnread });
  cookies.on('known', () => changes.push('known'));
  await cookies.look();
  await cookies.look();
  expect(changes).toEqual(reported);
});

test('after a crash, the engine gets back the service cookies it had not saved', async () => {
  let stored: Fields[] = [cookie('old')];
  const live: CookieCommand = async (method, params) => {
    const { domain, value } = (params ?? {}) as Fields;
    if (method === 'Network.setCookie') stored = [cookie(value)];
    if (method === 'Network.deleteCookies') {
      const found = stored.filter((one) => one.domain === domain).map((one) => one.value);
      await null; // meanwhile the engine sets the next cookie
      stored = stored.filter((one) => !found.includes(one.value));
    }
    return { cookies: stored };
  };
  const { cookies, changes } = partition(live);
  for (const last of [[cookie('new')], [], [cookie('old')]]) {
    stored = last;
    await cookies.lookThrough(live);
    cookies.engineDied();
    stored = [cookie('old')];
    await Promise.all(cookies.takePending().map(({ method, params }) => live(method, params as never)));
    await cookies.lookThrough(live);
    expect(stored).toEqual(last);
  }
  expect(changes).toEqual(['+new', '-new', '+old']);
});

test('cookies are read and changed even if the page asked first closes', async () => {
  const open: CookieCommand[] = [];
  const closes: CookieCommand = async () => {
    open.shift();
    throw new PageGone('closed');
  };
  const stays: CookieCommand = async (method, params) => {
    if (method === 'Network.setCookie') stored = [cookie((params as Fields).value)];
    return { cookies: stored };
  };
  let stored: Fields[] = [cookie('one')];
  const { cookies } = partition((...args) => open[0]!(...args));
  open.push(closes, stays);
  expect(await cookies.get({ name: 'auth' })).toMatchObject([{ value: 'one' }]);
  open.unshift(closes);
  await cookies.set({ url, name: 'auth', value: 'two' });
  expect(stored).toMatchObject([{ value: 'two' }]);
});

test('an outdated answer from a slow page is ignored', async () => {
  const answers: ((cookies: Fields[]) => void)[] = [];
  const live: CookieCommand = () => new Promise((resolve) => answers.push((cookies) => resolve({ cookies })));
  const { cookies, changes } = partition(live);
  const looks = [cookies.lookThrough(live), cookies.lookThrough(live), cookies.lookThrough(live)];
  answers[0]!([cookie('one')]);
  await looks[0];
  answers[2]!([]);
  await looks[2];
  answers[1]!([cookie('one')]);
  await looks[1];
  expect(changes).toEqual(['+one', '-one']);
});
