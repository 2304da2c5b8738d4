/** The earlier sidebar in a real page, over its real bridge. The test is the host that it talks to. */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Page } from '../src/platform/chromium/page.ts';
import { openGuest, serveSite, startTestPlatform } from '../src/platform/chromium/testing/site.ts';
import { OLDER_CHROME_API, type SidebarApp, type SidebarTab } from '../src/shared/older-chrome-api.ts';

type Mouse = 'mousePressed' | 'mouseMoved' | 'mouseReleased';
type Point = [x: number, y: number];

/**
 * The path is built at run time from the dist folder, so the page under test is the bundled one,
 * and a build has to exist before these tests start.
 */
const built = new URL('../dist/sidebar-html.js', import.meta.url).href;

let platform: Awaited<ReturnType<typeof startTestPlatform>>;
let site: Awaited<ReturnType<typeof serveSite>>;
let page: Page;
/** Requests to the host, and separately those that any click or hover on a button causes. */
const asked: [channel: string, record: unknown][] = [];
const habits: [channel: string, record: unknown][] = [];
/**
 * Polls until the list equals the expected one exactly, order included, then empties it. An
 * unexpected extra request therefore fails the test, and the next call counts from zero.
 */
const hostHears = async (...expected: typeof asked) => {
  await expect.poll(() => asked).toEqual(expected);
  asked.length = 0;
};

beforeAll(async () => {
  const { SIDEBAR_HTML } = (await import(built)) as { SIDEBAR_HTML: string };
  site = await serveSite({ '/': SIDEBAR_HTML });
  platform = await startTestPlatform();
  // The match pattern contains the site's origin, so the site has to be served first. The script
  // also has to be registered before beforeEach opens the page.
  platform.sessions.default.addScript('older-chrome-api', [], { world: 'page', match: [`${site.origin}/*`] });
  const note = (channel: string) => (_sender: unknown, record: unknown) => {
    const { id, action } = record as { id?: string; action?: string };
    // Tooltips, closing popups and handing back the focus accompany ordinary pointer use. Kept in
    // their own list, they do not disturb the exact lists that hostHears compares.
    const isHabit = id === 'tooltip' || channel === 'browser:hide-popup' || action === 'return-content-focus';
    (isHabit ? habits : asked).push([channel, record]);
  };
  const pages = { pages: () => true }; // the API is in the page's own world
  const requests = Object.values(OLDER_CHROME_API).filter(({ kind }) => kind === 'request');
  // Several requests can share a channel and differ only in their record, so the set gives each
  // channel one handler.
  for (const channel of new Set(requests.map(({ channel }) => channel)))
    platform.channels.handle(channel, pages, note(channel));
  platform.channels.handle('get-update-status', pages, () => ({ status: 'downloaded' }));
  platform.channels.listen('browser:download-action', pages, note('browser:download-action'));
}, 120_000);
afterAll(async () => {
  // If beforeAll fails half way, either variable may still be unset, hence the optional calls.
  await platform?.end();
  site?.close();
}, 30_000);

beforeEach(async () => {
  asked.length = 0;
  // One page serves all tests, so its app order, selection and tabs carry over from one test to
  // the next. Only the list of requests starts empty each time.
  if (page) return;
  const guest = await openGuest(platform, platform.openWindow(), `${site.origin}/`, 'width: 300px; height: 680px');
  await guest.settled();
  page = guest.page;
  await page.sendToPage('browser:apps', apps);
  await page.sendToPage('browser:tabs', tabs);
});

/**
 * Mail has no order, home has no title, and the entries are not listed in dock order, so the first
 * test also covers sorting and the fallback name.
 */
const apps: SidebarApp[] = [
  { appId: 'notes', title: 'Notes', order: 2 },
  { appId: 'mail', title: 'Mail', badge: 100, warm: true },
  { appId: 'home', order: 1, badge: -1, warm: true },
];
const tabs: SidebarTab[] = [
  { id: 1, app: 'mail', title: 'Inbox', url: 'https://mail.test', active: true, canGoBack: true },
  { id: 2, app: 'home', title: 'Start' },
  { id: 3, app: 'mail', title: 'Letter' },
  { id: 4, app: 'mail', title: 'Draft' },
];
/**
 * Returns copies in which just the given tab is active. The shared list stays as it is, so sending
 * it again puts tab 1 back in front.
 */
const inFront = (id: number) => tabs.map((tab) => ({ ...tab, active: tab.id === id }));

/**
 * Skips hidden elements, and innerText puts a line break between blocks, as in "Mail\n3 tabs". The
 * selector lands inside single quotes, so it may contain only double quotes.
 */
const texts = async (selector: string) =>
  (await page.run(
    `[...document.querySelectorAll('${selector}')].filter((one) => one.checkVisibility()).map((one) => one.innerText)`,
  )) as string[];
/**
 * Polls because the page renders some time after a message. Without expected texts, it waits until
 * no visible element matches.
 */
