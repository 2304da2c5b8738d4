import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import type { Page } from './harness/page.ts';

const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

/** How a person opens it, and what shows that it is there. */
const OPENED: [string, (frame: Page) => Promise<void>, string][] = [
  ['main menu', (frame) => frame.click('.brand'), '[data-id=quib-menu]'],
  [
    'submenu',
    async (frame) => {
      await frame.click('.brand');
      await frame.click('text=Passkeys');
    },
    '[role=menu][aria-label=Passkeys]',
  ],
  [
    'menu of an app',
    (frame) => frame.click('.dock-tile', { button: 'right' }),
    '[role=menu][aria-label="Context menu"]',
  ],
  ['palette', (frame) => frame.press('Control+k'), '.cmdk'],
  ['groups for a page', (frame) => frame.click('[aria-label="Add to a tab group"]'), '[data-id=popup]'],
  ['name of an app', rename, '[data-id=app-dialog]'],
  [
    'protection',
    async (frame) => {
      await frame.click('.brand');
      await frame.click('text=Protection');
    },
    '.protection',
  ],
];

async function rename(frame: Page): Promise<void> {
  await frame.click('.dock-tile', { button: 'right' });
  await frame.click('text=Rename…');
}

test('what opens over the window can be read and used by everybody, in both themes; Escape closes it', async () => {
  await using app = await startApp();
  const frame = await app.window();
  app.launch(['https://alpha.test/page?title=Here']);
  await app.tab('Here');
  await frame.until("document.querySelector('.tab.active')");
  await frame.run(`${axe}; 0`);
  const faults: unknown[] = [];
  for (const [name, open, sign] of OPENED) {
    await open(frame);
    const shown = `document.querySelector('${sign}')?.checkVisibility()`;
    await frame.until(shown);
    for (const theme of ['light', 'dark']) {
      await frame.run(
        `document.documentElement.dataset.theme = '${theme}'; Promise.all(document.getAnimations().filter(({ timeline }) => timeline === document.timeline).map(({ finished }) => finished.catch(() => {})))`,
      );
      const found = await frame.run<
        string[]
      >(`axe.run({ exclude: ['.sb', 'main'] }, { iframes: false, resultTypes: ['violations'] }).then(({ violations }) => violations
        .filter(({ impact }) => impact === 'serious' || impact === 'critical').map(({ id, nodes }) => id + ': ' + nodes[0].html))`);
      faults.push(...found.map((fault) => `${name}, ${theme}: ${fault}`));
    }
    await frame.press('Escape');
    if (name === 'submenu') await frame.press('Escape');
    await frame.until(`!${shown}`);
  }
  expect(faults).toEqual([]);
});

test('the focus stays in a dialog however fast Tab comes, and returns to where it was; Escape closes the topmost alone', async () => {
  await using app = await startApp();
  const frame = await app.window();
  const page = await app.tab('chat.quibnet');
  await page.until('document.hasFocus()'); // it takes the keyboard once, when it has loaded
  await rename(frame);
  await frame.until("document.activeElement.matches('[data-id=app-dialog] input')");
  await frame.run("globalThis.heard = 0; addEventListener('keydown', () => { heard++; }, true)");
  await Promise.all(Array.from({ length: 30 }, () => frame.press('Tab')));
  expect(await frame.run("document.activeElement.closest('[role=dialog]')?.dataset.id")).toBe('app-dialog');
  expect(await frame.run('heard')).toBe(30); // none went to the page below, which may give it back
  await frame.press('Control+k');
  expect(await frame.run("document.querySelector('.cmdk')")).toBe(null); // it would lie below the dialog
  await frame.click('.icon-choice');
  await frame.until("document.querySelector('[data-id=icon-picker]')");
  await frame.press('Escape');
  await frame.until(
    "!document.querySelector('[data-id=icon-picker]') && document.activeElement.closest('[data-id=app-dialog]')",
  );
  await frame.press('Escape');
  await frame.until("!document.querySelector('[role=dialog]')");
  await page.until('document.hasFocus()');
});
