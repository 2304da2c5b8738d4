/*
 * Drives the app through importing bookmarks and history from Firefox and Chromium profiles that
 * are laid out in its home directory. The helpers return expressions as text, and the tests have
 * these evaluated in the window or wait for them to become true. A test lays the profiles first,
 * then starts the app, picks a source, works through the review and looks for the result in the
 * window and in the stored tabs. Undoing an import, canceling it, restarting after it and
 * repeating it are covered too, as is the time that a large one takes.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { addMany, layProfile, runFirefox } from '../src/main/import/testing/profiles.ts';
import { type App, startApp } from './harness/app.ts';
import { type Page, pickInPalette } from './harness/page.ts';

/**
 * Gives the text of an expression, not an element, so it can be put into larger conditions or get
 * .click() appended. An empty second argument matches whatever the browser offers, since every
 * string includes ''.
 */
const sourceOf = (browser: string, what: string) =>
  `[...document.querySelectorAll('.import-sources button')].find(({ innerText }) => innerText.startsWith('${browser}') && innerText.includes('${what}'))`;
const groups = (frame: Page) =>
  frame.run<string[]>(
    "[...document.querySelectorAll('.tab-list .line.head')].map(({ innerText }) => innerText.replace(/\\s+/g, ' ').trim())",
  );
/**
 * If there is no file yet, this counts as no tabs, so a poll may begin before the app has first
 * written its store.
 */
const storedTabs = (app: App) =>
  (JSON.parse(app.read('dock-store.json') ?? '{"tabs":[]}').tabs as { url: string }[]).map(({ url }) => url);
/**
 * False while there is no such message: the optional chaining then yields undefined, which equals
 * no title.
 */
const notice = (title: string) =>
  `document.querySelector('[data-id^=toast-bookmark-import] strong')?.innerText === '${title}'`;

async function search(frame: Page, text: string): Promise<void> {
  await frame.press('Control+k');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.send('Input.insertText', { text });
}

/** A machine with two other browsers, one of which is running. */
function machine(app: App, fill?: Parameters<typeof runFirefox>[1]) {
  layProfile('chromium', join(app.home, '.config/chromium/Default'));
  // Callers hold the result with "using", so it is disposed of when their test ends, even if that
  // fails.
  return runFirefox(
    layProfile('firefox', join(app.home, '.config/mozilla/firefox/a1.default-esr'))['places.sqlite']!,
    fill,
  );
}

test("a new user previews another browser's data, imports part of it, and can undo that", async () => {
  // Not started yet, because the profiles have to be in the home directory before the app looks
  // for browsers.
  await using app = await startApp({ newcomer: true, start: false });
  using _ = machine(app);
  await app.start();
  const frame = await app.window();
  await frame.find('[data-id=import-card]');
  await frame.until(sourceOf('Chromium', 'bookmarks'));
  const before = await groups(frame);
  const pick = async () => {
    await frame.until(sourceOf('Firefox', 'bookmarks & history'));
    await frame.run(`${sourceOf('Firefox', '')}.click()`);
    await frame.find('[data-id=import-review]');
  };
  await pick();
  await frame.until("!document.querySelector('[data-id=import-card]')"); // it is no longer needed
  await frame.click('text=Select none');
  // With nothing selected among the folders, 3 items are still counted. Toggling one folder and
  // the history then leaves 1, and the group found after the import shows that this is the
  // bookmark from the folder.
  await frame.until("document.querySelector('[data-id=import-review] [type=submit]').innerText === 'Import 3'");
  await frame.click('text=Bookmarks Toolbar / Work / Projects');
  await frame.click('text=Browsing history');
  await frame.until("document.querySelector('[data-id=import-review] [type=submit]').innerText === 'Import 1'");
  expect(await frame.run("document.querySelector('.import-summary').innerText")).toMatch(
    /Unsafe or invalid URLs skipped\s+1\b/,
  );
  await frame.press('Enter');
  await frame.until(notice('Firefox data imported'));
  expect(await groups(frame)).toEqual(expect.arrayContaining([expect.stringMatching(/^Work \/ Projects/)]));

  // The tab is asleep, search finds it like an open one, and it also appears in a second window and after a restart.
  await frame.press('Control+n');
  const second = await app.window(1);
  await second.until("document.body.innerText.includes('Work / Projects')");
  // No live page may exist for the imported address, so the search below has to find the tab by
  // its stored data.
  expect((await app.tabs()).join()).not.toContain('tables.test');
  await search(frame, 'tables');
  await frame.until("document.querySelector('.cmdk [role=option]')?.innerText.includes('Plan')");
  await frame.press('Escape');
  await expect.poll(() => storedTabs(app)).toContain('http://tables.test/plan?view=week');

  await frame.click('[data-id=toast-bookmark-import] .button.primary');
  await frame.until(notice('Firefox import undone'));
  // The first heading is written out because its count differs from the one noted before the
  // import. The remaining groups have to be exactly the earlier ones.
  await expect.poll(() => groups(frame)).toEqual(['Ungrouped 1', ...before.slice(1)]); // with the second window's own tab
  await second.until("!document.body.innerText.includes('Work / Projects')");
  await expect.poll(() => storedTabs(app), { timeout: 15_000 }).not.toContain('http://tables.test/plan?view=week');
});

