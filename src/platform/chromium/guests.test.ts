/*
 * Runs guests in a real engine against a local web server. One platform, window and site are
 * started before the tests and shared by them, so tests remove the listeners they add to the
 * platform. A test opens a guest and drives it from two sides: `guest.view` runs code on the
 * element in the chrome window, and `guest.page` reaches the embedded page itself. It then
 * compares the events told to the element, its history and the page's own state. The `link` and
 * `later` gates resolve once, so each serves a single test.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Sender } from '../channels.ts';
import { type ContextMenu, OWN_WORLD, type UserInput } from '../contents.ts';
import { letterKey } from '../../shared/page-key.ts';
import { sharedTime } from '../../shared/press-time.ts';
import { isPageGone } from '../errors.ts';
import type { Window } from '../window.ts';
import { click, openGuest, press, serveSite, startTestPlatform, type TestPlatform } from './testing/site.ts';

let platform: TestPlatform;
let window: Window;
let site: Awaited<ReturnType<typeof serveSite>>;
/** Resolves to what makes the server answer a link. */
const link = Promise.withResolvers<() => void>();
/** The server answers "/later" after this. */
const later = Promise.withResolvers<void>();
/**
 * Leaves out titles and the first attachment, so that the lists compare just the steps of a load.
 */
const names = (told: unknown[][]) =>
  told.map(([event]) => event).filter((event) => event !== 'title' && event !== 'attached');

beforeAll(async () => {
  // `/strict` forbids everything but inline scripts, inline styles and frames, and notes which of
  // our globals it can see and which keys reach it. Its frame starts 100 pixels down, so a click
  // at 20, 120 lands in the frame and one at 30, 20 in the field.
  site = await serveSite({
    '/a': '<title>A</title><p>Hello from <b>a</b></p>',
    '/b': '<title>B</title>b',
    '/moved': (_request, response) => void response.writeHead(302, { location: '/b' }).end(),
    '/later': (_request, response) => void later.promise.then(() => response.end('later')),
    '/link': (_request, response) => link.resolve(() => response.end('link')),
    '/nothing': (_request, response) => void response.writeHead(204).end(),
    '/strict': (_request, response) =>
      void response
        .writeHead(200, {
          'content-type': 'text/html',
          'content-security-policy':
            "default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; frame-src *",
        })
        .end(`<title>strict</title><input id="field"><iframe src="http://other.quib.test:${site.port}/framed" style="position:absolute;left:0;top:100px"></iframe>
        <script>keys = []; seen = typeof quibHost + typeof quibSend + name; addEventListener('keydown', (event) => keys.push(event.key), true);</script>`),
    '/framed': '<script>seen = typeof quibHost</script>framed',
  });
  // Sends each name under quib.test to this machine, so that one server can act as several hosts.
  platform = await startTestPlatform({ hostRules: ['MAP *.quib.test 127.0.0.1'] });
  window = platform.openWindow();
}, 90_000);
afterAll(async () => {
  // Nothing is set if the start failed, and the clean-up still runs then.
  await platform?.end();
  site?.close();
}, 30_000);

test('a load emits its events in order, with the right address, history, and loading state in each', async () => {
  const guest = await openGuest(platform, window, `${site.origin}/a`);
  await guest.settled();
  const first = (await guest.told()).filter(([event]) => event !== 'title');
  // Each entry holds the event, its details, and the element's address, back and loading state at
  // that moment. The details are skipped here.
  expect(first.map(([event, , url, back, loading]) => [event, url, back, loading])).toEqual([
    ['attached', '', false, false],
    ['start-loading', '', false, true],
    ['navigate', `${site.origin}/a`, false, true],
    ['dom-ready', `${site.origin}/a`, false, true],
    ['stop-loading', `${site.origin}/a`, false, false],
  ]);
  expect(await guest.view('id')).toBe(guest.page.id);

  const moved = await guest.during(() => guest.view(`load('${site.origin}/moved')`));
  expect(names(moved)).toEqual(['start-loading', 'navigate', 'dom-ready', 'stop-loading']);
  // The redirect shows up as one navigation to its final address. Going back is possible now,
  // because `/a` lies behind it.
  expect(moved.find(([event]) => event === 'navigate')?.slice(1, 4)).toEqual([
    { url: `${site.origin}/b`, inPage: false, mainFrame: true },
    `${site.origin}/b`,
    true,
  ]);

  await guest.page.run(`history.pushState(0, '', '/pushed')`);
  await expect
    .poll(async () => (await guest.told()).at(-1)?.[1])
    .toEqual({ url: `${site.origin}/pushed`, inPage: true, mainFrame: true });
  // The history is `/a`, `/b`, `/pushed` by now, so two steps back end at `/a` with nothing behind
  // it.
  const back = await guest.during(async () => {
    await guest.view('back()');
    await guest.view('back()');
  });
  expect(back.findLast(([event]) => event === 'navigate')?.slice(2, 4)).toEqual([`${site.origin}/a`, false]);
}, 60_000);

