import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { until } from './harness/page.ts';

test('the page cache size has its own settings window and applies after a restart', async () => {
  await using app = await startApp();
  const frame = await app.window();
  await frame.click('.brand');
  await frame.click('[data-id=quib-menu] [data-id=account]');
  await frame.click('text=HTTP Cache Size…');
  const settings = await app.page('blank.html');
  await frame.run("void vantle.invoke('set-theme', 'dark')");
  await settings.until("document.documentElement.dataset.theme === 'dark'");
  await settings.until("document.activeElement.value === '2048'");
  await settings.type('300');
  await settings.press('Enter');
  await settings.until("document.body.innerText.includes('Saved: 300 MB. Takes effect at the next launch.')");
  await app.stop();
  await app.start();
  await app.window();
  const commands = () => app.processes().map((pid) => readFileSync(`/proc/${pid}/cmdline`, 'utf8'));
  await until(() => commands().some((line) => line.includes(`\0--disk-cache-size=${300 * 1024 ** 2}\0`)), 'the limit');
  expect(JSON.parse(app.read('http-cache.json')!)).toEqual({ version: 1, maxCacheSizeMb: 300 });
});
