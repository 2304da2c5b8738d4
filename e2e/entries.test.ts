/** Whatever palette and menus offer is chosen once, as a person would, and must show that it did something. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { PAGE_TRANSLATION_TARGETS } from '../src/shared/translation-rules.ts';
import { type App, startApp } from './harness/app.ts';
import { fillAddress, type Page, until } from './harness/page.ts';
import type { Fields } from './harness/protocol.ts';
import { startWith, testApp } from './harness/session.ts';

/** They differ only in their language. The first one is chosen already. */
const SPARED = PAGE_TRANSLATION_TARGETS.toSpliced(1, 1).map(({ label }) => label);

/**
 * Set up once in beforeAll and shared by the tests below, so each entry meets whatever the one
 * before it left behind. tidy() is what makes them independent.
 */
let app: App;
let frame: Page;
/** In front whenever an entry is chosen. */
let page: Page;
/**
 * Path of the page in front, without its host, and empty until tidy() has opened the first one. It
 * is compared by its ending.
 */
let address = '';
let visits = 0;
/**
 * Collected for the whole run and not emptied between tests, so one error also fails the tests
 * after it.
 */
const errors: string[] = [];

// Gives the menus something to act on: two groups with two tabs each, two tabs outside them, and
// three apps that are each open in a tab of their own. With these, moving, grouping, or closing a
// tab has a visible result.
beforeAll(async () => {
  app = await startApp({ start: false });
  const groups = ['g1', 'g2'].map((id, order) => ({ id, title: `Group ${order + 1}`, order }));
  const apps = ['a1', 'a2', 'a3'].map((id, order) => ({
    ...testApp(id),
    id,
    title: `App ${id}`,
    order,
    scope: `https://alpha.test/${id}`,
  }));
  // The index gives the titles T0 to T5. T0 and T1 are in g1, T2 and T3 in g2, and the last two in
  // no group.
  const tabs = ['g1', 'g1', 'g2', 'g2', null, null].map((group, index) => ({
    url: `https://alpha.test/page?title=T${index}`,
    title: `T${index}`,
    group,
  }));
  const ofApps = apps.map(({ id }) => ({ id, url: `https://alpha.test/app?${id}`, title: id, app: id }));
  frame = await startWith(app, [...tabs, ...ofApps], { apps, groups });
  await frame.run("vantle.invoke('set-theme', 'dark')"); // so that each of the three changes something
  // The protocol carries events of all sessions, so those of pages are dropped here. Only uncaught
  // exceptions and console.error in the window itself count.
  app.protocol.listen((method, params, sessionId) => {
    if (sessionId !== frame.sessionId) return;
    const { exceptionDetails, type, args = [] } = params;
    if (exceptionDetails) errors.push(exceptionDetails.exception?.description ?? exceptionDetails.text);
    if (method === 'Runtime.consoleAPICalled' && type === 'error')
      errors.push(args.map((one: Fields) => one.value ?? one.description).join(' '));
  });
  // Comes after listen(), since events begin to arrive with this call.
  await frame.send('Runtime.enable');
}, 120_000);
// An entry can have its visible effect and still fail inside. Errors in the window and "[error]"
// lines in the log files are therefore joined and compared with an empty list, which prints them
// when a test fails.
afterEach(() => {
  const logs = join(app.home, '.quib-vantle/logs');
  const logged = readdirSync(logs).flatMap((name) => readFileSync(join(logs, name), 'utf8').split('\n'));
  expect([...errors, ...logged.filter((line) => line.includes('[error]'))]).toEqual([]);
});
// app is undefined if startApp failed, and the optional call then keeps that first error from
// being hidden by a second one.
afterAll(() => app?.[Symbol.asyncDispose]());