test('navigating elsewhere while a clicked link is loading wins', async () => {
  const guest = await openGuest(platform, window, `${site.origin}/a`);
  await guest.settled();
  // The page is so slow to unload that the second request arrives in its last moment.
  await guest.page.run(`addEventListener('pagehide', () => {
    const end = Date.now() + 1000;
    while (Date.now() < end);
  });
  location.href = '/link'; 0`);
  // The answer lets the engine leave the page, whose `pagehide` handler then blocks it for a
  // second.
  (await link.promise)();
  // Half of that second: the old page is still unloading when the next load is requested.
  await new Promise((resolve) => setTimeout(resolve, 500));
  await guest.view(`load('${site.origin}/b')`);
  await expect.poll(() => guest.page.url, { timeout: 20_000 }).toBe(`${site.origin}/b`);
}, 60_000);

// The codes are Chromium's network errors: -312 is a port it refuses to use, -105 a name that
// can't be resolved, -3 an aborted load. The addresses are functions because the table is built
// before `site` exists.
test.each([
  ['a refused connection', () => 'http://127.0.0.1:1/', { code: -312 }],
  ['an unknown host', () => 'http://nowhere.invalid/', { code: -105 }],
  ['a response without content', () => `${site.origin}/nothing`, { code: -3 }],
])(
  '%s reports a failure and then the end of the load, and the address stays',
  async (_name, url, failure) => {
    const guest = await openGuest(platform, window, `${site.origin}/a`);
    await guest.settled();
    const told = await guest.during(() => guest.view(`load('${url()}')`));
    expect(names(told)).toEqual(['start-loading', 'load-failed', 'stop-loading']);
    // The entry before the last is the failure. The address is still `/a` in each case, but after
    // a real error going back is possible, while an aborted load (-3) adds nothing to go back
    // from.
    expect(told.at(-2)?.slice(1, 4)).toEqual([
      { ...failure, url: url(), mainFrame: true },
      `${site.origin}/a`,
      failure.code !== -3,
    ]);
    // After a second the engine retries on its own, which is not reported as an event.
    await new Promise((resolve) => setTimeout(resolve, 1500));
    // A reported retry would have put another event at the end.
    expect(names((await guest.told()).slice(-1))).toEqual(['stop-loading']);
  },
  60_000,
);

test('a hidden guest loads pages, and quick navigations each get a history entry', async () => {
  const guest = await openGuest(platform, window, `${site.origin}/a`, 'display: none');
  await guest.settled();
  await guest.during(() => guest.view(`load('${site.origin}/b')`));
  await guest.during(() => guest.view(`load('${site.origin}/a?2')`));
  await guest.view('back()');
  // The entries are `/a`, `/b` and `/a?2`. Had the second load replaced the first, this step would
  // end at `/a`.
  await expect.poll(() => guest.view('url')).toBe(`${site.origin}/b`);
  expect(await guest.view('canGoForward')).toBe(true);
}, 60_000);

