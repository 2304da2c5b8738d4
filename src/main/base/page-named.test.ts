import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { isNear } from './near.ts';
import { httpForPage } from './page-named.ts';

const trust = { serviceOrigin: 'https://service.test', trustedOrigins: [] };
const asked: string[] = [];
const server = createServer(({ headers, url }, response) => {
  asked.push(headers.host + url!);
  if (url === '/away') response.writeHead(302, { location: `http://127.0.0.2:${port}/there` });
  response.end('here');
});
let port: number;

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '0.0.0.0', resolve));
  port = (server.address() as AddressInfo).port;
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

test('external pages cannot reach this computer under any name, and local sites only their own server', async () => {
  const ask = (host: string, path = '/', page = 'https://example.com/') =>
    httpForPage(`http://${host}:${port}${path}`, page, trust, {}).then(
      (reply) => reply.text(),
      (error: Error) => error.message,
    );
  for (const host of ['127.0.0.1', '2130706433', '[::ffff:127.0.0.1]', '0.0.0.0', 'localhost', 'a.localhost'])
    expect(await ask(host)).toMatch(/^Refused/);
  expect(asked).toEqual([]);
  const own = `http://localhost:${port}/page`;
  expect(await ask('localhost', '/', own)).toBe('here');
  expect(await ask('localhost', '/away', own)).toMatch(/^Refused/);
  expect(asked).toEqual([`localhost:${port}/`, `localhost:${port}/away`]);
});

test.each([
  ['10.1.2.3', true],
  ['172.32.0.1', false],
  ['192.168.1.1', true],
  ['8.8.8.8', false],
  ['fd00::1', true],
  ['64:ff9b::a01:203', true],
  ['64:ff9b::808:808', false],
  ['2606:4700::1111', false],
])('%s is local: %s', (address, isSo) => expect(isNear(address)).toBe(isSo));