const shows = (selector: string, ...expected: string[]) => expect.poll(() => texts(selector)).toEqual(expected);
/** Waits for all animations to finish. */
const middleOf = (selector: string) =>
  page.run(`Promise.allSettled(document.getAnimations().map(({ finished }) => finished)).then(() => {
    const { x, y, width, height } = [...document.querySelectorAll('${selector}')].find((one) => one.checkVisibility()).getBoundingClientRect();
    return [x + width / 2, y + height / 2];
  })`) as Promise<Point>;
/**
 * A move reports the left button as held, which a drag needs. Press and release carry a click
 * count of 1, without which Chromium would not make a click of them.
 */
const mouse = (type: Mouse, [x, y]: Point) => {
  const { connection, sessionId } = page.target!;
  const held = type === 'mouseMoved' ? { buttons: 1 } : { clickCount: 1 };
  return connection.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', ...held }, sessionId);
};
const click = async (selector: string, heldMs = 0) => {
  const place = await middleOf(selector);
  await mouse('mousePressed', place);
  await new Promise((done) => setTimeout(done, heldMs));
  await mouse('mouseReleased', place);
};
/**
 * The short first move lets a drag begin near its source before the pointer jumps to the target.
 * The callback runs while the button is still down.
 */
const drag = async (selector: string, to: Point, meanwhile = () => {}) => {
  const [x, y] = await middleOf(selector);
  await mouse('mousePressed', [x, y]);
  await mouse('mouseMoved', [x + 4, y + 4]);
  await mouse('mouseMoved', to);
  await meanwhile();
  await mouse('mouseReleased', to);
};
const tile = (appId: string) => `.dock-tile[data-drag-id="${appId}"]`;
const row = (id: number) => `.tab[data-drag-id="${id}"]`;

test('the panel lists the tabs of the selected or active app', async () => {
  // Mail, without an order, comes before home with 1 and Notes with 2. A badge of 100 is cut to
  // 99+, and home shows its id for want of a title.
  await shows('.dock-tile', '99+\nMail', 'home', 'Notes', 'Add site');
  await shows('.panel h2', 'Sites · 2 open', 'Mail\n3 tabs');
  await shows('.panel .row-title', 'Inbox', 'Letter', 'Draft');
  expect(await page.run('document.querySelectorAll(".mark.dot").length')).toBe(2);

  // The host only records the request and sends no new tabs, so tab 1 of Mail stays active while
  // the panel already shows home.
  await click(tile('home'));
  await shows('.open-tabs h2', 'home\n1 tab');
  await hostHears(['browser:open-app', { appId: 'home' }]);
  // Removes the tab "Letter" from a copy. Tab 1 is still the active one, so the user's selection
  // of home has to survive the update.
  await page.sendToPage('browser:tabs', tabs.toSpliced(2, 1)); // the same tab in front
  await shows('.open-tabs h2', 'home\n1 tab');
  await click(tile('notes'));
  await hostHears(['browser:open-app', { appId: 'notes' }]);
  await shows('.open-tabs h2, .empty', 'Notes\nno tabs', 'Not open. Click the site tile to open it, or press +.');
  // Now another tab comes to the front, which ends the selection of Notes: tab 2 belongs to home,
  // and the panel follows it.
  await page.sendToPage('browser:tabs', inFront(2));
  await shows('.open-tabs h2', 'home\n1 tab');
  await page.sendToPage('browser:tabs', tabs);
  await shows('.open-tabs h2', 'Mail\n3 tabs');
});

test.each([
  ['localhost:3000', 'navigate', { url: 'http://localhost:3000' }],
  ['example.test/a', 'navigate', { url: 'https://example.test/a' }],
  ['a.b', 'omni-search', { text: 'a.b' }],
  ['what is example.test', 'omni-search', { text: 'what is example.test' }],
])('"%s" in the address field: %s', async (typed, action, record) => {
  // The expected record holds the typed text alone, so after this click the input must replace the
  // old address and not add to it.
  await click('.address');
  await page.insertText(typed);
  const { connection, sessionId } = page.target!;
  const enter = { key: 'Enter', windowsVirtualKeyCode: 13, text: '\r' };
  await connection.send('Input.dispatchKeyEvent', { type: 'keyDown', ...enter }, sessionId);
  await hostHears(['browser:control', { action, id: 1, ...record }]);
  // The host did not navigate, so the field returns to the address of the active tab, written with
  // the final slash of a normalized URL.
  expect(await page.run('document.querySelector(".address input").value')).toBe('https://mail.test/');
});

