/** The frame for phones, on the screen of an imitated one, under a finger. */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { buildPhonePages, openPhone, type Phone } from '../scripts/phone.ts';
import { Page, type Point, until } from './harness/page.ts';
import { Protocol } from './harness/protocol.ts';

let phone: Phone;
let page: Page;

beforeAll(async () => {
  const { phone: size } = await buildPhonePages();
  expect(size).toBeLessThan(500_000); // it is parsed on every start of the app
  const profile = mkdtempSync(join(tmpdir(), 'quib-phone-'));
  phone = await openPhone({ profile, switches: ['--headless=new', '--remote-debugging-port=0'] });
  const protocol = await until(async () => {
    const [port, address] = readFileSync(join(profile, 'engine/DevToolsActivePort'), 'utf8').split('\n');
    return await Protocol.connect(`ws://127.0.0.1:${port}${address}`);
  }, 'a running engine');
  const { targetInfos } = await protocol.send('Target.getTargets');
  page = await Page.attach(protocol, targetInfos.find(({ type }: { type: string }) => type === 'page').targetId);
  await page.send('Emulation.setTouchEmulationEnabled', { enabled: true });
  await page.send('Emulation.setDeviceMetricsOverride', {
    width: 360,
    height: 740,
    deviceScaleFactor: 1,
    mobile: true,
  });
});
afterAll(async () => {
  await phone?.close();
  if (phone) rmSync(phone.profile, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 });
});

beforeEach(async () => {
  await page.until('globalThis.standIn && (standIn.isOld = true)');
  await page.send('Page.reload');
  await page.until('globalThis.standIn && !standIn.isOld');
  await until(
    () => drawer(`!!$('.dock-tile.selected, .dock-tile .tile-icon') && $$('.tab').length > 4`),
    'a filled drawer',
  );
  await page.run('standIn.calls.length = 0');
});

/** Runs in the drawer's document, with `$` and `$$` to find elements. */
const drawer = <Value = unknown>(expression: string): Promise<Value> =>
  page.run<Value>(
    `(() => { const own = document.getElementById('drawer').contentDocument; const $ = (one) => own.querySelector(one); const $$ = (all) => [...own.querySelectorAll(all)]; return ${expression}; })()`,
  );
const calls = () => page.run<unknown[][]>('standIn.calls');
const touch = (type: string, ...touchPoints: { x: number; y: number }[]) =>
  page.send('Input.dispatchTouchEvent', { type, touchPoints });

/** The position of a row, button, or other element with this text, once it has stopped moving. */
async function place(selector: string, text = ''): Promise<Point> {
  const find = () =>
    drawer<Point | undefined>(
      `(() => { const box = $$(${JSON.stringify(selector)}).find((one) => one.textContent.includes(${JSON.stringify(text)}))?.getBoundingClientRect(); return box && { x: box.x + box.width / 2, y: box.y + box.height / 2 }; })()`,
    );
  let before: Point | undefined;
  for (;;) {
    const now = await until(find, `${selector} ${text}`);
    if (now?.x === before?.x && now?.y === before?.y) return now!;
    before = now;
    await new Promise((resolve) => setTimeout(resolve, 60));
  }
}

/** Both at once: on a busy machine, the finger would otherwise rest there long enough to open a menu. */
const tapAt = (point: Point) => Promise.all([touch('touchStart', point), touch('touchEnd')]);
const tap = async (selector: string, text?: string) => tapAt(await place(selector, text));

test('tapping outside a sheet closes it without activating what is underneath', async () => {
  const below = await place('.url button');
  await tap('.brand');
  await place('.mm-row', 'Billing');
  await touch('touchStart', below);
  await touch('touchEnd');
  await until(() => drawer(`!$('.mm-sheet')`), 'no sheet');
  await new Promise((resolve) => setTimeout(resolve, 400)); // the engine's own click arrives within this time
  expect(await drawer(`!!$('.cmdk')`)).toBe(false);
  await tap('.url button');
  await until(() => drawer(`!!$('.cmdk')`), 'the address field');
});

test('a long press opens the tab menu, and scrolling triggers nothing', async () => {
  const tab = await place('.tab .row-title', 'Search');
  await touch('touchStart', tab);
  for (let step = 1; step <= 12; step++) await touch('touchMove', { x: tab.x, y: tab.y - step * 8 });
  await touch('touchEnd');
  await touch('touchStart', await place('.tab .row-title', 'Search'));
  await until(() => drawer(`!!$('[data-id="context-menu"]')`), 'the menu');
  await touch('touchEnd');
  expect(await calls()).toEqual([]);
  await tap('.mm-row', 'Close tab');
  await until(async () => (await calls()).length > 0, 'a call');
  expect(await calls()).toEqual([['closeTab', expect.stringMatching(/^n\d+$/)]]);
});