/** All visible effects of an entry. Menus are separate, since they were only opened to choose it. */
async function look(): Promise<{ outcome: string; menus: string }> {
  // Collected in a single script, so that theme, positions, texts, and clipboard belong to about
  // the same moment. Clipboard reads can be refused, and then count as empty instead of ending the
  // look.
  const [window, menus] = await frame.run<[string, string]>(`(async () => {
    const seen = (selector) => [...document.querySelectorAll(selector)].filter((element) => element.checkVisibility());
    const menus = seen('.menu, .cmdk');
    const clips = await navigator.clipboard.read().catch(() => []);
    return [
      JSON.stringify([
        document.documentElement.dataset.theme,
        seen('.sb, .topbar, .tab, [data-tab-id], .panel, .find-bar').map((part) => part.getBoundingClientRect()),
        seen('.sb, .topbar, .panel, .dialog, .popover, .reader, .toast').map((part) => part.innerText),
        clips.map(({ types }) => types),
        await navigator.clipboard.readText().catch(() => ''),
      ]),
      menus.map((menu) => [menu, ...menu.querySelectorAll('[aria-checked=true]')].map((row) => row.innerText)).join(),
    ];
  })()`);
  // The title alone wouldn't show a reload, but timeOrigin changes with each new document. There
  // is no page yet on the first call, and one that was closed reads as 'gone', which is a
  // difference, too.
  const inPage = await page?.run('[document.title, performance.timeOrigin].join()').catch(() => 'gone');
  const around = [await app.questions(), (await app.windows()).length, await app.tabs()];
  return { outcome: JSON.stringify([window, inPage, around]), menus };
}

/** On a busy machine, a prompt can appear late, when the window is already tidy. */
async function closeQuestions(): Promise<void> {
  // With two questions left, Escape goes to one, the poll waits for a count below 2, and the next
  // round starts with 1. Without that wait, a second Escape could go to the question that is just
  // closing.
  for (let left = await app.questions(); left > 0; left = await app.questions()) {
    await (await app.page('blank.html')).press('Escape');
    await expect.poll(() => app.questions()).toBeLessThan(left);
  }
}

