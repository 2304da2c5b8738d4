/*
 * Sends real TLS requests to a server on this machine that answers by path and records what it
 * receives. The local host list leads `site.test` and its subdomains to the server's random port
 * and supplies the authority that signed its certificate, so the addresses need neither DNS nor a
 * port.
 */
import { createServer as createPlain } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { http, postJson, setLocalHosts } from './http.ts';
import { authority, certificate, key } from './testing/certificate.ts';

/**
 * Never cleared: the test that compares the whole list has to run before the others that reach the
 * server.
 */
const seen: { path: string; authorization: string | undefined; body: string }[] = [];
const server = createServer({ key, cert: certificate }, async (request, response) => {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  seen.push({
    path: request.url!,
    authorization: request.headers.authorization,
    body: Buffer.concat(chunks).toString(),
  });
  if (request.url === '/away') response.writeHead(302, { location: 'https://other.site.test/there' }).end();
  else if (request.url === '/down') response.writeHead(302, { location: 'http://site.test/' }).end();
  else if (request.url === '/big') response.end(Buffer.alloc(5000));
  else if (request.url === '/slow') response.write('…');
  else response.end('{"result":1}');
});

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  setLocalHosts([
    { name: 'site.test', address: '127.0.0.1', port: (server.address() as AddressInfo).port, ca: authority, spki: '' },
  ]);
});
// `/slow` never ends its response, so open connections are closed first; otherwise the server
// would wait for them.
afterAll(() => {
  setLocalHosts([]);
  server.closeAllConnections();
  server.close();
});

test('a token is sent only to the requested address, never to a redirect target', async () => {
  expect((await postJson('https://site.test/api', { input: 1 }, { token: 'secret' })).json()).toEqual({ result: 1 });
  // A token lowers the default redirect limit from 5 to 0, so the 302 itself is the reply. Without
  // one, the next call goes on to `/there`, which the same server answers as a subdomain of
  // `site.test`.
  expect((await http('https://site.test/away', { token: 'secret' })).status).toBe(302);
  expect((await http('https://site.test/away')).url).toBe('https://other.site.test/there');
  expect(seen).toEqual([
    { path: '/api', authorization: 'Bearer secret', body: '{"input":1}' },
    { path: '/away', authorization: 'Bearer secret', body: '' },
    { path: '/away', authorization: undefined, body: '' },
    { path: '/there', authorization: undefined, body: '' },
  ]);
});

// `/big` is refused by its Content-Length of 5000 before the body is read.
test.each([
  ['a response that is too large', '/big', { maxBytes: 1000 }, /larger/],
  ['a server that is too slow', '/slow', { timeoutMs: 100 }, /timeout|aborted/i],
  ['a redirect to plain HTTP', '/down', {}, /insecure/],
])('%s is refused', async (_, path, options, reason) => {
  await expect(http(`https://site.test${path}`, options)).rejects.toThrow(reason);
});

test('trusting local hostnames does not weaken certificate checks for other hosts', async () => {
  const plain = createPlain().listen(0, '127.0.0.1');
  await new Promise((resolve) => plain.once('listening', resolve));
  // An IP address matches no local name, so this request goes without the test authority, although
  // it is the same server.
  await expect(http(`https://127.0.0.1:${(server.address() as AddressInfo).port}/`)).rejects.toThrow(/certificate/i);
  plain.close();
});
