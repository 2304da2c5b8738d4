import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { type App, startApp } from './harness/app.ts';
import { openTab, type Page, until } from './harness/page.ts';

const SOON = { timeout: 60_000 };
const HANG = 'setTimeout(() => { for (;;); })';

test('a hung page shows a notice and is reported to its own site, and a hung window offers to reload', async () => {
  await using app = await startApp({ args: ['--url=https://quibnet.test/home'] });
  const frame = await app.window();
  const home = await app.tab('/home');
  const triggers = () =>
    app.service.received
      .filter(({ path }) => path === '/api/perfSnapshotCaptureNoAuth')
      .map(({ body }) => JSON.parse(body).input.trigger)
      .filter((trigger) => trigger !== 'self-snapshot');
  await home.run('setTimeout(() => { for (const end = performance.now() + 800; performance.now() < end; ); })');
  await expect.poll(triggers, SOON).toContain('long-task');

  await openTab(frame, 'alpha.test/page?title=Asks');
  await (await app.tab('Asks')).run('setTimeout(alert); 0');
  await frame.until("document.querySelector('.page-dialog')?.checkVisibility()");
  await frame.click('.tab:not(.active)'); // an open dialog in one tab must not hide that another one hangs
  await home.run(HANG);
  await frame.until("document.querySelector('.trouble.unresponsive')?.innerText.includes('isn’t responding')");
  await expect.poll(triggers, SOON).toContain('renderer-unresponsive');
  await frame.click('.trouble.unresponsive button');
  await home.until("document.readyState === 'complete'");
  await frame.until("!document.querySelector('.trouble')");

  await frame.run(`globalThis.isOld = true; ${HANG}`);
  expect(await app.answer('Reload')).toContain('This window isn’t responding');
  await frame.until("!globalThis.isOld && document.querySelectorAll('.tab').length > 0");
  await expect.poll(() => app.questions()).toBe(0);
  await app.stop();
  await expect.poll(triggers, SOON).toContain('app-quit');
}, 150_000);

test('after a click in a hung page, shortcuts still work, and F5 reloads it', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page?title=Endless'] });
  const frame = await app.window();
  const page = await app.tab('Endless');
  await page.run(`globalThis.isOld = true; ${HANG}`);
  await frame.until("document.querySelector('.trouble.unresponsive')");
  await frame.click('.guest-frame');
  await frame.press('F5');
  await page.until('!globalThis.isOld');
}, 60_000);

test('a page that logs in an endless loop is interrupted before it stops the whole browser', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page?title=Chatty'] });
  const frame = await app.window();
  const page = await app.tab('Chatty');
  await page.run('setTimeout(() => { for (let line = 0; ; line++) console.log(line); }); 0');
  await page.until('true');
  await frame.press('Control+t');
  await frame.until("document.querySelectorAll('.tab').length === 2");
}, 120_000);

/** Resolves once the page hangs: keys pressed before that do not count as late. */
async function hang(app: App, page: Page, ms: number): Promise<{ ends: Promise<unknown> }> {
  const begins = new Promise<void>((resolve) =>
    app.protocol.listen((_method, { args }) => args?.[0]?.value === 'hangs' && resolve()),
  );
  await page.send('Runtime.enable');
  const ends = page.run(
    `console.log('hangs'); for (const end = performance.now() + ${ms}; performance.now() < end; ); 0`,
  );
  await begins;
  return { ends };
}

test('shortcuts pressed while a page hangs are discarded once it responds', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page?title=Letter'] });
  const frame = await app.window();
  await openTab(frame, 'alpha.test/page?title=Busy');
  const page = await app.tab('Busy');
  await page.run("document.body.innerHTML = '<input id=field>'; field.focus(); 0");
  await page.hasKeyboard();
  const { ends } = await hang(app, page, 4000);
  const pressed = [page.press('Control+w'), page.press('x'), page.press('Control+Shift+w')];
  await frame.click('.tab:not(.active)');
  await ends;
  await Promise.all(pressed);
  await frame.click('.tab:not(.active)');
  await page.type('y');
  await page.until("field.value === 'y'");
  expect(await frame.run("document.querySelectorAll('.tab').length")).toBe(2);
  await page.press('Control+w');
  await frame.until("document.querySelectorAll('.tab').length === 1");
}, 60_000);

test('an address opens that is typed after Ctrl+T while the page does not respond', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page?title=Busy'] });
  const page = await app.tab('Busy');
  await page.hasKeyboard();
  const { ends } = await hang(app, page, 1500);
  await Promise.all([ends, ...['Control+t', ...'beta.test/note', 'Enter'].map((key) => page.press(key))]);
  await app.tab('beta.test/note');
  await app.tab('Busy');
});

test('a paused page leaves its keys to the engine, but only the user can close the window', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page?title=Other'] });
  const frame = await app.window();
  await openTab(frame, 'alpha.test/page?title=Paused');
  const page = await app.tab('Paused');
  await page.send('Debugger.enable');
  const pause = async () => {
    await page.hasKeyboard();
    const paused = new Promise<void>((resolve) =>
      app.protocol.listen((method) => method === 'Debugger.paused' && resolve()),
    );
    await page.run('globalThis.isOld = true; void setTimeout(() => { debugger; })');
    await paused;
  };
  await pause();
  await frame.send('Page.reload'); // what the engine does on F5
  await page.until('!globalThis.isOld');
  await pause();
  await frame.send('Page.close'); // and on Ctrl+W
  expect(await app.answer('Close tab')).toContain('Close the tab or the whole window?');
  await frame.until("document.querySelectorAll('.tab').length === 1");
});

test('pages receive mouse events while their window is busy', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page'] });
  const frame = await app.window();
  const page = await app.tab('alpha.test/page');
  await page.run("addEventListener('mousemove', () => { globalThis.heard = true; }); 0");
  // Only while a window is still opening does the engine ask it who gets the mouse.
  let x = 800;
  await until(async () => {
    await page.run('globalThis.heard = false');
    const busy = frame.run('for (const end = performance.now() + 3000; performance.now() < end; ); 0');
    await delay(500);
    void frame.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: ++x, y: 400 });
    const heard = page.until('globalThis.heard').then(() => true);
    return Promise.race([busy.then(() => false), heard]);
  }, 'a mouse event that did not wait for the window');
});
