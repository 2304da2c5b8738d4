/*
 * Drives two windows of one browser to check that history deleted in one disappears from the other
 * and from the files on disk. Two visits are made, and the title of one serves as the text to look
 * for. Both windows keep their history panel open, so that each later step can act in one window
 * and wait in the other. The files are searched while the browser runs and again after it has
 * stopped.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type App, startApp } from './harness/app.ts';
import { openTab, type Page, until, pickInPalette } from './harness/page.ts';

const page = (title: string) => `https://alpha.test/page?title=${title}`;

test('deleted history disappears from every window at once, and from disk', async () => {
  await using app = await startApp();
  const first = await app.window();
  for (const title of ['Kept', 'Regretted']) {
    await openTab(first, page(title));
    // The visit has to be on disk first, or its absence later would prove nothing.
    await until(() => app.read('history/quib-browser-history-v1')?.includes(title), 'the visit on the disk');
  }
  await first.press('Control+w'); // open tabs keep their address
  await first.until("!document.querySelector('.tab.active')?.innerText.includes('Regretted')");
  await first.press('Control+n');
  const second = await app.window(1);
  for (const frame of [first, second]) {
    await openHistory(frame);
    // Builds a script for the page, so a title must not contain a single quote.
    const shows = (title: string) => `document.querySelector('[data-id=history-panel]').innerText.includes('${title}')`;
    await frame.until(shows('Regretted'));
    await frame.type('Kept'); // it was opened with a key, so its search field has the focus
    await frame.until(`!${shows('Regretted')} && ${shows('Kept')}`);
    // The first Escape ends the search, which brings the other visit back. The second returns the
    // focus to the page but leaves the panel open.
    await frame.press('Escape');
    await frame.until(shows('Regretted'));
    await frame.press('Escape');
    await frame.until("document.activeElement.localName === 'controlledframe'");
  }
  // The visits survive this click, as the next step still finds the one to remove.
  await first.click('text=Clear list');
  await first.hover('[aria-label="Remove Regretted from history"]');
  await first.click('[aria-label="Remove Regretted from history"]');
  for (const frame of [first, second])
    await frame.until(
      "(({ innerText }) => innerText.includes('Kept') && !innerText.includes('Regretted'))(document.querySelector('[data-id=history-panel]'))",
    );
  await until(() => filesWith(app, 'Regretted').length === 0, 'a disk without the visit');

  // Cleared in the second window and awaited in the first, then undone, which must bring the visit
  // back in both. The second clearing stays.
  await second.click('[data-id=history-panel] .panel-clear .button');
  await first.until("document.querySelector('[data-id=history-panel]').innerText.includes('No browsing history yet.')");
  await second.click('text=Undo');
  for (const frame of [first, second])
    await frame.until("document.querySelector('[data-id=history-panel]').innerText.includes('Kept')");
  await second.click('[data-id=history-panel] .panel-clear .button');
  await first.until("document.querySelector('[data-id=history-panel]').innerText.includes('No browsing history yet.')");
  await app.stop();
  expect(filesWith(app, 'Regretted')).toEqual([]);
});

async function openHistory(frame: Page): Promise<void> {
  await pickInPalette(frame, 'History');
  await frame.until("document.querySelector('[data-id=history-panel]')");
}

/** Searches all of the user data, including the engine's own files. */
const filesWith = (app: App, text: string): string[] =>
  readdirSync(app.userData, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((file) => {
      try {
        // Latin-1 turns each byte into one character, so binary files can be searched too. Without
        // the zero bytes, ASCII text stored as UTF-16 matches as well: "K\0e\0" becomes "Ke".
        return readFileSync(file, 'latin1').replaceAll('\0', '').includes(text);
      } catch {
        return false; // deleted in the meantime
      }
    });
