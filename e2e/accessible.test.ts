/*
 * Starts the browser in a harness and checks that its own interface works for people who use a
 * keyboard or a screen reader. The first test walks a table of ways to open menus, panels and
 * dialogs, runs axe-core on what appears in both themes, and gathers the faults so that a single
 * run reports them together. The other tests follow the focus through nested dialogs, read the
 * text of a question from the accessibility tree, and watch the hidden output element that names
 * the page in front. In them, `frame` is the browser's own window and `page` is a web page shown
 * inside it.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { DIALOGS } from '../src/chrome/dialogs/index.tsx';
import { PANELS } from '../src/chrome/panels/index.tsx';
import { layProfile } from '../src/main/import/testing/profiles.ts';
import { type App, startApp } from './harness/app.ts';
import { type Page, pickInPalette, until } from './harness/page.ts';

/**
 * Read as text because it is evaluated as a script inside the window, not imported here. An ES
 * module has no `require`, so one is made to find the file within its package.
 */
const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

type Open = (frame: Page, app: App) => Promise<unknown>;

/**
 * Returns an opener instead of acting at once, so it can stand in the tables below. The rows are
 * clicked in order, which is how 'More settings', 'Extensions' gets into a submenu.
 */
const fromMenu =
  (selector: string, ...rows: string[]): Open =>
  async (frame) => {
    // The brand button opens its menu on a plain click; what else is passed here has a context
    // menu. The comparison is exact, so a longer selector for the brand button would get a right
    // click.
    await frame.click(selector, { button: selector === '.brand' ? 'left' : 'right' });
    for (const row of rows) await frame.click(`text=${row}`);
  };
const fromPalette =
  (name: string): Open =>
  (frame) =>
    pickInPalette(frame, name);
/**
 * Has a name because the table, the icon entry and the focus test below share it.
 */
const rename = fromMenu('.dock-tile', 'Rename…');

/** How a user opens each of the frame's dialogs. */
const DIALOGS_OPENED: Record<string, Open> = {
  settings: fromPalette('Settings'),
  billing: fromMenu('.brand', 'Billing'),
  appStore: (frame) => frame.click('[aria-label="Add a dock app"]'),
  appDialog: rename,
  groupDialog: fromMenu('.tab.active', 'Create new group…'),
  favoritePicker: (frame) => frame.click('[aria-label="Add to a tab group"]'),
  sitePerms: fromMenu('.tab.active', 'Site permissions…'),
  clearData: fromMenu('.tab.active', 'Clear site data…'),
  feedback: fromPalette('Send Feedback'),
  media: fromPalette('Camera'),
  protection: fromPalette('Protection status'),
  extensions: fromMenu('.brand', 'More settings', 'Extensions'),
  toolServers: fromPalette('Add a tool server'),
  // The review needs the Chromium profile that the test lays in the home folder before it starts
  // the browser. The last step waits for the review itself: Settings already counts as something
  // open, so axe could otherwise check that instead.
  bookmarkImportReview: async (frame) => {
    await pickInPalette(frame, 'Settings');
    await frame.click('.import-sources button');
    await frame.find('[data-id=import-review]');
  },
  reader: fromPalette('Reader mode'),
  chatShareDialog: fromPalette('Discuss this page in Quib Chat'),
  newChat: (frame) => frame.click('[aria-label="New chat"]'),
  groupChatDialog: fromMenu('text=Favorites', 'Associate a chat with Favorites…'),
  groupTabChatDialog: fromMenu('text=Favorites', 'Ask Quibnet about tabs in Favorites…'),
  // The chat rows are reached through Chats. The chatRemove entry has no such step of its own, so
  // keep it after this one.
  chatSettings: async (frame, app) => {
    await frame.click('text=Chats');
    await fromMenu('.chat-row', 'Settings…')(frame, app);
  },
  chatRemove: fromMenu('.chat-row', 'Remove…'),
  // Goes through the address palette to a page with a threat warning. The text is inserted into
  // whatever has the focus, so the input must have it first. The secondary button is matched only
  // while it is enabled.
  threatFeedback: async (frame) => {
    await frame.press('Control+l');
    await frame.until("document.activeElement.matches('.cmdk input')");
    await frame.send('Input.insertText', { text: 'beta.test/threat/phishing' });
    await frame.press('Enter');
    await frame.click('.threat .button:not(.primary):enabled');
  },
};

