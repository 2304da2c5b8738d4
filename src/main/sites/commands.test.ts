/*
 * Sends commands to a main process started for each test, and checks the answers together with
 * their effects: the cookies that remain, and the requests that reach a local HTTP server. The
 * steps within a test build on each other, because cookies, the prepared answer to the question
 * and cached icons carry over to the next one.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { NO_PAGE } from '../../shared/bridge/sites.ts';
import { startMain } from '../shell/testing/main.ts';

test('clearing site data needs confirmation and affects only the given hosts', async () => {
  await using main = startMain();
  const { platform, ask, open } = main;
  const window = await open();
  const { cookies } = platform.sessions.default;
  // The last name ends like the first but not after a dot, so it must survive.
  for (const domain of ['example.com', 'a.b.example.com', 'notexample.com'])
    await cookies.set({ url: `https://${domain}/`, domain, name: 'n', value: 'v' });
  const clear = (args: object) => ask(window, 'clear-site-data', args);
  expect(await clear({ domain: '*.example.com', subdomains: true, types: ['cookies'] })).toEqual({
    ok: false,
    reason: 'cancelled',
  });
  // From here on, the question counts as confirmed.
  platform.answer = 1;
  expect(await clear({ domain: '*.Example.com', subdomains: true, types: ['cookies'] })).toEqual({
    ok: true,
    hosts: ['example.com', 'a.b.example.com'],
  });
  expect((await cookies.get({})).map(({ domain }) => domain)).toEqual(['notexample.com']);
  // Trimming and removing the dot leave no host, so siteToClear gives null and no question is
  // asked.
  expect(await clear({ domain: ' . ' })).toEqual({ ok: false });

  const secret = await open({ privateSessionId: 'secret' }); // has its own data, and clears only that
  expect(await ask(secret, 'clear-site-data', { domain: 'notexample.com', types: ['cookies'] })).toMatchObject({
    ok: true,
  });
  expect(await cookies.get({})).toHaveLength(1);
});

test('an icon is fetched only once, even if that fails, unless its page could load it', async () => {
  await using main = startMain();
  const { ask, open } = main;
  const window = await open();
  const asked: string[] = [];
  const server = createServer(({ url = '' }, response) => {
    asked.push(url);
    if (url === '/missing') response.statusCode = 404;
    if (url !== '/untyped') response.setHeader('content-type', url === '/sign-in' ? 'text/html' : 'image/png; x=1');
    response.end(url === '/large' ? Buffer.alloc(600_000) : 'abc');
  }).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const icon = (path: string, site = origin) => ask(window, 'fetch-icon', { url: origin + path, site });
  // Both requests for '/icon' share one promise, so the server sees a single one.
  expect(await Promise.all(['/icon', '/icon', '/missing', '/sign-in', '/untyped'].map((path) => icon(path)))).toEqual([
    'data:image/png;base64,YWJj',
    'data:image/png;base64,YWJj',
    null,
    NO_PAGE,
    'data:;base64,YWJj',
  ]);
  // The 404 is answered from the cache, while NO_PAGE isn't kept, so '/sign-in' is requested
  // again. The 600,000 bytes exceed the limit of 524,288.
  expect([await icon('/missing'), await icon('/sign-in'), await icon('/large')]).toEqual([null, NO_PAGE, NO_PAGE]);
  expect(asked.sort()).toEqual(['/icon', '/large', '/missing', '/sign-in', '/sign-in', '/untyped']);
  expect(await ask(window, 'fetch-icon', { url: 'data:image/png,x' })).toBeNull();
  expect(await icon('/from-outside', 'https://example.com/')).toBeNull();
  // Still six: neither the data address nor the request on behalf of another site reached the
  // server.
  expect(asked).toHaveLength(6);
  server.close();
});
