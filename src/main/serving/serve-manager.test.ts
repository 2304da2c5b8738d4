import { execFile, execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, openSync, symlinkSync, truncateSync, writeFileSync, writeSync } from 'node:fs';
import { get, type IncomingHttpHeaders } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { CapabilityGate } from '../daemon/capability-gate.ts';
import { GrantStore } from '../daemon/grant-store.ts';
import { USER, whyNot } from '../sandbox/testing/ordinary-user.ts';
import { ServeManager } from './serve-manager.ts';

const notes = 'https://notes.quibnet.test';
const baseDir = mkdtempSync(join(tmpdir(), 'serving-'));
const own = join(baseDir, 'apps/notes.quibnet.test');
const store = new GrantStore();
const manager = new ServeManager(notes, new CapabilityGate({ store, baseDir, bundledBinaries: [] }));
let end = () => {};
const life = (ended: () => void) => {
  end = ended;
  return () => {};
};
let served: { port: number; url: string };

type Reply = { status: number; headers: IncomingHttpHeaders; body: Buffer };
/** Requests exactly this path; `fetch` would normalize it. */
const ask = (path: string, headers: Record<string, string> = {}, { port } = served): Promise<Reply> =>
  new Promise((resolve, reject) => {
    get({ host: '127.0.0.1', port, path, headers, agent: false }, async (response) => {
      const body = Buffer.concat(await response.toArray());
      resolve({ status: response.statusCode ?? 0, headers: response.headers, body });
    }).on('error', reject);
  });

const BIG = 5 * 1024 ** 3;

beforeAll(async () => {
  await expect(manager.serve({}, life)).rejects.toThrow(/^PermissionDenied: /);
  store.grant(notes, { serve: true });
  await expect(manager.serve({ dir: '../other' }, life)).rejects.toThrow(/^ScopeViolation: /);
  served = await manager.serve({}, life);
  mkdirSync(join(own, 'folder'));
  writeFileSync(join(own, 'index.html'), 'the start');
  writeFileSync(join(own, 'a b.TXT'), '0123456789');
  writeFileSync(join(own, 'empty'), '');
  writeFileSync(join(baseDir, 'grants.json'), 'secret');
  symlinkSync(join(baseDir, 'grants.json'), join(own, 'link'));
  execFileSync('mkfifo', [join(own, 'pipe')]);
  const film = join(own, 'film.mp4');
  writeFileSync(film, '');
  truncateSync(film, BIG);
  writeSync(openSync(film, 'r+'), 'far away', BIG - 8);
});
afterAll(() => end());

test('whole files and byte ranges are served', async () => {
  const whole = { status: 200, range: undefined, text: '0123456789' };
  const none = (total: number) => ({ status: 416, range: `bytes */${total}`, text: '' });
  const part = (range: string, text: string) => ({ status: 206, range: `bytes ${range}/10`, text });
  const cases: [string, ReturnType<typeof none> | typeof whole][] = [
    ['bytes=0-3', part('0-3', '0123')],
    ['bytes=8-', part('8-9', '89')],
    ['bytes=8-70', part('8-9', '89')],
    ['bytes=-3', part('7-9', '789')],
    ['bytes=-70', part('0-9', '0123456789')],
    ['bytes=-0', none(10)],
    ['bytes=10-', none(10)],
    ['bytes=5-1', none(10)],
    ['bytes=-', whole],
    ['bytes=0-1,3-4', whole],
    ['lines=0-1', whole],
  ];
  for (const [range, expected] of cases) {
    const { status, headers, body } = await ask('/a%20b.TXT?again', { range });
    expect({ status, range: headers['content-range'], text: body.toString() }, range).toEqual(expected);
    expect(headers).toMatchObject({ 'content-type': 'text/plain; charset=utf-8', 'accept-ranges': 'bytes' });
  }
  expect((await ask('/')).body.toString()).toBe('the start');
  expect((await ask('/empty')).status).toBe(200);
  expect(await ask('/empty', { range: 'bytes=0-10' })).toMatchObject({
    status: 416,
    headers: { 'content-range': 'bytes */0' },
  });
});

test('only regular files in the folder are served', async () => {
  for (const path of [
    '/missing',
    '/folder',
    '/pipe',
    '/link',
    '/../../grants.json',
    '/%2e%2e/%2e%2e/grants.json',
    '/%',
  ])
    expect(await ask(path), path).toMatchObject({ status: 404, body: Buffer.from('not found') });
});

test('only the app and what it serves can read the files', async () => {
  const other = await manager.serve({ dir: 'folder' }, life);
  const allowed = async (origin: string) => (await ask('/', { origin })).headers['access-control-allow-origin'];
  expect(await allowed(notes)).toBe(notes);
  expect(await allowed(other.url)).toBe(other.url);
  expect(await allowed('https://evil.test')).toBe(notes);
  expect(await ask('/', { host: `evil.test:${served.port}` })).toMatchObject({ status: 403, body: Buffer.alloc(0) });
  manager.unserve(other.port);
  await expect(ask('/', {}, other)).rejects.toThrow('ECONNREFUSED');
});

test.skipIf(whyNot !== '')('another user of this computer cannot read the files', async () => {
  const look = `fetch('${served.url}').then(async (reply) => console.log(reply.status + (await reply.text())))`;
  const { stdout } = await promisify(execFile)('sudo', ['-n', '-u', USER, process.execPath, '-e', look]);
  expect(stdout).toBe('403\n');
});

test('a 5 GB video is streamed without being held in memory', async () => {
  expect((await ask('/film.mp4', { range: `bytes=${BIG - 8}-` })).body.toString()).toBe('far away');
  const before = process.memoryUsage().rss;
  let size = 0;
  await new Promise<void>((resolve, reject) => {
    get(`${served.url}/film.mp4`, { agent: false }, (response) => {
      response.on('data', (chunk: Buffer) => {
        size += chunk.length;
        if (size > 50e6) response.destroy();
      });
      response.on('close', resolve);
    }).on('error', reject);
  });
  expect(process.memoryUsage().rss - before).toBeLessThan(200e6);
});
