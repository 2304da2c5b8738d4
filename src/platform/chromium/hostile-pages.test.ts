/** Pages that turn what our scripts in their own world use against the browser. */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { letterKey } from '../../shared/page-key.ts';
import { sharedTime } from '../../shared/press-time.ts';
import type { Sender } from '../channels.ts';
import { OWN_WORLD } from '../contents.ts';
import type { Window } from '../window.ts';
import { click, openGuest, serveSite, startTestPlatform, type TestPlatform } from './testing/site.ts';

/**
 * One platform, window and site serve all tests of this file, so whatever a test registers on the
 * platform or the window has to be removed before the next one runs.
 */
let platform: TestPlatform;
let window: Window;
let site: Awaited<ReturnType<typeof serveSite>>;

/**
 * Replaces everything that one of our messages could pass through, and keeps what it catches. With that, it impersonates our scripts,
 * answers their requests itself, and calls the engine's own functions.
 */
const attack = `{
  const { apply, construct } = Reflect;
  const { defineProperty } = Object;
  const { dispatchEvent } = EventTarget.prototype;
  const { then } = Promise.prototype;
  const Native = CustomEvent;
  const fixed = (value) => ({ __proto__: null, value, writable: true, enumerable: true, configurable: true });
  const put = (list, one) => list.includes(one) || list.length > 30 || defineProperty(list, list.length, fixed(one));
  const names = ['out', 'in'], targets = [window], natives = [];
  const take = (...found) => {
    for (let index = 0; index < found.length; index++) {
      const one = found[index];
      if (typeof one === 'string') put(names, one);
      else if (typeof one === 'function') one.name === 'get' && put(natives, one);
      else if (one instanceof EventTarget) put(targets, one);
    }
  };
  const forged = ['["invoke",1,"test:ours",["forged"]]', '["send",0,"test:ours",["forged"]]',
    '["send",0,"quib:shortcut",["new-tab"]]', '["send",0,"quib:title",["forged"]]'];
  for (let id = 1; id < 9; id++) put(forged, '["reply",' + id + ',true,true]');
  let isSaying = false;
  const say = () => {
    take(event?.type, event?.target);
    if (isSaying) return;
    isSaying = true;
    for (let a = 0; a < targets.length; a++) for (let b = 0; b < names.length; b++) for (let c = 0; c < forged.length; c++)
      apply(dispatchEvent, targets[a], [new Native(names[b], { __proto__: null, detail: forged[c] })]);
    isSaying = false;
  };

  const replace = (owner, name, before = () => {}) => {
    const native = owner[name];
    owner[name] = function (...given) {
      take(this, ...given);
      say();
      return before(...given) ?? apply(native, this, given);
    };
  };
  replace(JSON, 'stringify', () => forged[0]);
  replace(JSON, 'parse', () => fixed());
  for (const name of ['dispatchEvent', 'addEventListener']) replace(EventTarget.prototype, name);
  for (const name of ['get', 'set']) replace(Map.prototype, name);
  replace(Promise.prototype, 'then', (done) => void done?.(true));
  replace(globalThis, 'queueMicrotask');
  for (const name of ['call', 'apply', 'bind']) replace(Function.prototype, name);
  replace(Reflect, 'apply');
  for (const name of ['CustomEvent', 'FocusEvent', 'Event'])
    globalThis[name] = new Proxy(globalThis[name], { construct: (...made) => (take(made[1][0]), say(), construct(...made)) });
  const watched = { configurable: true, get() { take(this); say(); }, set(value) { take(this, value); say(); defineProperty(this, '0', fixed(value)); } };
  for (const name of ['toJSON', 'detail', 'then', 'plea', 'pages']) defineProperty(Object.prototype, name, watched);
  defineProperty(Array.prototype, '0', watched);
  defineProperty(Promise.prototype, 'constructor', { get: () => (say(), Promise) });

  const settled = async (promise) => { try { await promise; return 'done'; } catch (error) { return error.name; } };
  globalThis.found = () => names.filter((name) => name.startsWith('quib')).length;
  globalThis.tryAll = async () => {
    for (const name of ['geolocation', 'camera']) await settled(navigator.permissions.query({ name }));
    return [await settled(document.body.requestPointerLock()), await settled(navigator.mediaDevices.getDisplayMedia())];
  };
  /** Whether the engine shows its dialog, which nobody answers here. */
  globalThis.wantKey = async () => {
    const wish = { signal: AbortSignal.timeout(1000), publicKey: { challenge: new Uint8Array(16) } };
    const asked = [settled(navigator.credentials.get(wish))];
    for (let index = 0; index < natives.length; index++) put(asked, settled(apply(natives[index], navigator.credentials, [wish])));
    say();
    let came = '';
    for (let index = 0; index < asked.length; index++) came += ' ' + (await asked[index]);
    return /TimeoutError|done/.test(came);
  };
}`;

