import { expect, test } from 'vitest';
import type { Fields } from './connection.ts';
import { CookieMirror } from './cookie-mirror.ts';
import { type CookieCommand, PartitionCookies } from './cookies.ts';

const url = 'https://quibnet.test';
const cookie = (value: string) => ({ name: 'auth', value, domain: 'quibnet.test', path: '/' });

/** Without a keyring, so that nothing is known of the cookies that the engine has. */
function partition(live: CookieCommand) {
  const cookies = new PartitionCookies({
    partition: '',
    mirror: new CookieMirror({ read: () => null, write() {} }, () => null),
    watched: { url, names: ['auth'] },
    live: () => live,
    canBorrow: true,
    hasStorage: () => true,
    borrow: (work) => work(live),
  });
  const changes: string[] = [];
  cookies.on('changed', ({ cookie: { value }, removed }) => changes.push(`${removed ? '-' : '+'}${value}`));
  return { cookies, changes };
}

test('a cookie of an earlier start is seen to go, also as the first thing that happens', async () => {
  let stored: Fields[] = [cookie('old')];
  const { cookies, changes } = partition(async (method) => {
    if (method === 'Network.deleteCookies') stored = [];
    return { cookies: stored };
  });
  await cookies.remove(url, 'auth');
  expect(changes).toEqual(['+old', '-old']);
});

test('an engine that died before it wrote them has the service’s cookies as they were last', async () => {
  let stored: Fields[] = [cookie('old')];
  const live: CookieCommand = async (method, params) => {
    const { domain, value } = (params ?? {}) as Fields;
    if (method === 'Network.setCookie') stored = [cookie(value)];
    if (method === 'Network.deleteCookies') {
      const found = stored.filter((one) => one.domain === domain).map((one) => one.value);
      await null; // meanwhile the engine sets what comes next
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

test('what a slow page says last is no news', async () => {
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
