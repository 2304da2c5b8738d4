import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ConsoleEntry, NetworkEntry, SeenNode } from '../../shared/inspected.ts';
import type { Window } from '../window.ts';
import { click, openGuest, serveSite, startTestPlatform, type TestPlatform } from './testing/site.ts';

const soon = { timeout: 20_000 };
let platform: TestPlatform;
let window: Window;
let site: Awaited<ReturnType<typeof serveSite>>;
let other: Awaited<ReturnType<typeof serveSite>>;
/** Ends the response to the last "/slow" request. */
let letGo: (() => void) | null = null;

beforeAll(async () => {
  other = await serveSite({
    '/frame': '<script>console.log("from the frame"); fetch("/in-frame")</script>',
    '/in-frame': 'x',
  });
  site = await serveSite({
    '/': '<title>First</title><script>console.warn("early", { a: 1 }); fetch("/before")</script>',
    '/before': 'x',
    '/next': `<style>p { color: red } #one { color: blue; margin: 4px !important }</style>
      <script>console.log("first %s", "words"); fetch("/missing"); new Worker("/worker")</script>
      <p id="one" style="margin: 9px">Text</p><iframe src="http://localhost:${other.port}/frame"></iframe>
      <img src="/slow"><script>nowhere()</script>`,
    '/worker': (_request, response) =>
      void response
        .writeHead(200, { 'content-type': 'text/javascript' })
        .end('fetch("/in-worker"); console.log("worker")'),
    '/in-worker': 'x',
    '/slow': (_request, response) => {
      letGo = () => void response.writeHead(200, { 'content-type': 'image/png' }).end();
    },
  });
  platform = await startTestPlatform();
  window = await platform.openWindow();
}, 120_000);
afterAll(async () => {
  await platform?.end();
  site?.close();
  other?.close();
});

const paths = (entries: Iterable<NetworkEntry>) =>
  [...new Set([...entries].map(({ url }) => new URL(url).pathname))].filter((path) => path !== '/favicon.ico').sort();

test('the inspector sees all requests and messages, including earlier ones and those of iframes and workers', async () => {
  const { page, settled } = await openGuest(platform, window, `${site.origin}/`);
  await settled();
  const inspection = await page.inspect();
  const messages: ConsoleEntry[] = [];
  const requests = new Map<string, NetworkEntry>();
  inspection.on('console', (entry) => messages.push(entry));
  inspection.on('network', (entry) => requests.set(entry.id, entry));
  await expect.poll(() => paths(requests.values()), soon).toEqual(['/', '/before']);
  await expect.poll(() => messages.map(({ text }) => text), soon).toContainEqual(expect.stringContaining('early'));

  await page.load(`${site.origin}/next`);
  const all = ['/frame', '/in-frame', '/in-worker', '/missing', '/next', '/slow', '/worker'];
  const now = () => [...requests.values()].filter(({ document }) => document === messages.at(-1)?.document);
  await expect.poll(() => paths(now()), soon).toEqual(all);
  const slow = () => now().find(({ url }) => url.endsWith('/slow'))!;
  expect(slow()).toMatchObject({ state: 'running', status: 0 });
  letGo!();
  await expect.poll(() => slow().state, soon).toBe('done');
  expect(slow().phases!.wait).toBeGreaterThan(0);
  expect(now().find(({ url }) => url.endsWith('/missing'))).toMatchObject({ status: 404, method: 'GET' });
  await expect
    .poll(() => messages.map(({ text }) => text).join('\n'), soon)
    .toMatch(/first words.*(from the frame.*worker|worker.*from the frame)/s);
  expect(messages.find(({ text }) => text.includes('nowhere is not defined'))?.level).toBe('error');

  await page.load(`http://localhost:${other.port}/frame`); // in another process
  await expect.poll(() => paths(now()), soon).toEqual(['/frame', '/in-frame']);
  const latest = () => messages.filter(({ document }) => document === messages.at(-1)?.document);
  await expect.poll(() => latest().map(({ text }) => text), soon).toContain('from the frame');

  await page.run('for (let i = 0; i < 9000; i++) console.log("flood", i)');
  const isLastThere = () => inspection.consoleSince(0).some(({ text }) => text === 'flood 8999');
  await expect.poll(isLastThere, soon).toBe(true);
  expect(messages.some(({ text }) => text.includes('left out'))).toBe(true);
  expect(messages.length).toBeLessThan(6000);

  inspection.end();
  const count = messages.length;
  await page.run('console.log("unheard")');
  expect(messages.length).toBe(count);
}, 120_000);