test("importing a browser's bookmarks offers its history next, and a canceled import can be repeated", async () => {
  await using app = await startApp({ newcomer: true, start: false });
  layProfile('chromium', join(app.home, '.config/chromium/Default'));
  await app.start();
  const frame = await app.window();
  await frame.until(sourceOf('Chromium', 'bookmarks'));
  await frame.run(`${sourceOf('Chromium', 'bookmarks')}.click()`);
  await frame.find('[data-id=import-review]');
  await frame.press('Escape');
  // The first round repeats the import that Escape canceled. The second can only begin once the
  // same button has changed from bookmarks to history, which is why each round waits for its own
  // wording.
  for (const what of ['bookmarks', 'history']) {
    await frame.until(sourceOf('Chromium', what));
    await frame.run(`${sourceOf('Chromium', what)}.click()`);
    await frame.click('[data-id=import-review] [type=submit]');
  }
  await frame.until(`${sourceOf('Chromium', 'settings')} && !${sourceOf('Chromium', 'history')}`);
  await frame.click('text=Not now');
  await frame.until("!document.querySelector('[data-id=import-card]')");
});

test('importing 10,000 bookmarks and visits keeps the window responsive and adds no duplicates', async () => {
  await using app = await startApp({ newcomer: true, start: false });
  using _ = machine(app, (database) => addMany(database, 10_000, 500));
  await app.start();
  const frame = await app.window();
  await frame.until(sourceOf('Firefox', ''));
  // Measures from the click until the review can be submitted, so the time covers reading the
  // other browser's data and showing the result.
  const bring = async () => {
    const start = Date.now();
    await frame.run(`${sourceOf('Firefox', '')}.click()`);
    await frame.until("document.querySelector('[data-id=import-review] [type=submit]')");
    const reviewed = Date.now();
    const ready = await frame.run("document.querySelector('[data-id=import-review] [type=submit]').innerText");
    return { ready, reading: reviewed - start };
  };
  const { ready, reading } = await bring();
  expect(ready).toBe('Import 20,000');
  const start = Date.now();
  await frame.run("document.querySelector('[data-id=import-review] [type=submit]').click()");
  await frame.until(notice('Firefox data imported'));
  const adding = Date.now() - start;
  expect(reading + adding, `read in ${reading} ms, added in ${adding} ms`).toBeLessThan(20_000); // takes a fraction of that on an idle machine
  await search(frame, 'Bookmark 9000');
  await frame.until("document.querySelector('.cmdk [role=option]')?.innerText.includes('Bookmark 9000')");
  await frame.press('Escape');

  await app.stop();
  await app.start();
  const again = await app.window();
  await again.until("document.body.innerText.includes('Folder 0')");
  // Tabs without an address are passed over. The bound is a little below 10,000, so this checks
  // that the bulk was stored and not an exact number.
  expect(storedTabs(app).filter((url) => url?.startsWith('https://saved.test/')).length).toBeGreaterThan(9900);
  await pickInPalette(again, 'settings');
  await again.until(`${sourceOf('Firefox', '')}`);
  await again.run(`${sourceOf('Firefox', '')}.click()`);
  // The second review of the same data must find next to nothing new. The line break in the
  // pattern matters: without it, the 1 would also match the start of 10,000.
  await again.find('[data-id=import-review]');
  // The history was already full, so one visit did not fit.
  expect(await again.run("document.querySelector('.import-summary').innerText")).toMatch(/Ready to import\s+[01]\n/);
});