test('back and forward reach restored history entries, and only visited pages are loaded', async () => {
  const at = (path: string) => site.origin + path;
  // Index 2 makes `/a?2` the current entry, with two entries behind it and one ahead.
  const guest = await openGuest(platform, window, at('/a?2'), '', {
    entries: ['/a?0', '/a?1', '/a?2', '/a?3'].map(at),
    index: 2,
  });
  await guest.settled();
  // Polls the address and both stacks together, since history moves are not finished when the call
  // returns. A side without entries is missing from `stacks` rather than empty, hence the
  // conditional spreads.
  const stands = (path: string, back: string[], ahead: string[]) =>
    expect
      .poll(async () => [await guest.view('url'), await guest.view('stacks')])
      .toEqual([
        at(path),
        { ...(back.length > 0 && { backStack: back.map(at) }), ...(ahead.length > 0 && { fwdStack: ahead.map(at) }) },
      ]);
  await stands('/a?2', ['/a?0', '/a?1'], ['/a?3']);
  await guest.view('back()');
  await stands('/a?1', ['/a?0'], ['/a?2', '/a?3']);
  await click(guest.page, 20, 120); // a page that moves on by itself would be passed by
  // The click must have been noticed before the page moves on, or it would not count for this
  // entry.
  await expect.poll(() => guest.page.pressed).toBe(true);
  await guest.page.run(`history.pushState(0, '', '/a?new')`);
  // A new entry drops what was ahead: `/a?2` and `/a?3` are gone.
  await stands('/a?new', ['/a?0', '/a?1'], []);
  for (let times = 0; times < 3; times++) await guest.view('back()'); // faster than pages come, and once too often
  // From `/a?new` there are two entries behind, so the third step finds nothing and must change
  // nothing.
  await stands('/a?0', [], ['/a?1', '/a?new']);
  await guest.view('forward()');
  await stands('/a?1', ['/a?0'], ['/a?new']);
  await expect.poll(() => guest.view('loading')).toBe(false); // until then it would replace the page
  await guest.page.run(`location.href = '/b'`);
  await stands('/b', ['/a?0', '/a?1'], []);
  // Unlike `back()`, this returns to `/a?1` and leaves no way forward to `/b`.
  await guest.view(`undo('${at('/a?1')}')`);
  await stands('/a?1', ['/a?0'], []);
  expect(await guest.view('canGoForward')).toBe(false);
}, 60_000);

test('only our script can use the channels, and the engine identifies the sender', async () => {
  const heard: Sender['frame'][] = [];
  const off = platform.channels.listen('quib:focus', 'guest', ({ frame }) => heard.push(frame));
  const answer = platform.channels.handle('test:who', 'guest', ({ contents, frame }, text) => [
    contents.id,
    frame.origin,
    frame.top,
    text,
  ]);
  const guest = await openGuest(platform, window, `${site.origin}/strict`);
  await guest.settled();
  // Neither function is visible to the page's own script, and `name` is empty, so nothing follows
  // the two types.
  expect(await guest.page.run('seen')).toBe('undefinedundefined');
  const ask = (text: string) => guest.page.run(`quibHost.invoke('test:who', '${text}')`, { world: -1 });
  // The page sends just the text; its id, origin and place in the frame tree are added on our
  // side.
  expect(await ask('one')).toEqual([guest.page.id, site.origin, true, 'one']);
  // No handler is registered for this channel, so the call has to be rejected rather than left
  // pending.
  await expect(guest.page.run(`quibHost.invoke('test:nobody')`, { world: -1 })).rejects.toThrow(
    'not open to this page',
  );

  // Hits the frame from the other host, whose message must carry the frame's own origin and not
  // count as the top one.
  await click(guest.page, 20, 120);
  await expect
    .poll(() => heard.map(({ origin, top }) => `${origin} ${top}`))
    .toContain(`http://other.quib.test:${site.port} false`);
  // A message sent just before the page unloads belongs to the page that sent it.
  await guest.page.run(`quibHost.send('test:last', 1); location.href = '/b'`, { world: -1 }).catch(() => {});
  await expect.poll(() => guest.page.url).toBe(`${site.origin}/b`);
  // The channel also works in the document that replaced the first one.
  expect(((await ask('two')) as unknown[])[1]).toBe(site.origin);
  off();
  answer();
}, 60_000);

