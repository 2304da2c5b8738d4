import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test, vi } from 'vitest';
import { FakeSessions } from '../../platform/testing/fake-session.ts';
import type { Cookie, CookieToSet } from '../../platform/index.ts';
import { startFarProxy } from './far-proxy.ts';
import { assertBrowsableUrl } from './private-hosts.ts';
import { SharedCookies } from './shared-cookies.ts';

/** The owner of a domain decides where it points and can change that at any time. */
vi.mock('node:dns', async (original) => ({
  ...(await original<typeof import('node:dns')>()),
  lookup: (_name: string, _options: object, done: (error: null, found: object[]) => void) =>
    done(null, [{ address: '127.0.0.1', family: 4 }]),
}));

test('only public addresses are allowed', () => {
  const near =
    'localhost localhost:81 app.localhost printer.local 0.0.0.0 [::1] [::ffff:127.0.0.1] [fd12:3456::1] [fe80::1] 127.0.0.1 2130706433 10.1.2.3 0.1.2.3 169.254.169.254 192.168.0.1 172.16.0.1 172.31.255.255 100.64.0.1';
  for (const host of near.split(' '))
    expect(() => assertBrowsableUrl(`https://${host}/`), host).toThrow(/^browse: refusing private\/loopback host "/);
  for (const host of '172.32.0.1 100.128.0.1 192.169.0.1 8.8.8.8 local.test'.split(' '))
    assertBrowsableUrl(`http://${host}/`);
  expect(() => assertBrowsableUrl('ftp://a.test/')).toThrow('browse: only http(s) URLs are allowed (got ftp:)');
  expect(() => assertBrowsableUrl('a "b"')).toThrow('browse: invalid URL "a \\"b\\""');
});

test('hostnames that resolve to this computer are refused, over HTTP and HTTPS', async () => {
  const heard = vi.fn();
  const server = createServer(heard).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  const { port } = server.address() as AddressInfo;
  const proxy = await startFarProxy();
  const place = { host: '127.0.0.1', port: proxy.port, agent: false };
  const plain = new Promise((_, reject) =>
    request({ ...place, path: `http://plain.example:${port}/` })
      .on('error', reject)
      .end(),
  );
  await expect(plain).rejects.toThrow('socket hang up');
  const status = await new Promise((resolve) =>
    request({ ...place, method: 'CONNECT', path: `secure.example:${port}` })
      .on('connect', ({ statusCode }) => resolve(statusCode))
      .end(),
  );
  expect(status).toBe(502);
  for (const host of ['plain.example', 'secure.example'])
    expect(proxy.failureOf(host)?.message).toBe(`browse: refusing private/loopback host "${host}"`);
  expect(heard).not.toHaveBeenCalled();
  proxy.close();
  server.close();
});

test('requests go through the system proxy, except for local names', async () => {
  const asked: string[] = [];
  const outer = createServer().listen(0, '127.0.0.1');
  outer.on('connect', ({ url }, socket) => {
    asked.push(url ?? '');
    socket.end('HTTP/1.1 200 OK\r\n\r\nhello');
  });
  await new Promise((resolve) => outer.once('listening', resolve));
  vi.stubEnv('https_proxy', `http://127.0.0.1:${(outer.address() as AddressInfo).port}`);
  const proxy = await startFarProxy();
  const connect = (path: string) =>
    new Promise<[number | undefined, string]>((resolve) =>
      request({ host: '127.0.0.1', port: proxy.port, agent: false, method: 'CONNECT', path })
        .on('connect', async ({ statusCode }, socket, head) =>
          resolve([statusCode, head.toString() + (await socket.setEncoding('utf8').toArray()).join('')]),
        )
        .end(),
    );
  expect(await connect('far.example:443')).toEqual([200, 'hello']);
  for (const near of ['router:443', 'app.localhost:443', '10.0.0.1:443'])
    expect(await connect(near)).toMatchObject([502, '']);
  expect(asked).toEqual(['far.example:443']);
  vi.unstubAllEnvs();
  proxy.close();
  outer.close();
});

test('cookie changes are synced both ways, and cookies rejected by one side are kept on the other', async () => {
  const users = new FakeSessions().default.cookies;
  const others = new FakeSessions().default.cookies;
  const unseen = {
    cookies: (): Promise<Cookie[]> => others.get({}),
    async setCookies(cookies: CookieToSet[]) {
      for (const cookie of cookies) {
        if (cookie.expirationDate === 1) await others.remove(cookie.url, cookie.name);
        else if (cookie.name !== 'odd') await others.set(cookie);
      }
    },
  };
  const shared = new SharedCookies(users, unseen);
  const url = 'https://a.test/';
  const names = async (jar: typeof users) => (await jar.get({})).map(({ name, value }) => name + value).sort();
  for (const name of ['one', 'odd', 'old']) await users.set({ url, name, value: '1' });
  await shared.bring();
  expect(await names(others)).toEqual(['old1', 'one1']);
  await others.set({ url, name: 'one', value: '2' });
  await others.remove(url, 'old');
  await shared.takeBack();
  expect(await names(users)).toEqual(['odd1', 'one2']);
  await users.remove(url, 'one');
  await shared.bring();
  expect(await names(others)).toEqual([]);
});
