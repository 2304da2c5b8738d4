/*
 * Checks how an element and its page find each other and end together, with a fake engine
 * connection in place of a browser. `setUp` joins real `Pages`, `Guests` and `PageChannels` to a
 * `send` that records each call and gives a default answer unless a test supplies its own. The
 * tests then play both sides in an order they choose: `ask` speaks for the chrome page, `show` and
 * `starts` speak for the engine. Results are read from the recorded calls, the events told to the
 * owner, and the page found for the target.
 */
import { expect, test } from 'vitest';
import type { GuestRequest } from '../../shared/guest-wire.ts';
import { GUEST_NAME, GUEST_PORT } from '../../shared/guest-wire.ts';
import { isPageGone } from '../errors.ts';
import { PageChannels } from './channels.ts';
import type { Connection, EventListener, Fields } from './connection.ts';
import { Guests } from './guests.ts';
import { LaidScripts } from './laid-scripts.ts';
import type { Page } from './page.ts';
import { Pages } from './pages.ts';
import type { PartitionSession } from './session.ts';

const TOKEN = `${GUEST_NAME}one`;
const TARGET = 'target';
type Answer = (params: Fields) => Fields;

/** A chrome page and an engine that send what a test wants, when it wants it. */
function setUp(answers: Record<string, Answer> = {}) {
  const sent: string[] = [];
  const listeners = new Map<string, EventListener>();
  const connection = {
    send(method: string, params: Fields = {}, sessionId = '') {
      sent.push(`${sessionId} ${method} ${params.url ?? ''}`.trim());
      // Supplied answers apply to the guest session alone, so the owner's calls get the default.
      // `Promise.try` turns an error thrown by an answer into a rejection, which is how a failed
      // engine call looks to its caller.
      const answer = Promise.try(
        () =>
          (sessionId === 'guest' && answers[method]?.(params)) || {
            result: { value: TOKEN },
            executionContextId: 1,
            cookies: [],
          },
      );
      // A rejection that nobody awaits would count as an unhandled error and fail the run. The
      // promise returned below still rejects for its caller.
      answer.catch(() => {});
      return answer;
    },
    listen: (sessionId: string, listener: EventListener) => void listeners.set(sessionId, listener),
    forget: (sessionId: string) => void listeners.delete(sessionId),
  } as unknown as Connection;
  const scripts = new LaidScripts(() => '', { page: '', own: '' });
  const session = {
    scripts,
    add() {},
    preparations: () => [],
    framePreparations: () => [],
    requests: { differ: () => false },
    enginePartition: 'persist:default',
  } as unknown as PartitionSession;
  const channels = new PageChannels();
  const pages = new Pages(channels, () => '', scripts);
  const guests = new Guests(pages, channels, { room: null, copyImage: async () => {} });
  const owner = pages.create({ kind: 'chrome', session, window: null });
  owner.attach({ connection, sessionId: 'owner', targetId: 'owner' });
  // `Guest.waitsFor` passes over elements whose owner has no document, so the owner navigates once
  // before a test starts.
  owner.handle('owner', 'Page.frameNavigated', {
    frame: { id: 'owner', url: 'isolated-app://x/', securityOrigin: 'isolated-app://x' },
  });
  const told: string[] = [];
  owner.send = async (_channel, event) => told.push(String(event)) > 0;
  const document = { tell: () => {}, gone: new AbortController().signal };
  const ask = (...message: GuestRequest) =>
    void channels.receive(
      ['send', 0, GUEST_PORT, message],
      { contents: owner, document, frame: { url: '', origin: 'isolated-app://x', top: true } },
      () => {},
    );
  return {
    sent,
    told,
    owner,
    pages,
    guests,
    listeners,
    ask,
    open: () => ask('open', TOKEN, 'https://a.test/', { width: 900, height: 600 }),
    show: () => guests.arrived(connection, { sessionId: 'guest', targetInfo: { targetId: TARGET } }),
    load: () => ask('load', TOKEN, 'https://a.test/'),
    // The frame has the id of the target, as a page's main frame does in the DevTools protocol.
    starts: () =>
      listeners.get('guest')?.('Page.frameStartedNavigating', {
        frameId: TARGET,
        url: 'https://a.test/',
        navigationType: 'differentDocument',
      }),
    abort: () => ask('abort', TOKEN, { code: -3, description: '', url: 'https://a.test/', mainFrame: true }),
    page: () => pages.byTarget(TARGET),
  };
}
type Step = 'open' | 'show' | 'load' | 'starts' | 'abort';