test('pages are announced before they load, even if a rule holds their requests', async () => {
  const open = await openGuest(platform, window, `${site.origin}/a`);
  await open.settled();
  const came = vi.fn();
  // The rule matches the two elements that share an address but not the free one, so both kinds of
  // start are covered.
  const ends = [platform.contents.on('created', came), platform.sessions.default.onRequest(['*/later?same'], () => {})];
  await window.contents.run(`{
    globalThis.later = ['free', 'same', 'same'].map((name) => own.createGuestView({ url: '${site.origin}/later?' + name, tabId: name }));
    document.querySelector('main').append(...later.map(({ element }) => element));
    0;
  }`);
  // The server still holds its answers here, so the three pages can't have been announced because
  // of a response.
  await expect.poll(() => came.mock.calls.length).toBe(3);
  later.resolve();

  // Each element has its own page, even if several want the same address.
  await expect.poll(() => window.contents.run('later.every(({ url, loading }) => url && !loading)')).toBe(true);
  // Writes an id through each element and reads it back through its view. If two pages with the
  // same address were swapped or shared, the ids would not come back as 0, 1, 2.
  const marks = await window.contents.run(`Promise.all(later.map(async (view, index) => {
    await view.element.executeScript({ code: 'document.body.id = "page' + index + '"' });
    return view.run('document.body.id', { page: true });
  }))`);
  expect(marks).toEqual(['page0', 'page1', 'page2']);
  await window.contents.run('later.forEach((view) => view.dispose())');
  for (const end of ends) end();
}, 60_000);

test('browser shortcuts never reach the page, and all other input does and is reported', async () => {
  const guest = await openGuest(platform, window, `${site.origin}/strict`);
  await guest.settled();
  const commands: string[] = [];
  const inputs: UserInput[] = [];
  const menus: ContextMenu[] = [];
  window.on('app-command', (command) => commands.push(command));
  guest.page.on('input', (input) => inputs.push(input));
  guest.page.on('context-menu', (menu) => menus.push(menu));
  // Puts the focus in the field, so that the keys below go to this page.
  await click(guest.page, 30, 20);
  await press(guest.page, 'r', { control: true });
  await press(guest.page, 'x', { text: 'x' });
  await click(guest.page, 30, 20, 'right');
  // The menu belongs to the last input, so the earlier ones have been handled once it is there.
  await expect.poll(() => menus.length).toBe(1);
  // The page listens in the capture phase on its window, so it would have seen the `r` before any
  // other listener of its own.
  expect(await guest.page.run('keys')).toEqual(['x']);
  expect(commands).toEqual(['reload']);
  // The shortcut is missing here too: it becomes a command and is not reported as input.
  expect(inputs.map(({ type, on }) => [type, on])).toEqual([
    ['mouseDown', 'control'],
    ['keyDown', undefined],
    ['mouseDown', 'control'],
  ]);
  expect(menus[0]).toMatchObject({
    x: 30,
    y: 20,
    editable: true,
    formControlType: 'input-text',
    menuSourceType: 'mouse',
  });
  // Our text and frames leave no trace that the page could detect.
  await guest.page.run(`dispatchEvent(new KeyboardEvent('keydown', { key: 't', ctrlKey: true }))`);
  // A key event made by the page's script must not trigger a command.
  expect(commands).toHaveLength(1);
}, 60_000);

test('a shortcut that reaches the page late is discarded', async () => {
  const guest = await openGuest(platform, window, `${site.origin}/strict`);
  await guest.settled();
  const commands: string[] = [];
  window.on('app-command', (command) => commands.push(command));
  await click(guest.page, 30, 20);
  // Modifier 2 is Control in the DevTools protocol; such a press types nothing, so it has no text.
  const shortcut = (key: string) => ({
    ...letterKey(key),
    code: `Key${key.toUpperCase()}`,
    modifiers: 2,
    text: undefined,
  });
  await expect.poll(() => guest.page.run('performance.now()'), { timeout: 20_000 }).toBeGreaterThan(3000); // no click is older than its document
  // Dated two seconds back, which is still after the document began, as it is over three seconds
  // old.
  guest.page.press({ key: shortcut('w'), time: sharedTime() - 2000 });
  // Makes sure the late press has been dealt with before the fresh one is sent.
  await guest.page.whenHeard();
  guest.page.press({ key: shortcut('r'), time: sharedTime() });
  await expect.poll(() => commands.at(-1)).toBe('reload');
  // Had the late `w` been accepted, its command would stand before `reload`.
  expect(commands).toEqual(['reload']);
}, 60_000);

