/*
 * Tests in a real engine that scripts laid for matching addresses run in time, in the right frames
 * and sessions, and can exchange messages with us. The sample script calls `sample:here`, and the
 * answer comes back through `sample:heard`, so the tests see both directions. The platform, its
 * first window and the site are shared and start once. Each test therefore has to remove its
 * scripts and handlers and close its extra windows, or they would act in the tests after it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Window } from '../window.ts';
import { openGuest, serveSite, startTestPlatform, type TestPlatform } from './testing/site.ts';

let platform: TestPlatform;
let window: Window;
let site: Awaited<ReturnType<typeof serveSite>>;
/**
 * The first thing a page does is to note the type of each event listener added from then on. In
 * the proxy's call, the third item holds the arguments, and the first of those is the type.
 */
const start =
  '<script>isStarted = true; seen = []; addEventListener = new Proxy(addEventListener, { apply: (...call) => { seen.push(call[2][0]); return Reflect.apply(...call); } })</script>';

beforeAll(async () => {
  site = await serveSite({
    '/plain': `${start}plain`,
    '/moved': (_request, response) => void response.writeHead(302, { location: '/wanted/late' }).end(),
    '/wanted/late': async (_request, response) => {
      await new Promise((resolve) => setTimeout(resolve, 300)); // like a network delay
      response.writeHead(200, { 'content-type': 'text/html' }).end(`${start}late`);
    },
    // If a page has accessed a frame, the frame keeps the window of its blank document.
    '/wanted/page': (_request, response) =>
      void response
        .writeHead(200, { 'content-type': 'text/html' })
        .end(`${start}<iframe name="own" src="/wanted/frame"></iframe><script>own.touched = true</script>
          <iframe src="http://other.quib.test:${site.port}/wanted/frame"></iframe><iframe src="/plain"></iframe>`),
    '/wanted/frame': `${start}frame`,
  });
  // Leads the other host name to the same local server, so that one site can serve a frame from a
  // foreign origin.
  platform = await startTestPlatform({ hostRules: ['MAP *.quib.test 127.0.0.1'] });
  window = platform.openWindow();
}, 90_000);
afterAll(async () => {
  // Either may be missing if the start has failed.
  await platform?.end();
  site?.close();
}, 30_000);

test.each([
  ['page', { pages: 'all' }],
  ['own', 'guest'],
] as const)(
  'a script in the "%s" world runs before the page, only where it matches, and talks only to us',
  async (world, access) => {
    const told: unknown[] = [];
    const heard: unknown[] = [];
    const ends = [
      platform.channels.handle('sample:here', access, ({ frame }, word, isFirst) => {
        // The port differs between runs, so it is cut from the address before comparing.
        told.push([frame.url.replace(/:\d+/, ''), frame.top, word, isFirst]);
        return 'answer';
      }),
      platform.channels.listen('sample:heard', access, (_sender, news) => heard.push(news)),
    ];
    const session = platform.sessions.default;
    const remove = session.addScript('laid-sample', ['hello'], { world, match: ['http://*/wanted/*'] });
    const guest = await openGuest(platform, window, `${site.origin}/wanted/frame`);
    await expect.poll(() => heard).toEqual(['answer']); // in our own worlds, the script may be late once on a busy machine
    // Empties the arrays in place, since the handlers above keep pushing into these same ones.
    told.length = heard.length = 0;
    await guest.during(() => guest.view(`load('${site.origin}/wanted/page')`));
    // Three of the four documents match: the page and its two frames under /wanted/. The frame
    // with /plain must stay silent.
    await expect.poll(() => heard.length, { timeout: 10_000 }).toBe(3);
    // Sorted, because the frames may load in any order.
    expect(told.toSorted()).toEqual([
      ['http://127.0.0.1/wanted/frame', false, 'hello', true],
      ['http://127.0.0.1/wanted/page', true, 'hello', true],
      ['http://other.quib.test/wanted/frame', false, 'hello', true],
    ]);
    if (world === 'own') guest.page.send('sample:news', 'news');
    else guest.page.sendToPage('sample:news', 'news');
    // The first three items are the answers from before. In our own world the message reaches the
    // page and both matching frames, in the page's world one receiver.
    await expect.poll(() => heard.slice(3)).toEqual(world === 'own' ? ['news', 'news', 'news'] : ['news']);
    // The page sees neither our object nor a listener that was added through its own function.
    expect(await guest.page.run('[typeof quibHost, seen.join()]')).toEqual(['undefined', '']);

    told.length = 0;
    await guest.during(() => guest.view(`load('${site.origin}/plain')`));
    await guest.during(() => guest.view(`load('${site.origin}/moved')`));
    // One entry for two loads: /plain doesn't match, and /moved counts by the address it is
    // redirected to, not by the one that was asked for.
    const late = [['http://127.0.0.1/wanted/late', true, 'hello', true]];
    await expect.poll(() => told).toEqual(late);
    remove();
    await guest.during(() => guest.view(`load('${site.origin}/wanted/frame')`));
    // There is no event to wait for when nothing should happen, so this gives a script that was
    // wrongly left the time to report.
    await new Promise((resolve) => setTimeout(resolve, 300));
    expect(told).toEqual(late);
    for (const end of ends) end();
  },
  60_000,
);

