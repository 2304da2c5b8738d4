/*
 * Launches the browser from outside and judges it by exit codes, output, open tabs and saved
 * files. Each test has an app of its own, which `await using` disposes of when the test ends, even
 * after a failure. Where files must be in place before the first start, the app is created with
 * `start: false` and started later. The wait for an exit is set up before the event can arrive,
 * since it fires only once.
 */
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { until } from './harness/page.ts';

const patient = { timeout: 30_000 };

test('a second launch passes its address to the running browser, but never to a private window', async () => {
  await using app = await startApp();
  const own = await app.window();
  // People type as soon as they see a window, and the engine loses keys while it has no page.
  expect(await own.run("performance.getEntriesByType('visibility-state')[0].name")).toBe('hidden');
  await own.press('Control+Shift+N');
  await app.window(1);
  // One address comes as an option and one as a bare argument, behind a flag that is neither. Both
  // must arrive.
  const second = app.launch(['--flag', '--url=https://alpha.test/article', 'https://alpha.test/page?title=Behind']);
  // The pair is exit code and signal: the second process ends by itself, without an error.
  expect(await once(second, 'exit')).toEqual([0, null]);
  for (const address of ['https://alpha.test/article', 'https://alpha.test/page?title=Behind'])
    await expect.poll(() => app.tabs(), patient).toContain(address);
  // The tab list holds bare addresses, so only the text of the ordinary window shows that the
  // pages went there. Two windows in the end mean that none was added for them.
  await own.until("document.body.innerText.includes('alpha.test')");
  expect(await app.windows()).toHaveLength(2);
});

test('a launch while the browser is quitting starts it again with the new address', async () => {
  await using app = await startApp();
  await app.window();
  const ended = once(app.main, 'exit');
  app.main.kill('SIGTERM');
  // Not awaiting the exit first is the point: the signal has only begun the shutdown when this
  // launch comes.
  const next = app.launch(['https://alpha.test/page?title=Late']);
  await ended;
  await expect.poll(() => app.read('dock-store.json'), patient).toContain('title=Late');
  // A null exit code means that this process still runs, so it became the browser instead of
  // handing its address over.
  expect(next.exitCode).toBeNull();
});

test('started at login, the browser shows no window until asked, then works normally', async () => {
  await using app = await startApp({ args: ['--background'] });
  await until(() => app.output.includes('headless (no window, by design)'), 'the end of the start');
  expect([await app.windows(), app.running]).toEqual([[], true]);
  app.launch();
  const window = await app.window();
  const exited = once(app.main, 'exit');
  await window.send('Page.close');
  expect(await exited).toEqual([0, null]);
});

test('the first start opens the page that the download came with, but only once', async () => {
  await using app = await startApp({ start: false });
  app.service.behave('/api/consumeInstallIntent', {
    body: JSON.stringify({ result: { openUrl: 'https://quibnet.test/apps' } }),
  });
  mkdirSync(join(app.home, '.quib-vantle'));
  writeFileSync(join(app.home, '.quib-vantle/install-intent'), 'abcdefgh23\n');
  await app.start();
  await expect.poll(() => app.tabs(), patient).toContain('https://quibnet.test/apps');
  const asked = () =>
    app.service.received.filter(({ path }) => path === '/api/consumeInstallIntent').map(({ body }) => body);
  // The line break after the code in the file must not reach the service.
  expect(asked()).toEqual(['{"input":{"code":"abcdefgh23"}}']);
  await app.stop();
  await app.start();
  await app.window();
  // The list covers both starts, so one entry means that the second start did not ask again.
  expect(asked()).toHaveLength(1);
});

// Reads the version request and answers like an old engine.
const oldEngine = `#!/bin/sh
printf '{"id":1,"result":{"product":"Chrome/101.0.1"}}\\0' >&4
exec sleep 1`;

// Without the m flag, ^ and $ mark the ends of the whole output and the dot stops at a line break,
// so a second line would fail the match.
test.each<[string, Record<string, string>, RegExp]>([
  ['an invalid service address', { QUIB_SERVICE_ORIGIN: 'quibnet.test' }, /^QUIB_SERVICE_ORIGIN must be .*\n$/],
  ['a missing engine', { QUIB_CHROMIUM: '/nowhere/chromium' }, /^Chromium at \/nowhere\/chromium .*\n$/],
  ['an outdated engine', { QUIB_CHROMIUM: './old-engine' }, /^Chromium 101\.0\.1 is too old.*\n$/],
])('%s is reported in one sentence, and saved data stays unchanged', async (_, env, sentence) => {
  await using app = await startApp({ start: false, env });
  const saved = join(app.userData, 'browser-accounts.json');
  mkdirSync(app.userData, { recursive: true });
  // Cut off on purpose: a start that parsed and rewrote this file could not leave it as it is.
  writeFileSync(saved, '{"version":1');
  if (env.QUIB_CHROMIUM === './old-engine') writeFileSync(join(app.home, 'old-engine'), oldEngine, { mode: 0o755 });
  const started = app.launch();
  expect(await once(started, 'exit')).toEqual([1, null]);
  expect(app.output).toMatch(sentence);
  expect(app.read('browser-accounts.json')).toBe('{"version":1');
});

test('the system proxy is used for outside addresses but not for local ones', async () => {
  const asked: string[] = [];
  const proxy = createServer((request, response) => {
    asked.push(request.url!);
    response.end('<title>By proxy</title>');
  }).on('connect', ({ url }, socket) => {
    // For https, a client asks the proxy for a tunnel with CONNECT, which never reaches the
    // request handler above.
    asked.push(url!);
    socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  try {
    await using app = await startApp({ env: { http_proxy: address, https_proxy: address } });
    await app.tab('chat.quibnet.test');
    app.launch(['http://outside.example/page']);
    expect(await (await app.tab('outside.example')).run('document.title')).toBe('By proxy');
    expect(asked.filter((url) => url.includes('.test'))).toEqual([]);
  } finally {
    proxy.close();
  }
});
