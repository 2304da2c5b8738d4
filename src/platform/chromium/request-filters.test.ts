/*
 * Serves pages with scripts that leave a mark when they run, then checks which marks appear while
 * the sample filter is active. The first test compares sessions and adds and removes the filter
 * while pages are open; the second checks that a blocked navigation leaves the page as it was. All
 * tests share one platform and site, so each test stops its filter at the end.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Window } from '../window.ts';
import { openGuest, serveSite, startTestPlatform, type TestPlatform } from './testing/site.ts';

let platform: TestPlatform;
let site: Awaited<ReturnType<typeof serveSite>>;

beforeAll(async () => {
  const script = (text: string) => (_request: unknown, response: import('node:http').ServerResponse) =>
    void response.writeHead(200, { 'content-type': 'text/javascript' }).end(text);
  site = await serveSite({
    '/page':
      '<script src="/advert.js"></script><script src="/counter.js"></script><iframe name="own" src="/frame"></iframe>',
    '/frame': '<script src="/advert.js"></script><script src="/useful.js"></script>',
    '/advert.js': script('advert = "came"'),
    '/counter.js': script('counter = "came"'),
    '/useful.js': script('useful = "came"'),
    '/field': '<input id="field">',
    '/away': (_request, response) => void response.writeHead(302, { location: '/advert.js' }).end(),
  });
  platform = await startTestPlatform();
}, 240_000);
afterAll(async () => {
  // Either may be undefined if the setup failed halfway.
  await platform?.end();
  site?.close();
}, 30_000);

test('a filter applies only to its session, and can be added or removed while pages are open', async () => {
  const [window, other] = [platform.openWindow(), platform.openWindow('elsewhere')];
  const guest = await openGuest(platform, window, `${site.origin}/page`);
  const stranger = await openGuest(platform, other, `${site.origin}/page`);
  // Reads the marks of the page and of its frame `own`. A script that was blocked leaves its
  // variable undefined, which becomes the text 'undefined'.
  const came = (page = guest.page) =>
    page.run('[globalThis.advert, globalThis.counter, own.advert, own.useful].map(String)');
  const reload = (one = guest) => one.during(() => one.view(`load('${site.origin}/page')`));
  const everything = ['came', 'came', 'came', 'came'];
  // In the order of `came`: advert.js is blocked in the page and in the frame, counter.js is
  // replaced and useful.js gets through.
  const filtered = ['undefined', 'stand-in', 'undefined', 'came'];
  await Promise.all([guest.settled(), stranger.settled()]);
  expect(await came()).toEqual(everything);

  const stop = platform.sessions.default.filterRequests('filter-sample', ['advert']);
  await expect.poll(() => window.contents.run('quibFilters?.size')).toBe(3); // each window has its own
  await Promise.all([reload(), reload(stranger)]);
  expect([await came(), await came(stranger.page)]).toEqual([filtered, everything]);
  expect(await window.contents.run('filtered')).toEqual([
    ['/page', 'main-frame', '/page', true],
    ['/advert.js', 'script', '/page', true],
    ['/counter.js', 'script', '/page', true],
    ['/frame', 'sub-frame', '/frame', false],
    ['/advert.js', 'script', '/frame', false],
    ['/useful.js', 'script', '/frame', false],
  ]);
  const next = await openGuest(platform, window, `${site.origin}/page`);
  await next.settled();
  expect(await came(next.page)).toEqual(filtered);
  // Unlike `next`, this guest is in a window that did not exist when the filter was added.
  const later: Window = platform.openWindow();
  const first = await openGuest(platform, later, `${site.origin}/page`);
  await first.settled();
  expect(await came(first.page)).toEqual(filtered);

  stop();
  // The removal takes a moment to reach the window, and a reload before that could still be
  // filtered.
  await expect.poll(() => window.contents.run('quibFilters.size')).toBe(2);
  await reload(next);
  expect(await came(next.page)).toEqual(everything);
}, 240_000);

test('a page whose navigation is blocked stays unchanged, with its typed text', async () => {
  const stop = platform.sessions.filterRequests('filter-sample', ['advert']);
  const { page, told, view, settled } = await openGuest(platform, platform.openWindow('third'), `${site.origin}/field`);
  await settled();
  await page.run("field.value = 'typed'");
  // The page leaves for a blocked address itself, or is sent to /away, which is not blocked but
  // redirects to one that is.
  for (const leave of [() => page.run("location.href = '/advert.js'; 0"), () => view(`load('${site.origin}/away')`)]) {
    // Only events after this count, or the stop-loading of an earlier load would end the wait too
    // soon.
    const before = (await told()).length;
    await leave();
    await expect.poll(async () => (await told()).slice(before).map(([event]) => event)).toContain('stop-loading');
    expect(await page.run('[location.pathname, field.value]')).toEqual(['/field', 'typed']);
  }
  stop();
}, 240_000);