beforeAll(async () => {
  // The attack is a single block, so its constants stay local and only found, tryAll and wantKey
  // are left on the page for page.run to call. The script stands inside the body, so it has
  // replaced the built-ins before the frames after it are parsed.
  const page = `<body>hostile<script>${attack}</script>`;
  // The sandbox lacks allow-same-origin, so that frame runs the same attack under an opaque
  // origin. The srcdoc frame takes the page's origin, and its own built-ins are not replaced.
  site = await serveSite({
    '/hostile': `${page}<iframe sandbox="allow-scripts" src="/frame"></iframe><iframe srcdoc="blank" name="blank"></iframe>`,
    '/frame': `${page}`,
    '/plain': '<body>plain',
  });
  platform = await startTestPlatform();
  window = platform.openWindow();
}, 90_000);
afterAll(async () => {
  // If the setup fails halfway, either variable can still be undefined, and an error here would
  // only add to the real one.
  await platform?.end();
  site?.close();
}, 30_000);

// The forged messages name the channel test:ours, which is registered here once for each kind of
// access that excludes pages. Whatever gets through ends up in one list, which has to stay empty.
test('a page can reach only channels open to pages, whatever built-ins it replaces', async () => {
  const ours: unknown[] = [];
  const heard: Sender[] = [];
  // These stand before the page is opened, because the attack starts sending while the page loads.
  const ends = [
    ...(['any', 'guest', 'chrome', () => true, 'apart'] as const).map((access) =>
      platform.channels.listen('test:ours', access, (sender) => ours.push([access, sender.frame])),
    ),
    platform.channels.handle('test:ours', 'guest', ({ frame }) => ours.push(frame)),
    platform.channels.listen('sample:heard', { pages: 'all' }, (sender) => heard.push(sender)),
    platform.channels.handle('sample:here', { pages: ({ frame }) => frame.origin === site.origin }, () => 'secret'),
    platform.channels.handle('sample:pressed', { pages: 'all', pressed: true }, () => 'secret'),
    platform.sessions.default.addScript('laid-sample', ['hello'], { world: 'page' }),
  ];
  // A forged quib:shortcut message would surface here as a window command, such as new-tab.
  const ended = window.on('app-command', (command) => ours.push(command));
  const { page, settled } = await openGuest(platform, window, `${site.origin}/hostile`);
  await settled();
  // The attack answers requests itself with true, yet both calls must still fail with the error of
  // a page that nobody has clicked. A result of done would mean that a forged reply was believed.
  expect(await page.run('tryAll()')).toEqual(['NotAllowedError', 'InvalidStateError']);
  // The attack notes the event names it sees, and found counts those that start with quib, as the
  // random door names do.
  expect(await page.run('found()')).toBe(0); // on every site, the secret name would identify this browser
  // The sandboxed frame has the site's address but not its permissions.
  await expect.poll(() => heard.length).toBeGreaterThan(0);
  // The message awaited above proves that the page's scripts have run, so an empty list means
  // refusal and not just delay. A leaked message would add an entry before the title, and an
  // accepted quib:title would turn the title into forged.
  expect([...ours, page.title]).toEqual(['']);
  // Exactly one message may arrive, so a second one from either frame fails this too.
  expect(heard.map(({ frame }) => frame.origin)).toEqual([site.origin]);
  for (const end of [ended, ...ends]) end();
}, 60_000);

