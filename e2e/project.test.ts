/*
 * End-to-end tests of the app in project mode, run against the sidecar script that QUIB_SIDECAR
 * names. They cover failed startup and retry, two windows sharing a sidecar across a crash, and
 * saved window state. Requests travel from the test into a page, from there by fetch to the
 * sidecar's /ask, and on to the program; status and body come back the same way. Files that steer
 * a run, such as orders or saved settings, are written before the app starts, which is why some
 * tests pass start: false.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { buildProjectIfNeeded } from '../scripts/build.ts';
import { type App, type AppOptions, startApp } from './harness/app.ts';
import { noKeyring, startWithKeyring } from './harness/keyring.ts';
import { type Page, until } from './harness/page.ts';

const SIDECAR = join(import.meta.dirname, 'sidecar/server.mjs');
beforeAll(buildProjectIfNeeded);

/**
 * Tests spread this and override single fields. A test that passes its own env has to spread
 * project.env into it, or QUIB_SIDECAR is lost.
 */
const project: AppOptions = { project: true, env: { QUIB_SIDECAR: SIDECAR } };
/** The client in the window with this number, once it is shown. */
async function client(app: App, number: number): Promise<Page> {
  const page = await app.tab(`windowId=${number}`);
  await page.until("document.querySelector('#size')");
  return page;
}
/** The sidecar forwards it to the program. */
const ask = async (page: Page, method: string, path: string, { body = '', token = '' } = {}) => {
  // The script is built as text, so values go through JSON.stringify to survive quotes. The token
  // is left out when empty, and the body is sent only with POST because fetch rejects a GET that
  // has one.
  const [status, text] = await page.run<[number, string]>(
    `fetch('/ask?' + new URLSearchParams(${JSON.stringify({ path, ...(token && { token }) })}), { method: '${method}', ${method === 'POST' ? `body: ${JSON.stringify(body)}` : ''} }).then((reply) => reply.json())`,
  );
  // An empty body stays '' instead of reaching JSON.parse, which would throw. A bare refusal
  // therefore reads [401, ''].
  return [status, text ? JSON.parse(text) : ''];
};
const pid = (page: Page) => page.run<string>("fetch('/pid').then((reply) => reply.text())");

test('a window shows what it is waiting for and why startup failed, and can retry', async () => {
  await using app = await startApp({ ...project, start: false });
  const orders = join(app.home, 'orders');
  writeFileSync(orders, '{"exit": 7}');
  await app.start();
  const frame = await app.window();
  await frame.until("problem.textContent === 'Sidecar exited with code 7'");
  app.launch();
  const other = await app.window(1);
  // The second window is opened after the failure and has to show it too.
  await other.until("problem.textContent === 'Sidecar exited with code 7'");
  // This replaces the order to exit with 7 before the retry is clicked, so the next start goes
  // differently.
  writeFileSync(orders, '{"wait": 2000}');
  await frame.click('#again');
  await frame.until("message.textContent.startsWith('Downloading local database')");
  await client(app, 1);
  await frame.until("document.querySelector('section').hidden");
  await client(app, 2); // which had also given up
  await other.click('#close');
  await until(async () => (await app.windows()).length === 1, 'the end of the second window');
  const page = await client(app, 1);
  // The id is read now because the page that can report it is gone by the end.
  const server = Number(await pid(page));
  // The handler makes closing ask first. Chromium only honours it after the user has interacted
  // with the page, hence the click on the field.
  await page.run("addEventListener('beforeunload', (event) => event.preventDefault())");
  await page.click('#field');
  await frame.click('#close');
  // Staying must leave the page usable with the keyboard back in it, since the next attempt to
  // close comes from a shortcut typed there.
  await frame.click('text=Stay');
  await page.hasKeyboard();
  await page.press('Control+Shift+w');
  await frame.click('text=Leave');
  // Closing the last window has to end both the app and its sidecar. The latter shows as its
  // directory vanishing from /proc.
  await until(() => !app.running && !existsSync(`/proc/${server}`), 'the end of everything');
}, 120_000);