test.each<[string, Step[]]>([
  ['the element first', ['open', 'show', 'starts', 'abort', 'load']],
  ['the page first', ['show', 'starts', 'open', 'abort', 'load']],
  ['all calls of the element before the page exists', ['open', 'abort', 'load', 'show', 'starts']],
])('an element is matched to its page: %s', async (_name, steps) => {
  const told: string[] = [];
  const one = setUp();
  // The page is created during the steps, so the listener has to be in place before them.
  one.pages.on('created', (page) => page.on('failed-load', ({ code }) => told.push(`failed ${code}`)));
  // The steps are not awaited, so what `show` began is still under way when the next ones come.
  for (const step of steps) void one[step]();
  // `load` is the last request of the element in each order. Once its navigation is sent, the
  // requests queued before it have been carried out.
  await expect.poll(() => one.sent).toContain('guest Page.navigate https://a.test/');
  expect(one.told).toEqual(['attached', 'start-loading', 'sets-out', 'load-failed', 'stop-loading']);
  expect(told).toEqual(['failed -3']);
});

test('a page is found by its name even if the first answer was lost in a navigation', async () => {
  let asked = 0;
  const one = setUp({
    'Runtime.evaluate': ({ contextId }) => {
      // Calls 1 and 2 fail and call 3 gets an answer, so one retry is not enough.
      if (++asked < 3) throw new Error('Inspected target navigated or closed');
      // The name is given only to a call with a context id, so the lookup has to go through a
      // world it created.
      return { result: { value: contextId ? TOKEN : '' } }; // the page itself no longer sees it
    },
  });
  one.open();
  void one.show();
  await expect.poll(one.page).not.toBeNull();
});

test('a page is matched to its own element, even if another one waits for the same address', async () => {
  const own = `${GUEST_NAME}two`;
  // Holds back the page's name, so that for a while its address is all there is to match by, and
  // the first element waits for that same address.
  const named = Promise.withResolvers<Fields>();
  const one = setUp({
    'Page.createIsolatedWorld': () => named.promise,
    'Runtime.evaluate': () => ({ result: { value: own } }),
  });
  const attached: unknown[] = [];
  one.owner.send = async (_channel, event, token) => event === 'attached' && attached.push(token) > 0;
  // The second element is announced only when the owner is made to run something, and the name
  // follows 50 ms later. A match by address before that would attach the first element.
  one.owner.run = async () => {
    one.ask('open', own, 'https://a.test/', null);
    setTimeout(() => named.resolve({ executionContextId: 1 }), 50);
  };
  one.open();
  void one.show();
  one.starts();
  await expect.poll(() => attached).toEqual([own]);
});

test('the page of a tab that was closed at once does not appear in the next one with the same address', async () => {
  const named = Promise.withResolvers<Fields>();
  // `Runtime.evaluate` keeps its default answer, so the page names itself with `TOKEN`, the
  // element that is closed below.
  const one = setUp({ 'Page.createIsolatedWorld': () => named.promise });
  const attached: unknown[] = [];
  one.owner.send = async (_channel, event, token) => event === 'attached' && attached.push(token) > 0;
  one.owner.run = async () => void setTimeout(() => named.resolve({ executionContextId: 1 }), 50);
  one.open();
  one.ask('closed', TOKEN);
  one.ask('open', `${GUEST_NAME}two`, 'https://a.test/', null);
  // Awaited only after `starts`, so that the navigation is reported while the name is still held
  // back.
  const shown = one.show();
  one.starts();
  await shown;
  expect(attached).toEqual([]);
});

test.each<[string, (one: ReturnType<typeof setUp>) => void]>([
  ['its element', (one) => one.ask('closed', TOKEN)],
  [
    'the document with its element',
    (one) =>
      one.owner.handle('owner', 'Page.frameNavigated', {
        frame: { id: 'owner', url: 'isolated-app://x/', securityOrigin: '' },
      }),
  ],
  ['the window', (one) => one.owner.destroy()],
  [
    'the page in the engine',
    (one) => {
      one.pages.left(TARGET);
      one.guests.left(TARGET);
    },
  ],
])('a page closes with %s, and pending calls to it end', async (_name, end) => {
  const one = setUp();
  one.open();
  await one.show();
  // Kept now, because `one.page()` is null once the page has ended.
  const page = one.page() as Page;
  // Each call becomes true only if it fails because the page is gone; a normal answer gives false.
  // `end` follows in the same tick, before an answer of the fake engine can arrive.
  const answers = [page.run('1'), page.element!.ask('origin')].map((answer) => answer.then(() => false, isPageGone));
  end(one);
  expect([page.destroyed, one.page(), page.target]).toEqual([true, null, null]);
  expect(await Promise.all(answers)).toEqual([true, true]);
});

test('waiting for a page fails when its window closes first', async () => {
  const one = setUp();
  // No page ever arrives here, so the promise can settle only through the end of its owner.
  const waiting = one.guests.expect(TOKEN, { owner: one.owner, page: null }).then(() => false, isPageGone);
  one.owner.destroy();
  expect(await waiting).toBe(true);
});