test('actions reach the app and update the lists', async () => {
  await tap('.dock-tile.add .hit');
  await tap('.mm-row', 'Drawings');
  await until(() => drawer(`$$('.dock-tile').some((tile) => tile.textContent.includes('Drawings'))`), 'the new app');
  await tap('.brand');
  await tap('.mm-row', 'Theme');
  await drawer(`$('[data-id="mobile-theme-dark"]').click()`); // screen readers send only a click
  await until(() => drawer(`own.documentElement.dataset.theme === 'dark'`), 'the dark theme');
  expect((await calls()).map(([method, ...args]) => [method, args[0]])).toEqual([
    ['sitesList', undefined],
    ['addCatalogSite', 'quib-drawings'],
    ['action', 'theme-dark'],
  ]);
});

test('tabs open in their group and can be dragged, and collapsed groups stay collapsed', async () => {
  const groupOf = (name: string) => `$$('.section-head').find((head) => head.textContent.includes('${name}'))`;
  await touch('touchStart', await place('.dock-tile', 'Tasks'));
  await until(() => drawer(`!!$('.mm-row')`), 'the menu of the app');
  await touch('touchEnd');
  await tap('.mm-row', 'Remove');
  await until(() => drawer(`!$$('.dock-tile').some((tile) => tile.textContent.includes('Tasks'))`), 'no such app');

  const [from, to] = [await place('.tab .row-title', 'Search'), await place('.tab .row-title', 'Quibnet')];
  await touch('touchStart', from);
  await new Promise((resolve) => setTimeout(resolve, 350)); // any shorter scrolls, any longer opens a menu
  for (let step = 1; step <= 10; step++)
    await touch('touchMove', { x: from.x, y: from.y + ((to.y - from.y) * step) / 10 });
  await touch('touchEnd');
  await until(
    async () => (await calls()).some(([method]) => /^(reorderTabs|moveTabToApp)$/.test(String(method))),
    'a dragged tab',
  );

  await tap('.section-head', 'Research');
  await until(() => drawer(`!!${groupOf('Research')}.querySelector('[aria-expanded=false]')`), 'a folded group');
  await page.run('standIn.isOld = true');
  await page.send('Page.reload');
  await page.until('globalThis.standIn && !standIn.isOld');
  await until(() => drawer(`!!${groupOf('Research')} && $$('.tab').length > 0`), 'the groups and their tabs');
  await page.run('new Promise((resolve) => setTimeout(resolve, 300))'); // the list has turned to the active tab, which is in this group
  expect(await drawer(`!!${groupOf('Research')}.querySelector('[aria-expanded=false]')`)).toBe(true);
  await tap('.section-head', 'Research');
  await tap('.new-tab');
  await until(async () => (await calls()).some(([method]) => method === 'moveTabToApp'), 'the tab in its group');
  expect((await calls()).find(([method]) => method === 'moveTabToApp')).toEqual([
    'moveTabToApp',
    expect.anything(),
    'g1',
  ]);
});

test("tapping anywhere on a conversation's row opens it", async () => {
  const isOpened = async () => (await calls()).some(([method]) => method === 'openChatConversation');
  await until(async () => {
    const { y } = await place('.chat-row', 'Lisbon'); // on a busy machine, it may still move
    await tapAt({ x: await drawer<number>(`$('.chat-row').getBoundingClientRect().right - 14`), y });
    return until(isOpened, 'the conversation', 3000).catch(() => false);
  }, 'the conversation');
});

test('a sheet fits above the keyboard, and only the visible ones of 2,000 tabs are rendered', async () => {
  await tap('.dock-tile.add .hit');
  await tap('.button', 'Create your own');
  await page.run(`document.getElementById('keyboard').click()`);
  const top = await until(
    () => drawer<number>(`(({ top, bottom }) => bottom === 480 && top)($('.mm-sheet').getBoundingClientRect())`),
    'a sheet above the keyboard',
  );
  expect(top).toBeGreaterThanOrEqual(24);
  await page.run(
    `standIn.tell('onTabs', Array.from({ length: 2000 }, (_, id) => ({ id, url: 'https://a.test/' + id, title: 'Page ' + id })))`,
  );
  await until(() => drawer(`$$('.row-title').some((title) => title.textContent === 'Page 0')`), 'the new tabs');
  expect(await drawer<number>(`$$('.tab').length`)).toBeLessThan(60);
});