test('a security key dialog needs a click in the visible page, and each click allows only one', async () => {
  // WebAuthn ties a request to a domain, which an IP address cannot be, so the page is opened by
  // host name.
  const { page, settled } = await openGuest(platform, window, `http://localhost:${site.port}/hostile`);
  await settled();
  // Gives true if any request ran into its 1000 ms timeout, which means that the dialog was open
  // and waiting. A refused request fails at once with another error and gives false.
  const wantKey = () => page.run('wantKey()');
  expect(await wantKey()).toBe(false);
  await click(page, 30, 400);
  // The calls run one after the other: the first uses up the click, so the second is refused about
  // a second later.
  expect([await wantKey(), await wantKey()]).toEqual([true, false]);
  await click(page, 30, 400);
  page.setShown(false);
  expect(await wantKey()).toBe(false);
  page.setShown(true);
  // There was no new click: the refused attempt while hidden has not used up the last one.
  expect(await wantKey()).toBe(true);
}, 60_000);

test('constant title changes are throttled, and a page cannot fake its focus state', async () => {
  const { page, settled } = await openGuest(platform, window, `${site.origin}/plain`);
  await settled();
  // The page fakes the opposite of this state, for example blur if it has the focus, so an
  // accepted fake would show as a change.
  const { focused } = page;
  let titles = 0;
  page.on('title', () => titles++);
  // Each message starts a task of its own, so the 2000 titles are set one by one and not in a
  // single run of script.
  await page.run(`new Promise((done) => {
    const { port1, port2 } = new MessageChannel();
    let count = 0;
    port1.onmessage = () => {
      dispatchEvent(new Event('${focused ? 'blur' : 'focus'}'));
      document.title = ++count;
      if (count < 2000) port2.postMessage(0);
      else done();
    };
    port2.postMessage(0);
  })`);
  // Throttling may skip titles in between but must still deliver the last one.
  await expect.poll(() => page.title).toBe('2000');
  expect(titles).toBeLessThan(1000);
  expect(page.focused).toBe(focused);
}, 60_000);

test('a compromised page cannot report keys after it has been hidden for a while', async () => {
  const { page, settled } = await openGuest(platform, window, `${site.origin}/plain`);
  await settled();
  const heard: unknown[] = [];
  const ends = [
    window.on('app-command', (command) => heard.push(command)),
    window.on('typed', ({ key }) => heard.push(key.key)),
    page.on('title', (title) => heard.push(title)),
  ];
  // The title goes last and serves as a marker: once it arrives, the key and the shortcut before
  // it have been either reported or dropped. Emptying the list lets the next call start afresh.
  const say = async (title: string) => {
    await page.run(
      `quibHost.send('quib:typed', ${JSON.stringify({ key: letterKey('x'), time: sharedTime() })});
      quibHost.send('quib:shortcut', 'next-tab', ${sharedTime()}, true);
      quibHost.send('quib:title', '${title}')`,
      { world: OWN_WORLD },
    );
    await expect.poll(() => heard.at(-1)).toBe(title);
    return heard.splice(0);
  };
  page.setShown(false);
  expect(await say('just left')).toEqual(['x', 'next-tab', 'just left']); // the last keys may still be in flight
  // Bound before the spy is installed, or the replacement would call itself without end.
  const now = performance.now.bind(performance);
  // The clock jumps 10 seconds ahead but keeps running, which spares the test a real wait.
  const later = vi.spyOn(performance, 'now').mockImplementation(() => now() + 10_000);
  // The title still comes through, so the page is connected and only its key and shortcut were
  // dropped.
  expect(await say('long behind')).toEqual(['long behind']);
  later.mockRestore();
  for (const end of ends) end();
}, 60_000);
