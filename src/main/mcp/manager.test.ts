import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { appRoot } from '../base/paths.ts';
import { reaper } from '../base/reaper.ts';
import { McpManager, type McpManagerOptions } from './manager.ts';
import { startToolSite, type ToolSite } from './testing/site.ts';

let folder: string;
let site: ToolSite | null = null;
const managers: McpManager[] = [];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'mcp-'));
});
afterEach(async () => {
  vi.useRealTimers();
  await Promise.all(managers.splice(0).map((manager) => manager.dispose()));
  site?.close();
  site = null;
  rmSync(folder, { recursive: true });
});

/** A second manager on the same folder simulates a restart. */
function start(options: Partial<McpManagerOptions> = {}): McpManager {
  const manager = new McpManager({
    prepareSpawn: async (command, args) => ({ command, args, env: {} }),
    openExternal: (url) => void fetch(url),
    folder: () => folder,
    ...options,
  });
  managers.push(manager);
  return manager;
}

const program = (way: string) => ({
  name: way,
  transport: 'stdio',
  command: process.execPath,
  args: [join(import.meta.dirname, 'testing/program.mjs'), way],
});
test('public servers from the registry can be listed and called, even after a restart', async () => {
  const modules = join(appRoot(), 'node_modules/@modelcontextprotocol');
  const manager = start();
  for (const name of ['everything', 'memory'])
    manager.addServer({
      name,
      transport: 'stdio',
      command: process.execPath,
      args: [join(modules, `server-${name}/dist/index.js`)],
      env: { MEMORY_FILE_PATH: join(folder, 'memory.json') },
    });
  expect(await manager.listTools('everything')).toContainEqual(
    expect.objectContaining({ name: 'echo', inputSchema: expect.objectContaining({ type: 'object' }) }),
  );
  expect(await manager.call('everything', 'echo', { message: 'hi' })).toEqual({
    ok: true,
    content: [{ type: 'text', text: 'Echo: hi' }],
  });
  const entities = [{ name: 'Ada', entityType: 'person', observations: ['counts'] }];
  expect(await manager.call('memory', 'create_entities', { entities })).toMatchObject({ ok: true });

  const again = start();
  expect(again.listServers()).toMatchObject([{ name: 'everything', status: 'disconnected' }, { name: 'memory' }]);
  const { content } = await again.call('memory', 'read_graph');
  expect(content[0]?.text).toContain('counts');
  expect(statSync(join(folder, 'servers.json')).mode & 0o777).toBe(0o600);
}, 60_000);

test('a server that crashes, hangs, floods, or sends garbage does not affect the others', async () => {
  vi.stubEnv('SOME_TOKEN', 'secret');
  const manager = start();
  for (const way of ['well', 'rubbish', 'hang', 'flood']) manager.addServer(program(way));
  const pidOf = async (server: string) => Number((await manager.call(server, 'pid')).content[0]?.text);

  const first = await pidOf('well');
  const left = Number((await manager.call('well', 'leave')).content[0]?.text);
  expect(() => process.kill(left, 0)).not.toThrow();
  expect(await manager.call('well', 'die')).toMatchObject({
    ok: false,
    error: expect.stringContaining('stopped before'),
  });
  expect(await pidOf('well')).not.toBe(first);
  expect(await pidOf('rubbish')).toBeGreaterThan(0);
  expect((await manager.call('well', 'secrets')).content[0]?.text).not.toContain('SOME_TOKEN');
  vi.unstubAllEnvs();

  const flooded = manager.call('flood', 'pid');
  const hanging = start({ connectMs: 1000 }).call('hang', 'pid');
  expect(await hanging).toEqual({ ok: false, content: [], error: 'Could not connect to hang: It isn’t responding' });
  const [before, from] = [process.cpuUsage(), performance.now()];
  for (let i = 0; i < 50; i++) expect(await pidOf('well')).toBeGreaterThan(0);
  await delay(1000);
  const { user, system } = process.cpuUsage(before);
  expect((user + system) / 1000 / (performance.now() - from)).toBeLessThan(0.4);
  await manager.removeServer('flood');
  expect(await flooded).toMatchObject({ ok: false });

  manager.addServer({ name: 'gone', transport: 'stdio', command: 'no-such-program' });
  expect(await manager.call('gone', 'x')).toMatchObject({
    error: expect.stringContaining('is not installed on this computer'),
  });
  await Promise.all(managers.map((one) => one.dispose()));
  await vi.waitFor(() => expect(reaper.size()).toBe(0), 10_000);
  expect(() => process.kill(left, 0)).toThrow(); // including its background processes
}, 60_000);