test('a long message arrives complete and before later ones', async () => {
  const heard: unknown[] = [];
  // `addScript` returns a function that removes the script, so it can be ended in the same loop as
  // the handlers.
  const ends = [
    platform.channels.handle('sample:here', 'guest', () => 'ready'),
    platform.channels.listen('sample:heard', 'guest', (_sender, news) => heard.push(news)),
    platform.sessions.default.addScript('laid-sample', [''], { world: 'own', match: ['http://*/wanted/frame'] }),
  ];
  const { page } = await openGuest(platform, window, `${site.origin}/wanted/frame`);
  // Messages are sent only once the script has reported, or there might be nobody to receive them.
  await expect.poll(() => heard, { timeout: 10_000 }).toEqual(['ready']);
  // The long ones have 180,000 and 200,000 UTF-16 units. The first mixes characters of one to four
  // bytes in UTF-8, so a cut inside a character would show. The short ones are sent right after
  // and must not overtake.
  const news = ['Grüße 🌍 '.repeat(20_000), 'short', 'long'.repeat(50_000), 'last'];
  for (const one of news) page.send('sample:news', one);
  await expect.poll(() => heard.slice(1), { timeout: 10_000 }).toEqual(news);
  for (const end of ends) end();
}, 60_000);

test('a script for all sessions runs in time in every window', async () => {
  const told: string[] = [];
  const end = platform.channels.handle('sample:here', { pages: 'all' }, ({ contents }, word) =>
    told.push(`${contents.session.partition} ${word}`),
  );
  const other = platform.openWindow('other');
  const remove = platform.sessions.addScript('laid-sample', ['hello'], { world: 'page', match: ['http://*/wanted/*'] });
  // Returns to the other session after a page in the first one. Each page settles before the next
  // opens, which fixes the order of the reports.
  for (const owner of [other, window, other]) {
    const guest = await openGuest(platform, owner, `${site.origin}/wanted/frame`);
    await guest.settled();
  }
  await expect.poll(() => told, { timeout: 5000 }).toEqual(['other hello', ' hello', 'other hello']);
  remove();
  end();
  other.close();
}, 60_000);

test('pages that open together while another account has a window get the scripts for their addresses in time', async () => {
  const told: unknown[] = [];
  const end = platform.channels.handle('sample:here', 'guest', (_sender, _word, isFirst) => told.push(isFirst));
  const other = platform.openWindow('other');
  // Both sessions already have a page open when the script is added. These pages don't match, so
  // they report nothing.
  await (await openGuest(platform, other, `${site.origin}/plain`)).settled();
  await (await openGuest(platform, window, `${site.origin}/plain`)).settled();
  const remove = platform.sessions.default.addScript('laid-sample', [''], {
    world: 'own',
    match: ['http://*/wanted/*'],
  });
  // Adds four pages in one go, with no wait between them, so that they start together.
  await window.contents.run(`for (let count = 0; count < 4; count++)
    document.querySelector('main').append(own.createGuestView({ url: '${site.origin}/wanted/frame', tabId: 'b' + count }).element);
  0`);
  // Compares the whole list, so a page that is late, is left out or reports twice fails the test.
  await expect.poll(() => told, { timeout: 20_000 }).toEqual([true, true, true, true]);
  remove();
  end();
  other.close();
}, 60_000);
