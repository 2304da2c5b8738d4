import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type App, startApp } from './harness/app.ts';
import { startDesktop } from './harness/notifications.ts';
import { openTab, type Page, until } from './harness/page.ts';

const SOON = { timeout: 20_000 };

/** As a user would: by clicking a link to the file. */
async function get(page: Page, query: string): Promise<void> {
  await page.run(
    `document.body.innerHTML = '<a id="get" style="font-size: 60px" href="/download?${query}">get</a>'; 0`,
  );
  await page.click('#get');
}

const unfinished = (app: App) => readdirSync(join(app.userData, 'engine/vantle-downloads'));

test('executable downloads are refused under any name and leave nothing behind', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page?title=Own'] });
  const own = await app.window();
  await own.press('Control+Shift+N');
  const secret = await app.window(1);
  await openTab(secret, 'https://beta.test/page?title=Secret');
  for (const [title, query, words] of [
    ['Own', `name=${encodeURIComponent('bill‮fdp.EXE')}`, '.exe files can run code on this device.'],
    ['Own', 'name=report.pdf&begins=%7FELF&size=3000000&ms=2000', 'application/x-executable content can run code'],
    ['Secret', 'name=setup.sh', '.sh files can run code on this device.'],
  ] as const) {
    await get(await app.tab(title), query);
    const box = await app.question();
    expect(await box.text()).toContain('Quib Vantle blocked “');
    expect(await box.text()).toContain(words);
    expect(await box.text()).toContain('The file was not saved.');
    await box.press('Enter');
    await until(async () => (await app.questions()) === 0, 'the box closed');
  }
  await expect.poll(() => unfinished(app), SOON).toEqual([]);
  expect(readdirSync(app.downloads)).toEqual([]);
  expect(await own.run("vantle.invoke('list-downloads')")).toEqual([]);

  // An allowed download is only announced in the private window, for a moment, and can't be opened from anywhere.
  await get(await app.tab('Secret'), 'name=plan.txt');
  await secret.until("document.querySelector('[data-id=toast-downloads]')?.innerText.includes('Download complete')");
  expect(await secret.text()).not.toContain('Show in folder');
  expect(readdirSync(app.downloads)).toEqual(['plan.txt']);
  expect(await own.text()).not.toContain('plan.txt');

  // One that is still running when the window closes is not lost.
  await get(await app.tab('Secret'), 'name=proof.bin&size=5000000&ms=4000');
  await secret.until("document.body.innerText.includes('Downloading 1 file')");
  await secret.click('[aria-label=Close]');
  await until(async () => (await app.windows()).length === 1, 'the end of the window');
  await until(() => readdirSync(app.downloads).includes('proof.bin') && unfinished(app).length === 0, 'the file');
  expect(await own.text()).not.toContain('proof.bin');
  expect(app.output).not.toContain('setup.sh');
});

test('a killed browser leaves no partial download, and a closed one finishes its downloads first', async () => {
  using desktop = await startDesktop();
  await using app = await startApp({ args: ['--url=https://alpha.test/page?title=Own'], env: desktop.env });
  await get(await app.tab('Own'), 'name=film.bin&size=5000000&ms=60000');
  await (await app.window()).until("document.body.innerText.includes('Downloading 1 file')");
  await until(() => unfinished(app).length === 1, 'the unfinished file');
  await app.kill();
  await until(() => app.processes().length === 0, 'the end');
  expect(readdirSync(app.downloads)).toEqual([]);
  await app.start();
  const frame = await app.window();
  expect(unfinished(app)).toEqual([]);

  await get(await app.tab('Own'), 'name=lost.bin&size=5000000&ms=60000');
  await frame.until("document.body.innerText.includes('Downloading 1 file')");
  await app.killEngine();
  const again = await app.window();
  await again.until(
    "document.querySelector('[data-id=toast-downloads]')?.innerText.includes('It stopped when the pages did.')",
  );

  await get(await app.tab('Own'), 'name=film.bin&size=5000000&ms=12000');
  await again.until("document.body.innerText.includes('Downloading 1 file')");
  await get(await app.tab('Own'), 'name=endless.bin&size=5000000&ms=600000&unmeasured');
  await again.until("document.body.innerText.includes('Downloading 2 files')");
  await again.press('Control+Shift+W');
  expect(await app.answer('Close')).toMatch(/stop:\n• endless.bin\s*Keep open/);
  const { body } = await desktop.next('Downloads continue without a window');
  expect(body).toMatch(/^film.bin: .*\nendless.bin: stopped/);
  await until(() => !app.running, 'the end of the browser', 60_000);
  expect(readdirSync(app.downloads)).toEqual(['film.bin']);
});

test('a download continues by itself once its lost connection is back', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page?title=Own'] });
  const frame = await app.window();
  const says = (words: string) =>
    frame.until(`document.querySelector('[data-id=toast-downloads]')?.innerText.includes('${words}')`);
  const asked = app.sites.next('/download');
  await get(await app.tab('Own'), 'name=film.bin&size=4000000&ms=2000&cut');
  await asked;
  app.sites.away = true; // when the connection is cut, a second from now
  await says('Waiting for the connection');
  app.sites.away = false;
  await says('Download complete');
  // On another network, the old connection stays silent for minutes without being lost.
  await get(await app.tab('Own'), 'name=song.bin&size=4000000&silent');
  await until(() => readdirSync(app.downloads).includes('song.bin'), 'the second file', 60_000);
  for (const name of ['film.bin', 'song.bin'])
    expect(readFileSync(join(app.downloads, name)).equals(Buffer.alloc(4_000_000, 'quib'))).toBe(true);
  expect(unfinished(app)).toEqual([]);
});

test('the keyboard can cancel, open, and clear downloads in the list', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page?title=Own'] });
  const frame = await app.window();
  const page = await app.tab('Own');
  const focused = (label: string) =>
    frame.until(`(document.activeElement.ariaLabel ?? document.activeElement.innerText) === '${label}'`);
  await get(page, 'name=notes.txt');
  await expect.poll(() => readdirSync(app.downloads), SOON).toEqual(['notes.txt']);
  await get(page, 'name=film.bin&size=5000000&ms=60000');
  await frame.until("document.body.innerText.includes('Downloading 1 file')");

  await page.press('Control+k');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.type('downloads');
  await frame.until("document.querySelector('.cmdk').innerText.includes('Tools')");
  for (const key of ['ArrowDown', 'Enter']) await frame.press(key);
  await focused('Downloads');
  await frame.until("!document.querySelector('[data-id=toast-downloads]')"); // it would cover the list
  const tabTo = async (label: string) => {
    await frame.press('Tab');
    await focused(label);
  };
  for (const next of ['Dock bottom', 'Close', 'Open folder', 'Clear', 'Cancel film.bin']) await tabTo(next);
  await frame.press('Enter');
  await frame.until("document.querySelector('.downloads').innerText.includes('cancelled')");
  await frame.click('[aria-label="Open notes.txt"]');
  const box = await app.page('blank.html');
  await box.until("document.body.innerText.includes('notes.txt')");
  await box.press('Escape');
  await until(async () => (await app.questions()) === 0, 'the box closed');
  await get(page, 'name=lost.txt&size=100000&broken');
  await frame.until("document.querySelector('.downloads').innerText.includes('The connection was lost')");
  await frame.click('text=Clear');
  await frame.until("document.querySelector('.downloads').innerText.includes('No downloads yet.')");
  expect(readdirSync(app.downloads)).toEqual(['notes.txt']);
  expect(unfinished(app)).toEqual([]);
});