/**
 * Entries run in the order written here. Panels lacking content or a command are skipped, and the
 * others are opened by their title. The dialogs are spread last, so a dialog whose key equals an
 * earlier one would replace it.
 */
const OPENED: Record<string, Open> = {
  'main menu': fromMenu('.brand'),
  submenu: fromMenu('.brand', 'More settings', 'Passkeys'),
  'menu of an app': fromMenu('.dock-tile'),
  palette: (frame) => frame.press('Control+k'),
  'icons of an app': async (frame, app) => {
    await rename(frame, app);
    await frame.click('.icon-choice');
  },
  ...Object.fromEntries(
    PANELS.flatMap(({ title, Content, command }) => (Content && command ? [[title, fromPalette(title)]] : [])),
  ),
  ...DIALOGS_OPENED,
};
/**
 * An expression without a semicolon, so that the test can wait for it, negate it or turn it into a
 * boolean. A menu that is already closing does not count as open.
 */
const OPEN = "document.querySelector('.menu:not([data-closed]), [role=dialog], .panel, .reader')";

test('dialogs, menus, and panels are accessible in both themes', async () => {
  // Dialogs without a Content are left out. A new one that has it but no opener fails the next
  // line by name, before the browser starts.
  const built = Object.entries(DIALOGS).flatMap(([name, record]) => ('Content' in record ? [name] : []));
  expect(built.filter((name) => !DIALOGS_OPENED[name])).toEqual([]); // each needs an entry in the list above
  // Not started yet, since the profile to import has to be in place first.
  await using app = await startApp({ start: false });
  layProfile('chromium', join(app.home, '.config/chromium/Default'));
  await app.start(['--url=https://alpha.test/article']);
  const frame = await app.window();
  const page = await app.tab('/article');
  await frame.until("document.querySelector('.tab.active')");
  // The trailing 0 gives the script a plain result, in place of whatever axe's own last statement
  // yields.
  await frame.run(`${axe}; 0`);
  const faults: unknown[] = [];
  for (const [name, open] of Object.entries(OPENED)) {
    await page.hasKeyboard(); // the previous dialog has returned the focus
    await open(frame, app);
    await frame.until(OPEN);
    for (const theme of ['light', 'dark']) {
      // Colours in mid-transition would give wrong contrast values, so running animations are
      // awaited after the switch. Endless ones and those on another timeline, such as scrolling,
      // are left out because they might never finish. A cancelled animation rejects its promise,
      // hence the catch.
      await frame.run(
        `document.documentElement.dataset.theme = '${theme}'; Promise.all(document.getAnimations().filter(({ timeline, effect }) => timeline === document.timeline && effect.getComputedTiming().endTime !== Infinity).map(({ finished }) => finished.catch(() => {})))`,
      );
      // Web content is left to its site: `main`, `.sb` and iframes are not examined. Lesser
      // impacts are dropped, and a rule broken by several elements is reported once, with the HTML
      // of the first.
      const found = await frame.run<
        string[]
      >(`axe.run({ exclude: ['.sb', 'main'] }, { iframes: false, resultTypes: ['violations'] }).then(({ violations }) => violations
        .filter(({ impact }) => impact === 'serious' || impact === 'critical').map(({ id, nodes }) => id + ': ' + nodes[0].html))`);
      faults.push(...found.map((fault) => `${name}, ${theme}: ${fault}`));
    }
    await frame.run("document.querySelector('.panel [aria-label=Close]')?.click()");
    // Nested surfaces take one Escape each, so up to four are sent. Looking again before each
    // press avoids sending one when nothing is open any more; the wait below fails if something
    // survives them.
    for (let tries = 0; tries < 4 && (await frame.run(`!!${OPEN}`)); tries++) await frame.press('Escape');
    await frame.until(`!${OPEN}`);
  }
  expect(faults).toEqual([]);
});