test('values can be expanded, elements can be picked, and throttling ends with the inspection', async () => {
  letGo = null;
  const { page, settled } = await openGuest(platform, window, `${site.origin}/next`);
  await expect.poll(() => letGo, soon).not.toBeNull();
  // If inspection begins just as a cross-site frame arrives, that frame stays paused (seen in 156).
  const hasFrame = 'performance.getEntriesByType("resource").some(({ name }) => name.endsWith("/frame"))';
  await expect.poll(() => page.run(hasFrame), soon).toBe(true);
  const inspection = await page.inspect();
  const run = (expression: string) => inspection.evaluate(expression, { awaitPromise: true, replMode: true });
  expect(await run('const x = await Promise.resolve(2); x * 21')).toMatchObject({
    threw: false,
    value: { type: 'number', text: '42' },
  });
  expect(await run('missing')).toMatchObject({ threw: true, value: { type: 'error' } });
  const { value } = await run('({ list: [1, "a"], word: "b" })');
  expect(value.text).toBe('{list: Array(2), word: "b"}');
  const [list] = await inspection.expand(value.id!);
  expect(list).toMatchObject({ name: 'list', value: { text: '[1, "a"]' } });

  const find = (node: SeenNode, name: string): SeenNode | undefined =>
    node.name === name ? node : node.children?.map((child) => find(child, name)).find(Boolean);
  const shallow = await inspection.document(2, []);
  const body = find(shallow, 'body')!;
  expect(find(shallow, 'p')).toBeUndefined();
  const p = find(await inspection.document(2, [body.id]), 'p')!;
  expect(p.attributes).toContainEqual(['id', 'one']);
  let changes = 0;
  inspection.on('changed', () => changes++);
  await expect
    .poll(async () => {
      const before = changes;
      await inspection.document(2, [body.id]);
      await delay(700);
      return changes - before;
    }, soon)
    .toBe(0); // inspecting changes nothing
  const { rules, rect } = await inspection.element({ selector: '#one' });
  expect(rect.w).toBeGreaterThan(0);
  const declared = rules.flatMap(({ selector, declarations }) =>
    declarations.map(({ name, value, isOverridden }) => `${selector} ${name}: ${value}${isOverridden ? ' -' : ''}`),
  );
  expect(declared).toEqual(
    expect.arrayContaining(['#one color: blue', 'p color: red -', '#one margin: 4px', 'element.style margin: 9px -']),
  );

  const picked: number[] = [];
  inspection.on('picked', (id) => picked.push(id));
  await inspection.pick(true);
  const { connection, sessionId } = page.target!;
  const at = { x: rect.x + 5, y: rect.y + 5 };
  void connection.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...at }, sessionId);
  void click(page, at.x, at.y);
  await expect.poll(() => picked, soon).toEqual([p.id]);

  inspection.setThrottle({ offline: true, latencyMs: 0, downloadBps: 0, uploadBps: 0 });
  const reach = () => page.run('fetch("/before").then(() => "reached", () => "offline")');
  expect(await reach()).toBe('offline');
  await page.run(
    'globalThis.busy = setInterval(function busy() { for (const end = performance.now() + 50; performance.now() < end;); }, 60); 0',
  );
  const { functions } = await inspection.profile(1000);
  await page.run('clearInterval(busy)');
  expect(functions.find(({ name }) => name === 'busy')?.selfMs).toBeGreaterThan(50);
  inspection.end();
  await expect.poll(reach, soon).toBe('reached');
  letGo!();
  await settled();
}, 120_000);