test('text is found across elements and highlighted without changing the page', async () => {
  const guest = await openGuest(platform, window, `${site.origin}/a`);
  await guest.settled();
  const before = await guest.page.run('document.body.innerHTML');
  // The page reads "Hello from a" with the last letter in an element of its own, so this match
  // ignores case and crosses an element border.
  await guest.view(`find('FROM A', { forward: true, findNext: false })`);
  // The match is marked through the CSS highlight registry, which needs no extra elements, so the
  // markup can be compared as it is.
  await expect.poll(() => guest.page.run(`CSS.highlights.get('quib-find-current')?.size`)).toBe(1);
  expect(await guest.page.run('document.body.innerHTML')).toBe(before);
  await guest.view('stopFind()');
  await expect.poll(() => guest.page.run('CSS.highlights.size')).toBe(0);
}, 60_000);

test('a page that was hidden while it was being drawn takes nothing with it when it crashes', async () => {
  let deaths = 0;
  const stop = platform.engine.on('died', () => deaths++);
  const guest = await openGuest(platform, window, `http://crash.quib.test:${site.port}/a`);
  await guest.settled();
  // Starts the drawing without waiting for it. The crash may make the capture fail, which is of no
  // interest here.
  void guest.page.capture().catch(() => {});
  // A round trip to the page, so that it is not hidden before it has had time to start on the
  // capture.
  await guest.page.run('0', { world: OWN_WORLD });
  await guest.view("element.style.display = 'none'; 0");
  await new Promise((resolve) => setTimeout(resolve, 500)); // the engine stops drawing it a little later
  void guest.page.target?.connection.send('Page.crash', {}, guest.page.target.sessionId);
  await expect.poll(async () => (await guest.told()).some(([event]) => event === 'crashed')).toBe(true);
  // Needs the chrome window to be alive and answering, and leaves time for a death of the engine
  // to be noticed before the count is checked.
  await window.contents.run('new Promise((resolve) => setTimeout(resolve, 300))');
  stop();
  expect(deaths).toBe(0);
}, 60_000);

test('a crash is reported once, and pending calls to the page fail', async () => {
  const guest = await openGuest(platform, window, `http://crash.quib.test:${site.port}/a`);
  await guest.settled();
  // The promise never settles by itself, so the call can end only when its document goes. The
  // handler is attached at once, because the failure comes while the load below is awaited.
  const left = guest.page.run('new Promise(() => {})').catch((error) => isPageGone(error));
  await guest.view(`load('http://crash.quib.test:${site.port}/b')`);
  expect(await left).toBe(true);
  // A second pending call, this time in the new document, which ends by a crash instead of a
  // navigation.
  const waiting = guest.page.run('new Promise(() => {})').catch((error) => isPageGone(error));
  void guest.page.target?.connection.send('Page.crash', {}, guest.page.target.sessionId);
  expect(await waiting).toBe(true);
  await expect.poll(async () => (await guest.told()).filter(([event]) => event === 'crashed').length).toBe(1);
  await guest.view('dispose()');
  // A crashed page stays registered until its element is disposed of; after that its id must lead
  // nowhere.
  expect(platform.contents.byId(guest.page.id)).toBeNull();
}, 60_000);

test.each([
  ['a navigation of the window itself', (url: string) => `location.href = '${url}'; 0`],
  ['a window that its page opens', (url: string) => `open('${url}'); 0`],
])(
  '%s is reported as an address to open',
  async (_name, script) => {
    // The listener is set before the script runs, since the event may come before `run` returns.
    const url = new Promise((resolve) => {
      window.once('open-url', resolve);
    });
    // The gesture makes the script count as a user's action, which the engine asks for before it
    // lets a page open windows.
    await window.contents.run(script(`${site.origin}/a`), { gesture: true }).catch(() => {});
    expect(await url).toBe(`${site.origin}/a`);
    // The window's own document must still be there: had it navigated, this global would be gone.
    expect(await window.contents.run('typeof vantleBoot')).toBe('object');
  },
  30_000,
);