// noKeyring works as the condition for skipping and also as text at the end of the title, so a
// skipped run can say why.
test.skipIf(noKeyring)(
  `two windows share one sidecar, which restarts after a crash${noKeyring}`,
  async () => {
    await using cleanup = new AsyncDisposableStack();
    const app = await startWithKeyring(cleanup, project);
    const first = await client(app, 1);
    expect(await app.windows()).toHaveLength(1); // the next one is the second
    expect(await first.run('electronAPI.getPlatform()')).toBe(process.platform);
    await first.run("electronAPI.openProjectInNewWindow('/my project')");
    const second = await client(app, 2);
    // Spreading the parameters into an array makes this check their order as well as their values.
    expect(await second.run('[...new URLSearchParams(location.search)]')).toEqual([
      ['theme', 'light'],
      ['windowId', '2'],
      ['skipSplash', '1'],
      ['openProject', '/my project'],
    ]);
    const before = await pid(first);
    expect(await pid(second)).toBe(before);

    await second.click('#field');
    await second.hasKeyboard();
    // Text that exists only in the page: it is still there after the crash only if the page was
    // not reloaded on its own.
    await second.type('draft');
    const port = await second.run('location.port');
    // SIGKILL can't be caught, so the sidecar gets no chance to shut down in an orderly way.
    process.kill(Number(before), 'SIGKILL');
    const frame = await app.window(1);
    await frame.until("document.body.innerText.includes('The sidecar has restarted. Copy')");
    expect(await second.run('field.value')).toBe('draft');
    await frame.click('text=Reload');
    // One click on Reload moves both windows to the new sidecar, recognised by its different port.
    for (const page of [first, second]) await page.until(`location.port !== '${port}' && electronAPI && field`);
    expect(await pid(second)).not.toBe(before);
    expect(await second.run('new URLSearchParams(location.search).get("openProject")')).toBe('/my project');

    await first.run("electronAPI.publish.secretSet('neon:token/a', 'a 5ecret')");
    // Closing the window can cut off the reply to this very call, so a rejection is expected and
    // ignored.
    await first.run('electronAPI.closeWindow(); 0').catch(() => {});
    await until(async () => (await app.windows()).length === 1, 'the end of the first window');
    // The name contains a slash, which would split the path; base64url turns it into a single
    // segment.
    const key = Buffer.from('neon:token/a').toString('base64url');
    expect(await ask(second, 'GET', `/publish/secret/${key}`)).toEqual([200, { value: 'a 5ecret' }]);
    expect(await ask(second, 'GET', `/publish/secret/${key}`, { token: 'wrong' })).toEqual([401, '']);
    expect(await ask(second, 'GET', '/capture-preview', { token: 'wrong' })).toEqual([401, '']);
    const file = join(app.home, '.quib-vantle/publish-secrets.enc');
    // File and output are joined so that one check covers both: the secret is neither stored in
    // plain text nor printed.
    expect(readFileSync(file, 'utf8') + app.output).not.toContain('5ecret');

    const origin = await second.run('location.origin');
    const url = encodeURIComponent(`${origin}/failing`);
    const [status, picture] = await ask(second, 'GET', `/capture-preview?url=${url}&vw=390&vh=844`);
    // Base64 of a PNG begins with iVBOR, because every PNG starts with the same signature.
    expect([status, picture]).toMatchObject([
      200,
      { width: 390, height: 844, imageBase64: expect.stringMatching(/^iVBOR/) },
    ]);
    const run = (script: string, more = {}) =>
      ask(second, 'POST', '/run-in-preview', { body: JSON.stringify({ url: origin, script, ...more }) });
    expect(await run('size.textContent', { viewport: { width: 500, height: 400 } })).toEqual([
      200,
      { result: '500 400' },
    ]);
    // A promise that never settles leaves the time limit as the only way for this call to end.
    expect(await run('new Promise(() => {})', { timeoutMs: 100 })).toEqual([
      500,
      { error: 'runInPreview timed out after 100ms' },
    ]);
    expect(await ask(second, 'POST', '/publish/click-at', { body: '{"x":1,"y":1}' })).toEqual([
      404,
      { ok: false, error: 'no publish webview' },
    ]);
  },
  180_000,
);

test('window size, position, theme, and zoom are restored, and external links open in the browser', async () => {
  const programs = mkdtempSync(join(tmpdir(), 'programs-'));
  const opened = join(programs, 'opened');
  // It takes the place of the system's opener and records its arguments. Because it appends, a
  // link opened twice would leave two lines and fail the exact comparison below.
  writeFileSync(join(programs, 'xdg-open'), `#!/bin/sh\necho "$*" >> ${opened}\n`, { mode: 0o755 });
  // The folder comes first in PATH so that this xdg-open is found before an installed one.
  const env = { ...project.env, PATH: `${programs}:${process.env.PATH}` };
  await using preview = createServer((_, response) => response.end('Preview')).listen(0, '127.0.0.1');
  await using app = await startApp({ ...project, env, start: false });
  const folder = join(app.home, '.quib-vantle');
  mkdirSync(folder);
  const place = { x: 60, y: 40, width: 1000, height: 700, isMaximized: false, isFullScreen: false };
  writeFileSync(join(folder, 'window-state.json'), JSON.stringify(place));
  writeFileSync(join(folder, 'settings.json'), '{"theme": "vim", "uiZoomLevel": 2}');
  await app.start();
  const frame = await app.window();
  const page = await client(app, 1);
  await frame.until("document.querySelector('section').hidden");
  expect(await frame.run('[outerWidth, outerHeight, getComputedStyle(document.body).backgroundColor]')).toEqual([
    1000,
    700,
    'rgb(0, 0, 0)',
  ]);
  // Electron scales by 1.2 for each zoom level, so level 2 gives 1.2 × 1.2 = 1.44. The tolerance
  // absorbs rounding.
  await page.until('Math.abs(devicePixelRatio - 1.44) < 0.01');
  await until(() => preview.listening, 'a server');
  const away = `http://localhost:${(preview.address() as AddressInfo).port}/`;
  await page.run(
    `document.body.append(Object.assign(document.createElement('a'), { href: '${away}', textContent: 'Away' }))`,
  );
  await page.click('text=Away');
  await until(() => existsSync(opened), 'the link in the browser');
  expect(readFileSync(opened, 'utf8')).toBe(`${away}\n`);
  // The title is unchanged, so the click did not also navigate the window itself.
  expect(await page.run('document.title')).toBe('Client');
  await page.hasKeyboard();
  await page.press('Control+-');
  await page.until('electronAPI.getZoomLevel().then((level) => level < 2)');
  await page.run('electronAPI.toggleMaximizeWindow()');
  await until(
    () => readFileSync(join(folder, 'window-state.json'), 'utf8').includes('"isMaximized": true'),
    'its state',
  );
  // Only the flag changes. The saved bounds remain those of the unmaximized window, 1000 by 700,
  // so there is a size to go back to.
  expect(JSON.parse(readFileSync(join(folder, 'window-state.json'), 'utf8'))).toEqual({ ...place, isMaximized: true });
  expect(readdirSync(join(folder, 'logs')).join()).toContain('vantle-');
}, 120_000);