test('a server that needs a sign-in asks once and stays signed in', async () => {
  site = await startToolSite();
  const server = { name: 'my site/a', transport: 'http', url: `${site.url}/mcp`, headers: { 'X-Key': `\${KEY}` } };
  const manager = start();
  manager.addServer({ ...server, env: { KEY: 'mine' } });
  expect(await manager.call(server.name, 'say')).toMatchObject({
    ok: false,
    error: expect.stringContaining('sign in'),
  });
  expect(await manager.auth(server.name)).toEqual({ ok: true });
  expect(manager.listServers()).toMatchObject([{ status: 'connected', toolCount: 1 }]);
  expect(readdirSync(join(folder, 'oauth'))).toEqual(['my_site_a']);

  const openExternal = vi.fn();
  const again = start({ openExternal });
  expect(await again.call(server.name, 'say')).toEqual({
    ok: true,
    content: [
      { type: 'text', text: 'say' },
      { type: 'json', text: '{"type":"audio","data":"AA=="}', mimeType: 'application/json' },
    ],
  });

  // Five calls that find the sign-in expired renew it once, and restarting the server loses no call.
  site.calls.length = 0;
  site.expire();
  const five = await Promise.all(Array.from({ length: 5 }, () => again.call(server.name, 'say')));
  expect(five.every(({ ok }) => ok)).toBe(true);
  site.restart();
  expect(await again.call(server.name, 'say')).toMatchObject({ ok: true });
  expect([site.renewals, site.calls.length]).toEqual([1, 6]);

  // Its keys go only to the server itself, not to the sign-in site or another server of the same name.
  const sent = (host: string) =>
    new Set(site!.keys.filter((line) => line.startsWith(host)).map((line) => line.split(' ')[1]));
  expect([sent('127.0.0.1').has('tokenmine'), sent('localhost')]).toEqual([true, new Set([''])]);
  const other = await startToolSite();
  again.addServer({ ...server, url: `${other.url}/mcp`, headers: {} });
  expect(await again.call(server.name, 'say')).toMatchObject({ ok: false });
  other.close();
  expect(other.keys.filter((line) => line.includes('token'))).toEqual([]);
  expect(openExternal).not.toHaveBeenCalled();
}, 60_000);

test('a call is sent only once, even if it fails, and has no time limit', async () => {
  site = await startToolSite();
  const manager = start();
  manager.addServer({ name: 'site', transport: 'http', url: `${site.url}/mcp` });
  expect(await manager.auth('site')).toEqual({ ok: true });
  expect(await manager.call('site', 'break')).toMatchObject({ ok: false, error: expect.stringContaining('was lost') });
  expect(site.calls).toEqual(['break']);

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const long = manager.call('site', 'wait');
  while (!site.calls.includes('wait')) await new Promise(setImmediate);
  expect(manager.isCalling).toBe(true);
  vi.advanceTimersByTime(6 * 60_000);
  site.release();
  expect(await long).toMatchObject({ ok: true });
  expect([site.calls, manager.isCalling]).toEqual([['break', 'wait'], false]);
}, 60_000);

test('a refused sign-in reports the error and the sign-in address', async () => {
  site = await startToolSite();
  const refuse = (url: string) =>
    void fetch(`${new URL(url).searchParams.get('redirect_uri')}?error=access_denied<b>`).then(async (reply) =>
      pages.push(await reply.text()),
    );
  const pages: string[] = [];
  const manager = start({ openExternal: refuse });
  manager.addServer({ name: 'site', transport: 'http', url: `${site.url}/mcp` });
  expect(await manager.auth('site')).toEqual({
    ok: false,
    error: 'access_denied<b>',
    authorizationUrl: expect.stringContaining('/authorize?'),
  });
  await vi.waitFor(() => expect(pages[0]).toContain('access_denied&#60;b&#62;'));
  expect(readFileSync(join(folder, 'servers.json'), 'utf8')).toContain('/mcp');

  // A pending sign-in ends when its server is removed.
  const asked = Promise.withResolvers<void>();
  const patient = start({ openExternal: () => asked.resolve() });
  const answer = patient.auth('site');
  await asked.promise;
  await patient.removeServer('site');
  expect(await answer).toMatchObject({ ok: false, error: expect.stringMatching(/given up|removed/) });
});