test('tiles and rows can be reordered by dragging, and a row can be dragged to another app', async () => {
  const [x, y] = await middleOf(tile('notes'));
  // Notes is the last tile, and 10 px past its middle counts as behind it. The order mail, home,
  // notes becomes home, notes, mail.
  await drag(tile('mail'), [x + 10, y], async () => {
    await page.sendToPage('browser:tabs', tabs.slice(0, 3));
    await shows('.panel .row-title', 'Inbox', 'Letter', 'Draft'); // nothing moves under the pointer
  });
  // The list that arrived during the drag, without "Draft", takes effect once the button is
  // released.
  await shows('.panel .row-title', 'Inbox', 'Letter');
  await shows('.dock-tile', 'home', 'Notes', '99+\nMail', 'Add site');
  await hostHears(['browser:reorder-dock', { appIds: ['home', 'notes', 'mail'] }]);

  await page.sendToPage('browser:tabs', tabs);
  await shows('.panel .row-title', 'Inbox', 'Letter', 'Draft');
  // Dropping 10 px below the middle of the last row moves tab 1 to the end. The request names only
  // the tabs of this app, so tab 2 is absent.
  const [left, last] = await middleOf(row(4));
  await drag(row(1), [left, last + 10]);
  await shows('.panel .row-title', 'Letter', 'Draft', 'Inbox');
  await hostHears(['browser:reorder-tabs', { ids: [3, 4, 1] }]);

  await drag(row(3), await middleOf(tile('notes')));
  await shows('.panel .row-title', 'Draft', 'Inbox');
  await hostHears(['browser:move-tab-to-app', { id: 3, appId: 'notes' }]);
  // The exact lists also show that no drag counted as a click on its row, while a plain click
  // still switches tabs.
  await click(row(4));
  await hostHears(['browser:control', { action: 'switch', id: 4 }]);
});

test('dragging the edge requests a new width, within limits', async () => {
  const [x, y] = await middleOf('.handle');
  await drag('.handle', [x + 400, y]);
  // The sidebar is 300 px wide. The first move of 4 px gives 304, and the second would give 700
  // but stops at the maximum of 560.
  await hostHears(['browser:set-sidebar-width', { width: 304 }], ['browser:set-sidebar-width', { width: 560 }]);
});

test('Back goes back one page, and opens the history when held', async () => {
  const back = '.panel [aria-label="Back"]';
  // Holding the button for 600 ms opens the history, and letting go must not also go back: the
  // single back request below comes from the second, short click.
  await click(back, 600);
  await click(back);
  await hostHears(
    ['browser:show-popup', { id: 'history', dir: 'back', left: expect.any(Number), bottom: expect.any(Number) }],
    ['browser:control', { action: 'back', id: 1 }],
  );
});

test('hovering over a button shows a tooltip, and clicking it returns focus to the page', async () => {
  const place = await middleOf('.panel [aria-label="Reload"]');
  await mouse('mouseMoved', place);
  const tooltip = { id: 'tooltip', text: 'Reload', center: place[0], bottom: place[1] + 13 };
  // The list may still hold entries from earlier tests, so this looks for one among them. It is
  // emptied afterwards, which lets the click be compared exactly.
  await expect.poll(() => habits).toContainEqual(['browser:show-popup', tooltip]);
  habits.length = 0;
  await click('.panel [aria-label="Reload"]');
  await expect
    .poll(() => habits)
    .toEqual([
      ['browser:hide-popup', { id: 'tooltip' }],
      ['browser:hide-popup', { id: 'quibnetmenu' }],
      ['browser:action', { action: 'return-content-focus' }],
    ]);
  await hostHears(['browser:action', { action: 'reload' }]);
});

test('the downloads list opens and closes over the panel', async () => {
  await page.sendToPage('browser:open-downloads');
  await shows('.downloads .empty', 'No downloads yet');
  await page.sendToPage('browser:downloads', [
    { id: 'dl-2', name: '<b>film', state: 'progressing', pct: 42 },
    { id: 'dl-1', name: 'notes.pdf', state: 'completed', received: 1572864, total: 0 },
  ]);
  // The name appears literally, so it is inserted as text and not as HTML. With a total of 0 the
  // received bytes are shown: 1572864 / 1024 / 1024 = 1.5 MB.
  await shows('.download', '<b>film\n42%', 'notes.pdf\n1.5 MB');
  await click('.download [aria-label="Show in folder"]');
  await hostHears(['browser:download-action', { id: 'dl-1', actionId: 'showInFolder' }]);
  await shows('.downloads h2', 'Downloads');
  // A click on the panel outside the list closes it, so no downloads heading may remain visible.
  await click('.open-tabs h2');
  await shows('.downloads h2');
});

test('the rail and the top bar use the same page', async () => {
  await page.sendToPage('browser:sidebar-config', { role: 'rail', side: 'right', offsetX: 700 });
  // The badge is third because the dragging test left Mail behind home and Notes. This test relies
  // on that order.
  await shows('.rail-tile', '', '', '99+', '');
  const [x, y] = await middleOf('.rail-tile.add');
  await click('.rail-tile.add');
  // The popup is placed in window coordinates, so the page's offset of 700 is added to x. The tile
  // reaches 17 px to each side of its middle.
  const inWindow = { left: x + 700 - 17, right: x + 700 + 17, bottom: y + 17 };
  await hostHears(['browser:show-popup', { id: 'sites', ...inWindow }]);
  await click('.rail-tile[data-drag-id="home"]');
  await hostHears(['browser:open-app', { appId: 'home' }]);

  await page.sendToPage('browser:sidebar-config', { role: 'topbar' });
  await shows('.strip-tab', 'Start');
  await click('.strip [aria-label="New tab"]');
  // Home was selected in the rail while the active tab belongs to Mail, so home is opened first
  // and the new tab is requested after it.
  await hostHears(['browser:open-app', { appId: 'home' }], ['browser:control', { action: 'new-tab-here' }]);
});