/** Resets the window for the next entry: nothing open, and a focused page in front. */
async function tidy(after: string): Promise<void> {
  // Waits until two looks in a row, 100 ms apart, are equal. An empty `now` forces the first
  // round, and the first look always differs from the empty `last`, so there are at least two.
  // Late effects of the last entry would otherwise be credited to the next.
  for (let last = '', now = ''; now === '' || now !== last; ) {
    last = now;
    now = (await look()).outcome;
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  await closeQuestions();
  // The first window is the one that `frame` drives, so only the others are closed.
  for (const targetId of (await app.windows()).slice(1)) await app.protocol.send('Target.closeTarget', { targetId });
  // The command is a toggle, so it may run only when the width shows that the window is still
  // enlarged. Otherwise it would turn fullscreen on.
  if (await frame.run('innerWidth > 1300')) await frame.run("vantle.invoke('toggle-fullscreen')");
  await frame.run("vantle.invoke('set-chrome-config', { mode: 'full', autohide: false, metrics: false })");
  // Closing one thing can uncover another, so Escape and the close buttons are repeated until a
  // round finds nothing left.
  await until(async () => {
    if (await frame.run("!!document.querySelector('[role=dialog], .menu:not([data-closed]), .reader')"))
      await frame.press('Escape');
    return frame.run(`(() => {
      const CLOSE = '.panel [aria-label^=Close], .find-bar [aria-label^=Close], .toast [aria-label=Dismiss]';
      for (const button of document.querySelectorAll(CLOSE)) button.click();
      return !document.querySelector('[role=dialog], .menu:not([data-closed]), .reader, .panel, .find-bar, .toast, .sb.rail');
    })()`);
  }, `a tidy window after ${after}`);

  const isHere = (await frame.run<string>("document.querySelector('[data-id=address]').innerText")).endsWith(address);
  // An entry may have closed the page, left it, or put another in front, and each calls for a new
  // one. The empty address needs its own check, because any text ends with an empty string.
  if (!address || !isHere || !(await app.tabs()).some((url) => url.endsWith(address))) {
    // Counting visits gives each new page an address of its own, so a page left from earlier isn't
    // taken for it.
    address = `/article?visit=${++visits}`;
    await until(async () => {
      await closeQuestions();
      if (await frame.run("!!document.querySelector('[role=dialog]:not(.cmdk)')")) await frame.press('Escape'); // see below
      await frame.press('Control+l');
      return frame.until("document.activeElement.matches('.cmdk input')", 3000).catch(() => false);
    }, 'the address field');
    await fillAddress(frame, `alpha.test${address}`);
    await frame.press('Enter');
    page = await app.tab(address);
    // With history in both directions.
    await page.run(`{
      onbeforeprint = () => { document.title = 'Printing'; };
      for (const step of [1, 2]) history.pushState(0, '', '${address}&step=' + step);
      history.back();
    }`);
    // Two entries were pushed and one step was taken back, so the page stands at step 1, with step
    // 2 ahead of it. Both Back and Forward then have somewhere to go.
    address += '&step=1';
  }
  // A picker that an entry left open stays, and the page isn't waited for to have the keyboard.
  if (await frame.run("!!document.querySelector('.split-picker')")) return;
  await until(async () => {
    await closeQuestions();
    if (await frame.run("!!document.querySelector('[role=dialog]')")) await frame.press('Escape'); // one that was waiting for a picture
    return page.run('document.hasFocus()');
  }, `the keyboard in the page after ${after}`);
}

/** Opens the place again for each entry, until nothing new is left. */
async function tryAll(
  place: string,
  open: () => Promise<string[]>,
  pick: (entry: string) => Promise<void>,
  tried = new Set<string>(),
): Promise<void> {
  // `last` is only for messages: it names the entry after which tidying failed or from which
  // nothing came.
  for (let last = 'the start'; ; ) {
    await tidy(last);
    // Taken before the place is opened, so that the comparison below covers opening and choosing
    // together.
    const before = await look();
    const entry = (await open()).find(
      (name) => !tried.has(name) && !SPARED.some((language) => name.endsWith(language)),
    );
    // The place is still open at this point. The next tidy() closes it.
    if (!entry) return;
    last = `"${entry}" (${place})`;
    // An open menu is the starting point here, so its text is kept to tell a change inside it from
    // the menu as it was.
    const { menus } = await look();
    await pick(entry);
    await until(
      async () => {
        // A menu that merely closes is no effect, hence the check for empty text. One that stays
        // open with other text, such as a moved check mark or an opened submenu, is.
        const now = await look();
        return now.outcome !== before.outcome || (now.menus !== '' && now.menus !== menus);
      },
      `anything from ${last}`,
      15_000,
    );
    tried.add(entry);
  }
}

/**
 * Filled by the palette test and passed on to the main menu test, which skips these names. Run by
 * itself, the main menu test finds it empty and tries them all.
 */
const fromPalette = new Set<string>();

test('every command in the palette works', async () => {
  const open = async () => {
    await frame.press('Control+k');
    await frame.until("document.activeElement.matches('.cmdk input')");
    await frame.press('Backspace');
    await frame.press('ArrowDown'); // draws them all
    // Names read from a half-drawn list would let tryAll() run out of entries too early.
    await frame.until("document.querySelectorAll('.cmdk-row').length > 30");
    return frame.run<string[]>(
      "[...document.querySelectorAll('.cmdk-row:not([aria-disabled=true]) > .cut:first-of-type')].map((title) => title.innerText)",
    );
  };
  await tryAll('palette', open, (entry) => frame.click(`text=${entry}`), fromPalette);
  // tryAll() also ends without complaint when it finds no entries at all, so the count is checked
  // separately.
  expect(fromPalette.size).toBeGreaterThan(30);
});

/** Selectable rows of the most recently opened menu. A checked one would change nothing. */
const ROWS = `[...[...document.querySelectorAll('.menu:not([data-closed])')].at(-1)?.querySelectorAll('[role^=menuitem]:not([aria-disabled=true], [aria-checked=true])') ?? []]`;
/**
 * Keeps the first line of the label, so text in further lines of a row isn't part of its name.
 */
const NAME = "(row) => (row.querySelector('.menu-text') ?? row).innerText.split('\\n')[0]";
const names = () => frame.run<string[]>(`${ROWS}.map(${NAME})`);

/**
 * Marks the row in the page and then clicks the mark, so the name is compared exactly and needs no
 * escaping in a selector. Old marks go first, or the click could hit an earlier row.
 */
async function choose(name: string): Promise<void> {
  const hasControl = await frame.run<boolean>(`(() => {
    for (const chosen of document.querySelectorAll('[data-chosen]')) delete chosen.dataset.chosen;
    const row = ${ROWS}.find((row) => (${NAME})(row) === ${JSON.stringify(name)});
    row.dataset.chosen = '';
    const hasControl = !!row.querySelector('.mseg, .mstep');
    if (hasControl) row.focus();
    return hasControl;
  })()`);
  // Rows with a built-in control are changed with the arrow key while focused, because a click in
  // their middle might land on any part of the control.
  if (hasControl) await frame.press('ArrowRight');
  else await frame.click('[data-chosen]');
}

async function openMenu(selector: string, button: 'left' | 'right' = 'right', where = frame): Promise<string[]> {
  await until(async () => {
    await where.click(selector, { button });
    // Yields true for a menu with rows and 'dialog' for a dialog in its place, so a late dialog
    // leads to another try instead of a timeout.
    if ((await frame.until(`${ROWS}.length > 0 || (document.querySelector('.dialog') && 'dialog')`)) !== 'dialog')
      return true;
    await frame.press('Escape'); // it was waiting for a picture, and has opened under the click
    return false;
  }, 'a menu');
  return names();
}

test('every item in the main menu and its submenus works', async () => {
  const mainMenu = () => openMenu('.brand', 'left');
  await tryAll('main menu', mainMenu, choose, fromPalette); // the same commands
  await tidy('the main menu');
  await mainMenu();
  // The names are collected once, while the menu is open. Each submenu is then reached by name,
  // since the menu is closed and opened again between entries.
  for (const name of await frame.run<string[]>(`${ROWS}.filter((row) => row.ariaHasPopup).map(${NAME})`)) {
    const submenu = async () => {
      await mainMenu();
      await choose(name);
      // ROWS reads the last open menu, which is still the main menu until the second one is there.
      await frame.until("document.querySelectorAll('.menu:not([data-closed])').length === 2");
      return names();
    };
    await tryAll(name, submenu, choose);
  }
});

test('every item in the context menus of tabs, groups, apps, and pages works', async () => {
  const printed = ['Print…']; // already run from the palette: without a screen its dialog stays open, and the page can't print again
  const ofTab = () => openMenu('.tab[data-drag-id]:not(:has([aria-current]))');
  await tryAll('tab', ofTab, choose, new Set(printed));
  await tryAll('group', () => openMenu('.line.head .section-head'), choose);
  await tryAll('app', () => openMenu('.dock-tile[data-drag-id]'), choose);
  // Shared by the three places, so what their menus have in common runs once, on the input, and
  // image and link add only what is their own.
  const tried = new Set(printed);
  for (const place of ['input', 'img', 'a']) {
    // The paragraph is put in anew for each entry, as tidy() may have opened another page. The
    // number in the field grows with each entry: after three it reads "3 words" or more, so
    // copying it changes the clipboard even if an earlier entry copied, too. Changes to the field
    // show in the title, which look() reads.
    const open = async () => {
      await page.run(`{
        document.querySelector('#try')?.remove();
        document.body.insertAdjacentHTML('afterbegin', '<p id="try"><input value="${tried.size} words" oninput="document.title = value"> <img src="/dot.png" width="80" height="40"> <a href="/page">link</a></p>');
        document.querySelector('#try input').select();
      }`);
      return openMenu(`#try ${place}`, 'right', page);
    };
    await tryAll(`page, on ${place}`, open, choose, tried);
  }
});
