/*
 * Runs one browser for the whole file against a short filter list served by the harness, and
 * checks that ads are blocked, counted, explained and allowed on request. The tests share `app`
 * and `frame` and build on each other's state, so the first has to leave blocking switched on for
 * those after it. A page tells through `globalThis.advert` whether its ad got in, and
 * checkVisibility tells whether the boxes take part in the layout.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type App, CALM, startApp } from './harness/app.ts';
import { openTab, type Page } from './harness/page.ts';

let app: App;
let frame: Page;

beforeAll(async () => {
  app = await startApp({ start: false });
  // Served before the browser starts, so that it finds this list. The first rule blocks requests
  // to the ad host, the second also blocks opening it as a page, and the third hides elements of
  // the class ad-box.
  app.service.behave('/-/ads.txt', {
    body: '||ads.beta.test^\n||ads.beta.test^$document\n##.ad-box',
  });
  await app.start(['--url=https://alpha.test/ads?first']);
  frame = await app.window();
  await isBlocking(frame);
}, 60_000);
// The app is undefined if starting it failed, and then there is nothing to dispose of.
afterAll(() => app?.[Symbol.asyncDispose]());

/** Whether the window has loaded the rules. */
const isBlocking = (window: Page, on = true) => window.until(`!!globalThis.quibAdRules?.match === ${on}`);
const advert = (page: Page) => page.run("globalThis.advert ?? 'none'");
test('ads are blocked and counted until one click in the menu allows them', async () => {
  // Empties the shared record in place, so the check for ad requests further down covers this page
  // alone.
  app.sites.visits.splice(0);
  await openTab(frame, 'https://alpha.test/ads?later');
  const page = await app.tab('/ads?later');
  await page.until("document.readyState === 'complete'");
  expect(await advert(page)).toBe('none');
  const shown = () =>
    page.run("[...document.querySelectorAll('.ad-box, iframe, img')].map((box) => box.checkVisibility())");
  await expect.poll(shown).toEqual([false, false, false]);
  // Scripts create a frame first and fill it later, and reuse the space where an ad was.
  await page.run(`const [old, late] = [document.querySelector('iframe'), document.createElement('iframe')];
    document.body.append(late); setTimeout(() => { late.src = old.src; old.src = '/page'; }, 300); 0`);
  // In document order: the old iframe, second in the list, now shows an ordinary page and must be
  // visible again, while the new one at the end was given the ad's address and must be hidden.
  await expect.poll(shown).toEqual([false, true, false, false]);
  expect(app.sites.visits.filter(({ url }) => url.includes('//ads.'))).toEqual([]);

  const row = "document.querySelector('[data-id=quib-menu] [data-id=adblock]')";
  await frame.click('.brand');
  // Three were blocked as the page loaded, and the frame that was filled late makes four.
  await frame.until(`${row}?.innerText.includes('4 blocked')`);
  await frame.click('[data-id=quib-menu] [data-id=adblock]');
  await isBlocking(frame, false);
  await page.run('location.reload()');
  await page.until("globalThis.advert === 'shown'");
  await frame.run(CALM); // else it would be a double-click
  await frame.click('[data-id=quib-menu] [data-id=adblock]');
  await isBlocking(frame);
  await frame.press('Escape');
});

test('a page cannot navigate to an ad or open one, but the notification still links to it', async () => {
  await openTab(frame, 'https://alpha.test/page?title=Leaving');
  const page = await app.tab('title=Leaving');
  // Replaces the page with one button that fills it, so that `way` runs in response to a click, as
  // a popup requires. Afterwards the toast must name the attempt and the page must still be at its
  // old address.
  const click = async (way: string, wanted: string) => {
    await page.run(
      `document.body.innerHTML = '<button style="position: fixed; inset: 0">Go</button>'; document.querySelector('button').onclick = () => { ${way} }; 0`,
    );
    await page.click('button');
    await frame.until(
      `document.querySelector('.toast')?.innerText.includes('alpha.test wanted to ${wanted} ads.beta.test')`,
    );
    expect(await page.url()).toBe('https://alpha.test/page?title=Leaving');
  };
  await click("open('https://ads.beta.test/page?title=Opened')", 'open');
  // The next case expects the very same words, so this toast has to go first or it would satisfy
  // that check.
  await frame.click('.toast [aria-label=Dismiss]');
  await frame.until("!document.querySelector('.toast')");
  await click("open('').location = 'https://ads.beta.test/page?title=Filled'", 'open');
  // The address belongs to the page's own site, and the ad host comes up only in the server's
  // redirect.
  await click("location.href = '/redirect?to=https://ads.beta.test/slow?led'", 'go to');
  await frame.click('.toast [aria-label=Dismiss]');
  await frame.until("!document.querySelector('.toast')");
  await click("location.href = 'https://ads.beta.test/slow?arrived'", 'go to');
  await frame.click('text=Go there');
  await app.tab('/slow?arrived');
});

test('the first page loads before the filter lists do, and its ads are removed once they are ready', async () => {
  await (await app.tab('/ads?first')).until("!document.querySelector('.ad-box').checkVisibility()");
});

test('ads can be allowed per site; private windows block them too and forget their exceptions', async () => {
  // Opens a page with ads in the given window, checks that they are blocked, then allows them for
  // the site and waits for them to appear.
  const letIn = async (window: Page, address: string) => {
    await isBlocking(window);
    await window.run('vantle.onAdblockPage((page) => { globalThis.blocking = page; }); 0');
    // A report may still be there from a page opened before. Remembering its id lets the wait
    // below accept only one about a different page.
    const last = await window.run<number>('globalThis.blocking?.webContentsId ?? 0'); // from an earlier page
    await openTab(window, `https://alpha.test/ads?${address}`);
    const page = await app.tab(`/ads?${address}`);
    await window.until(`globalThis.blocking?.blocked === 3 && blocking.webContentsId !== ${last}`);
    expect([await advert(page), await window.run('blocking.on')]).toEqual(['none', true]);
    await window.run("void vantle.invoke('adblock-site', { webContentsId: blocking.webContentsId, on: false })");
    await page.until("globalThis.advert === 'shown'");
    await page.until("document.querySelector('.ad-box').checkVisibility()");
  };
  await frame.press('Control+Shift+N');
  const secret = await app.window(1);
  // The private window goes first: once the ordinary one has written its exception, an absent file
  // could no longer show that nothing was kept.
  await letIn(secret, 'secret');
  expect(app.read('ads-allowed.json')).toBeNull();
  await letIn(frame, 'own');
  expect(app.read('ads-allowed.json')).toContain('alpha.test');
});
