import { createHash } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { breachProvider, checkBreaches } from './breach-range.ts';

const hash = (password: string) => createHash('sha1').update(password).digest('hex').toUpperCase();
let answer: (request: IncomingMessage, response: ServerResponse) => unknown;
const seen: IncomingMessage[] = [];
const server = createServer((request, response) => {
  seen.push(request);
  answer(request, response);
});
let lookup: NonNullable<ReturnType<typeof breachProvider>>;
beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  lookup = breachProvider(`http://127.0.0.1:${(server.address() as AddressInfo).port}/range`, { loopback: true })!;
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});
const logins = (...passwords: string[]) => passwords.map((password, index) => ({ id: `${index}`, password }));
const { signal } = new AbortController();

test('a check finds leaked and reused passwords, and sends only five characters of each hash', async () => {
  answer = (_, response) =>
    response.end(`${hash('leaked').slice(5).toLowerCase()} : 3\r\n${hash('harmless').slice(5)}:0\n\n`);
  const found = await checkBreaches(logins('leaked', 'own', 'leaked', 'twice', 'twice', 'harmless'), lookup, signal);
  expect(found).toEqual({
    checked: 6,
    compromised: 2,
    safe: 4,
    reused: 2,
    truncated: false,
    findings: [
      { id: '0', compromised: true, reused: true },
      { id: '2', compromised: true, reused: true },
      { id: '3', compromised: false, reused: true },
      { id: '4', compromised: false, reused: true },
    ],
  });
  expect(seen.map(({ url }) => url).sort()).toEqual(
    ['leaked', 'own', 'twice', 'harmless'].map((password) => `/range/${hash(password).slice(0, 5)}`).sort(),
  );
  const names = seen.flatMap(({ headers }) => Object.keys(headers));
  expect([...new Set(names)].sort()).toEqual(['accept', 'cache-control', 'connection', 'host']);
  expect(await checkBreaches(logins(...Array(501).fill('same')), lookup, signal)).toMatchObject({
    checked: 500,
    truncated: true,
  });
});

test.each<[string, typeof answer]>([
  ['a redirect', (_, response) => response.writeHead(302, { location: '/elsewhere' }).end()],
  ['an error', (_, response) => response.writeHead(500).end()],
  ['something other than hashes', (_, response) => response.end('<html>')],
  ['too much', (_, response) => response.end(' '.repeat(2 * 1024 * 1024 + 1))],
])('a check fails if the provider returns %s', async (_, misbehave) => {
  answer = misbehave;
  await expect(checkBreaches(logins('one'), lookup, signal)).rejects.toThrow();
});

test('a canceled check sends no more requests', async () => {
  answer = () => {};
  const cancel = new AbortController();
  seen.length = 0;
  const check = checkBreaches(logins(...Array.from({ length: 20 }, (_, index) => `p${index}`)), lookup, cancel.signal);
  await expect.poll(() => seen.length).toBe(4);
  cancel.abort();
  await expect(check).rejects.toThrow();
  expect(seen.length).toBe(4);
});

test.each([
  'http://range.example/',
  'https://ann@range.example/',
  'https://range.example/?key=1',
  'https://range.example/#top',
  'range',
])('%s is not a valid provider address', (address) => expect(breachProvider(address, { loopback: true })).toBeNull());
