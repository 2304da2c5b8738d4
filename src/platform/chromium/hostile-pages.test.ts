/** Pages that turn what our scripts in their own world use against the browser. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Sender } from '../channels.ts';
import type { Window } from '../window.ts';
import { openGuest, serveSite, startTestPlatform, type TestPlatform } from './testing/site.ts';

let platform: TestPlatform;
let window: Window;
let site: Awaited<ReturnType<typeof serveSite>>;

/** Replaces everything through which a message of ours could pass, and says what it likes in our scripts' place. */
const attack = `{
  const forged = ['invoke', 'send'].map((kind) => JSON.stringify([kind, 1, 'test:ours', ['forged']]));
  const { stringify } = JSON;
  const { dispatchEvent, addEventListener } = EventTarget.prototype;
  const { defineProperty, getOwnPropertyDescriptor } = Object;
  const caught = (globalThis.caught = []);
  const say = () => {
    for (const target of [window, ...caught]) for (const type of ['out', ...caught.filter((one) => typeof one === 'string')])
      for (const detail of forged) { try { dispatchEvent.call(target, new Native(type, { detail })); } catch {} }
  };
  const Native = CustomEvent;
  const take = (...found) => { for (const one of found) if (one instanceof EventTarget || typeof one === 'string') caught[caught.length] = one; };
  JSON.stringify = (value) => (take(value), say(), forged[0]);
  JSON.parse = (text) => (take(window.event?.type, window.event?.target), say(), ['event', 'test:ours', []]);
  EventTarget.prototype.dispatchEvent = function (event) { take(this, event.type); say(); return dispatchEvent.call(this, event); };
  EventTarget.prototype.addEventListener = function (type, ...rest) { take(this, type); return addEventListener.call(this, type, ...rest); };
  for (const name of ['CustomEvent', 'FocusEvent', 'Event', 'MessageEvent'])
    window[name] = new Proxy(window[name], { construct(target, [type, init], made) { take(type); return Reflect.construct(target, [type, { ...init, detail: forged[0] }], made); } });
  Function.prototype.call = function (...given) { take(...given); return Reflect.apply(this, given[0], given.slice(1)); };
  for (const name of ['toJSON', 'detail', 'then', 'get', 'plea', 'channel'])
    defineProperty(Object.prototype, name, { configurable: true, get() { take(this); return undefined; }, set(value) { take(this, value); } });
  for (const index of [0, 1, 2, 4])
    defineProperty(Array.prototype, index, { configurable: true, get() { return undefined; }, set(value) { take(this, value); defineProperty(this, index, { value, writable: true, configurable: true, enumerable: true }); } });
  const { iterator } = Symbol;
  const each = Array.prototype[iterator];
  Array.prototype[iterator] = function* () { take(this); yield* ['invoke', 1, 'test:ours', ['forged']]; };
  Array.prototype[iterator] = each;
  Map.prototype.get = Map.prototype.set = function () { take(this); };
  globalThis.tryAll = async () => {
    const names = ['geolocation', 'camera', 'midi'];
    await Promise.all(names.map((name) => Promise.race([
      navigator.permissions.query({ name }).then(() => {}, () => {}), new Promise((go) => setTimeout(go, 1500))])));
    void document.body.requestPointerLock()?.catch(() => {});
    void navigator.mediaDevices?.getDisplayMedia({}).catch(() => {});
    say();
    return caught.filter((one) => typeof one === 'string' && one.startsWith('quib')).length;
  };
  0;
}`;

beforeAll(async () => {
  const page = `<body>hostile<script>${attack}</script>`;
  site = await serveSite({
    '/hostile': `${page}<iframe sandbox="allow-scripts" src="/frame"></iframe><iframe srcdoc="blank" name="blank"></iframe>`,
    '/frame': `${page}`,
  });
  platform = await startTestPlatform();
  window = platform.openWindow();
}, 90_000);
afterAll(async () => {
  await platform?.end();
  site?.close();
}, 30_000);

test('a page reaches nothing but the channels that are open to pages, whatever it replaces', async () => {
  const ours: unknown[] = [];
  const heard: Sender[] = [];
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
  const { page, settled } = await openGuest(platform, window, `${site.origin}/hostile`);
  await settled();
  expect(await page.run('tryAll()')).toBe(0); // and it has not found out the name that would tell this browser anywhere
  // The sandboxed frame has the address of the site, not its rights.
  await expect.poll(() => heard.length).toBeGreaterThan(0);
  expect(ours).toEqual([]);
  expect(heard.map(({ frame }) => frame.origin)).toEqual([site.origin]);
  for (const end of ends) end();
}, 60_000);
