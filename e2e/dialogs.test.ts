import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { CALM, startApp } from './harness/app.ts';

const SOON = { timeout: 20_000 };

test('clearing site data asks in its own window, where Enter cancels and only the button clears', async () => {
  await using app = await startApp();
  const frame = await app.window();
  app.launch(['https://alpha.test/page?title=Kept']);
  const page = await app.tab('Kept');
  await page.run("document.cookie = 'kept=yes; max-age=9999'");
  const clear = () =>
    frame.run(
      "void vantle.invoke('clear-site-data', { domain: 'alpha.test', types: ['cookies'] }).then((answer) => { globalThis.answer = answer; }, (error) => { globalThis.answer = error.message; })",
    );

  const { windowId } = await app.protocol.send('Browser.getWindowForTarget', { targetId: frame.targetId });
  await app.protocol.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'maximized' } });
  await clear();
  let box = await app.page('blank.html');
  await box.until("document.querySelector('h2')?.textContent.length > 0");
  expect(await box.run('innerWidth')).toBeLessThan(600); // although the engine opens windows in the state of the last one
  expect(await frame.run('document.body.innerText')).not.toContain(
    await box.run("document.querySelector('h2').textContent"),
  );
  await box.press('Enter');
  await expect.poll(() => frame.run('globalThis.answer'), SOON).toBeTruthy();
  expect(await page.run('document.cookie')).toContain('kept=yes');

  // Other ports and subdomains, a domain-wide cookie, and cached files: all of it is cleared.
  app.launch(['https://www.alpha.test/page?title=Wide']);
  const other = await app.tab('Wide');
  await other.run("document.cookie = 'wide=yes; domain=alpha.test; max-age=9999'; localStorage.wide = 1");
  await page.run('localStorage.kept = 1');
  const load = () => page.run("fetch('/dot.png?loaded').then((file) => file.blob()).then(() => {})");
  const loads = () => app.sites.visits.filter(({ url }) => url.endsWith('?loaded')).length;
  await load();
  await load();
  expect(loads()).toBe(1);
  await frame.click('.tab.active', { button: 'right' });
  await frame.click('text=Clear site data…');
  await frame.click('text=*.alpha.test');
  await frame.click('text=Clear data');
  box = await app.question();
  await box.click('button.button:last-child');
  await frame.until("!document.querySelector('[data-id=clear-data]')");
  expect(await page.run('[document.cookie, localStorage.kept ?? null]')).toEqual(['', null]);
  expect(await other.run('[document.cookie, localStorage.wide ?? null]')).toEqual(['', null]);
  await load();
  expect(loads()).toBe(2);
});

test('a double-click on a button of a prompt, in the page or in its own window, presses nothing in the page below', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page?title=Below'] });
  const frame = await app.window();
  const page = await app.tab('title=Below');
  await page.run('window.presses = 0; onmousedown = () => void presses++');
  // However slow this machine is, the second press comes in time.
  await frame.run(
    '{ const later = setTimeout; window.setTimeout = (run, ms, ...rest) => later(run, ms === 500 ? 1e6 : ms, ...rest); }',
  );
  const isCaught = async (place: { x: number; y: number }) => {
    await frame.until("document.querySelector('.second-press')");
    await frame.click(place);
    expect(await page.run('presses')).toBe(0);
  };

  await page.run('void setTimeout(() => alert("Well?"))');
  const inPage = await frame.find('.page-dialog button');
  await frame.run(CALM);
  await frame.click(inPage);
  await frame.until("!document.querySelector('.page-dialog')");
  await isCaught(inPage);

  await frame.run("void vantle.invoke('clear-site-data', { domain: 'alpha.test', types: ['cookies'] })");
  const box = await app.question();
  const { x, y } = await box.find('button.button');
  const [left, top] = await box.run<[number, number]>('[screenX, screenY]');
  const [frameLeft, frameTop] = await frame.run<[number, number]>('[screenX, screenY]');
  await box.click({ x, y });
  await expect.poll(() => app.questions()).toBe(0);
  const below = { x: x + left - frameLeft, y: y + top - frameTop };
  await isCaught(below);
  await frame.click(below); // this one is meant
  await expect.poll(() => page.run('presses')).toBe(1);
});

test('a double-click answers one question of a page, not the next one too', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page?title=Asks'] });
  const page = await app.tab('title=Asks');
  const frame = await app.window();
  await frame.until("document.querySelector('.tab.active')?.innerText.includes('Asks')");
  await page.run("void setTimeout(() => { document.title = [confirm('Sure?'), confirm('Sure?')] })");
  await frame.click('.page-dialog button.primary', { count: 2 });
  await frame.until("document.querySelector('.page-dialog')");
  await frame.click('.page-dialog button:not(.primary)');
  await page.until("document.title === 'true,false'");
});

test('a download goes to the downloads folder without leaving the page, and a failed one says why', async () => {
  await using app = await startApp();
  const frame = await app.window();
  app.launch(['https://alpha.test/page?title=Here']);
  const page = await app.tab('Here');
  await page.run(
    "{ const link = document.createElement('a'); link.id = 'get'; link.textContent = 'get'; link.style = 'position: fixed; left: 0; top: 0; font-size: 60px'; link.href = '/download?name=notes.txt&size=2000'; document.body.append(link); }",
  );
  await page.click('#get');
  await expect.poll(() => readdirSync(app.downloads), SOON).toEqual(['notes.txt']);
  expect(await page.run('document.title')).toBe('Here');
  await frame.until("document.querySelector('[data-id=toast-downloads]')?.innerText.includes('Download complete')");
  await page.run("document.getElementById('get').target = '_blank'");
  await page.click('#get');
  await expect.poll(() => readdirSync(app.downloads), SOON).toEqual(['notes (1).txt', 'notes.txt']);
  await frame.until("!document.querySelector('.popup-frame')"); // it was only opened for the file
  await frame.until("!document.querySelector('[data-id=toast-downloads]')");
  expect(await frame.run("vantle.invoke('list-downloads')")).toMatchObject([
    { path: join(app.downloads, 'notes (1).txt'), name: 'notes (1).txt', received: 2000 },
    { path: join(app.downloads, 'notes.txt') },
  ]);
  await page.run("document.getElementById('get').href = '/download?name=half.txt&size=900000&ms=500&broken'");
  await page.click('#get');
  await frame.until(
    "document.querySelector('[data-id=toast-downloads]')?.innerText.match(/^Download failed[^]*The connection was lost/)",
  );
  await frame.click('[data-id=toast-downloads] [aria-label=Dismiss]');
  await expect.poll(() => frame.run("vantle.invoke('list-downloads')"), SOON).toEqual([]);
});

test('a tab opened only for a download closes once the download starts', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page?title=Here'] });
  const frame = await app.window();
  const page = await app.tab('Here');
  await page.until('document.body');
  await page.run(
    `{ document.body.innerHTML = '<a style="font-size: 60px" href="/download?name=clicked.txt">get</a>'; }`,
  );
  await page.click('a', { button: 'middle' });
  await expect.poll(() => readdirSync(app.downloads), SOON).toEqual(['clicked.txt']);
  app.launch(['https://alpha.test/download?name=given.txt']); // from another program
  await expect.poll(() => readdirSync(app.downloads), SOON).toEqual(['clicked.txt', 'given.txt']);
  await frame.until(
    "document.querySelectorAll('.tab').length === 1 && document.querySelector('.tab.active').innerText.includes('Here')",
  );
});