test('Tab never leaves an open dialog, closing it restores focus, and Escape closes only the topmost', async () => {
  await using app = await startApp();
  const frame = await app.window();
  const page = await app.tab('chat.quibnet');
  await page.hasKeyboard(); // it takes the focus once, after loading
  await rename(frame, app);
  await frame.until("document.activeElement.matches('[data-id=app-dialog] input')");
  // Listens in the capture phase on the window, so a key is counted even if a handler further down
  // stops it. Keys that reach the page below are not heard here.
  await frame.run("globalThis.heard = 0; addEventListener('keydown', () => { heard++; }, true)");
  // The presses are not awaited one by one, so the focus has to hold while keys arrive in a burst.
  await Promise.all(Array.from({ length: 30 }, () => frame.press('Tab')));
  expect(await frame.run("document.activeElement.closest('[role=dialog]')?.dataset.id")).toBe('app-dialog');
  expect(await frame.run('heard')).toBe(30); // none went to the page below, which might pass it back
  await frame.click('.icon-choice');
  await frame.until("document.querySelector('[data-id=icon-picker]')");
  await frame.press('Escape');
  // The first Escape must close the picker alone: the app dialog has to be still there and have
  // the focus again.
  await frame.until(
    "!document.querySelector('[data-id=icon-picker]') && document.activeElement.closest('[data-id=app-dialog]')",
  );
  await frame.press('Escape');
  await frame.until("!document.querySelector('[role=dialog]')");
  await page.hasKeyboard();
  await rename(frame, app);
  await frame.until("document.activeElement.matches('[data-id=app-dialog] input')");
  await frame.press('Control+k');
  await frame.until("document.querySelector('.cmdk') && !document.querySelector('[data-id=app-dialog]')"); // not one behind the other
});

test('who hears a question instead of seeing it is told what it asks', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page'] });
  const frame = await app.window();
  const page = await app.tab('/page');
  // Finds the first node whose role ends in "dialog", which covers both dialog and alertdialog,
  // and returns its description. While there is none the result is undefined, and the search goes
  // on.
  const asked = () =>
    until(async () => {
      const { nodes } = await frame.send('Accessibility.getFullAXTree');
      return (nodes as { role?: { value: string }; description?: { value: string } }[]).find(({ role }) =>
        /dialog$/.test(role?.value ?? ''),
      )?.description?.value;
    }, 'a question');
  // prompt() blocks the page's script until it is answered, so it is put off with a timer to let
  // this call return.
  await page.run("setTimeout(() => prompt('Which town?')); 0");
  expect(await asked()).toBe('Which town?');
  await frame.until("document.activeElement.closest('.page-dialog')");
  await frame.press('Escape');
  await frame.until("!document.querySelector('.page-dialog')");
  await page.run('navigator.geolocation.getCurrentPosition(() => {}); 0');
  expect(await asked()).toBe('alpha.test wants to know your location.');
});

test('who hears the page instead of seeing it is told which one is in front, and once another one has loaded', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page?title=Player'] });
  const frame = await app.window();
  const page = await app.tab('/page');
  const isSaid = (name: string) => frame.until(`document.querySelector('output.sr-only')?.textContent === '${name}'`);
  await isSaid('Player');
  await page.run("document.title = 'Player, 0:01'; 0"); // players do this every second
  // Waits until the new title has reached the window; otherwise the next check could pass before
  // the change had any chance to be announced.
  await frame.until("document.title.includes('0:01')");
  await isSaid('Player');
  await page.press('Control+Tab');
  await isSaid('Chat');
  await frame.press('Control+Shift+Tab');
  // Coming back announces the title as it is now, including the part that was kept quiet while the
  // page was in front.
  await isSaid('Player, 0:01');
  await page.run("location.href = '/page?title=Next'; 0");
  await isSaid('Next');
});
