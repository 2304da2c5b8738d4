// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { pastOf } from '../../shared/past.ts';
import { mkTab } from '../state/app-model.ts';
import { homePage } from '../state/boot-record.ts';
import { BrowsingHistoryStore } from '../state/browsing-history.ts';
import { storageFor } from '../state/storage.ts';
import { createChromeStore, initialState } from '../state/store.ts';
import type { GuestView, GuestViewEvents } from './guest-view.ts';
import { followPage } from './page-events.ts';
import { troubleOf } from './page-trouble.ts';
import { TabPage } from './tab-page.ts';

const [a, b] = ['https://a.test/', 'https://b.test/'] as const;

/**
 * Joins a real `TabPage`, store and history to a fake view whose events the test sends itself.
 * `followPage` must subscribe before the first `tell`, because events without a listener are lost.
 */
function setUp() {
  const listeners = new Map<string, ((...args: never[]) => void)[]>();
  const view = {
    element: document.createElement('div'),
    id: 1,
    url: '',
    canGoBack: false,
    canGoForward: false,
    stacks: {},
    load: vi.fn(),
    reload: vi.fn(),
    back: vi.fn(),
    setMuted: vi.fn(),
    run: vi.fn(async () => null),
    // Several listeners may share a name and run in the order they were added. The returned
    // function removes nothing, so they stay for the whole test.
    on: (name: string, listener: () => void) => {
      listeners.set(name, [...(listeners.get(name) ?? []), listener]);
      return () => {};
    },
  };
  const tell = <Name extends keyof GuestViewEvents>(name: Name, ...args: GuestViewEvents[Name]) => {
    for (const listener of listeners.get(name) ?? []) listener(...(args as never[]));
  };
  // Starts with a cached address so that the first test can see it cleared.
  const tab = { ...mkTab(a), cachedUrl: a };
  const store = createChromeStore({ ...initialState, tabs: [tab], activeTabId: tab.id });
  const history = new BrowsingHistoryStore(storageFor({ privateSessionId: tab.id }));
  const page = new TabPage({ tabId: tab.id, url: a, create: () => view as unknown as GuestView, past: pastOf(a, {}) });
  followPage(page, { store, history, stoppedLoading: () => {} });
  // A complete, successful load. The view's address changes before "navigate" is sent, so a
  // listener that reads it finds the new page. `more` overrides or extends the event's details.
  const arrive = (url: string, more = {}) => {
    tell('start-loading');
    view.url = url;
    tell('navigate', { url, inPage: false, mainFrame: true, ...more });
    tell('stop-loading');
  };
  return { page, view, tell, arrive, history, tabId: tab.id, tab: () => store.getState().tabs[0]! };
}

test("a page that failed to load does not become the tab's address or enter the history", async () => {
  const { view, tell, arrive, history, tabId, tab } = setUp();
  arrive(b);
  expect(tab()).toMatchObject({ url: b, loading: false, cachedUrl: undefined }); // a crash now must not restore the page it woke up with
  tell('start-loading');
  // No "navigate" comes between start and stop, so the tab must stay at b while the trouble names
  // the address that failed.
  tell('load-failed', { code: -102, url: 'https://closed.test/', mainFrame: true });
  tell('stop-loading');
  expect(tab()).toMatchObject({ url: b, loading: false });
  expect(troubleOf(tabId)).toMatchObject({ kind: 'failed', url: 'https://closed.test/' });
  troubleOf(tabId)?.recover();
  // The reload may come some time after `recover` returns, hence the wait. Only the next arrival
  // clears the trouble.
  await vi.waitFor(() => expect(view.reload).toHaveBeenCalled());
  expect(troubleOf(tabId)).not.toBeNull(); // the engine still shows its own error there
  arrive(a);
  expect(troubleOf(tabId)).toBeNull();
  expect(history.search().map(({ url }) => url)).toEqual([a, b]);
});

test('a network that may want a sign-in can be opened from a page that it keeps away', () => {
  const { tell, arrive, tabId } = setUp();
  // `in` throws on null, so a failure that leaves no trouble behind fails the test as well.
  const offers = (code: number, url: string) => {
    tell('load-failed', { code, url, mainFrame: true });
    return 'signIn' in troubleOf(tabId)!;
  };
  const [closed, reset, late] = [-100, -101, -118];
  expect([offers(closed, a), offers(reset, a)]).toEqual([true, true]);
  arrive(b);
  // The same code gives both answers: false after b has arrived from the network, true once the
  // last page to arrive is the home page.
  expect(offers(late, a)).toBe(false); // only this site may be down
  arrive(homePage()); // comes from this computer
  expect(offers(late, b)).toBe(true);
});

test("a tab's stored history contains no secrets", () => {
  const { view, arrive, history, tabId, tab } = setUp();
  // Set before the arrival, which copies the stacks into the tab. The tab's copy loses `token=x`
  // but keeps `page=2` and the fragment, whereas the history's own entries keep the full address.
  view.stacks = { backStack: [`${b}?token=x&page=2#part`] };
  arrive(a);
  expect(tab()).toMatchObject({ backStack: [`${b}?page=2#part`], fwdStack: undefined });
  expect(history.tabNavigation(tabId)?.entries).toEqual([`${b}?token=x&page=2#part`, a]);
});

test('going back to a reloaded page restores its scroll position, but only for that page', () => {
  const { view, arrive, history, tabId } = setUp();
  arrive(a);
  history.recordTabScroll(tabId, a, { x: 0, y: 70 });
  view.stacks = { backStack: [a] };
  // Differs from the recorded address only in its fragment, which is enough to make it another
  // page: the 70 pixels must wait for the return to a itself.
  arrive(`${a}#other`, { remembered: true });
  expect(view.run).not.toHaveBeenCalledWith(expect.stringContaining('window.scrollTo(0, 70)'));
  view.stacks = { fwdStack: [`${a}#other`] };
  arrive(a, { remembered: true });
  expect(view.run).toHaveBeenCalledWith(expect.stringContaining('window.scrollTo(0, 70)'));
});

test('a page that loads only at the second try, as the first local file does, is still scrolled where it was', () => {
  const { page, view, tell, arrive } = setUp();
  // The failed first try must not use up this position, since the arrival after it still needs it.
  page.pendingRestore = { url: a, scroll: { x: 0, y: 70 } };
  tell('start-loading');
  tell('load-failed', { code: -105, url: a, mainFrame: true });
  tell('stop-loading');
  arrive(a);
  // The lookahead rejects a script that mentions `back_forward` anywhere. The `s` flag lets the
  // dots cross line breaks, so the whole script is searched.
  const where = expect.stringMatching(/^(?!.*back_forward).*scrollTo\(0, 70\)/s); // even if it wasn't a step in the history
  expect(view.run).toHaveBeenCalledWith(where);
});

test('a navigating page accepts keys once the new document is drawn', async () => {
  const { page, view, tell, arrive } = setUp();
  arrive(a);
  await page.picture;
  expect(page.takesKeys).toBe(true);
  page.load(b);
  // This late event belongs to the page being left and must not make the tab accept keys while b
  // is on its way.
  tell('stop-loading'); // of the first page
  expect(page.takesKeys).toBe(false);
  // Holds back the script's result, so the test can look at the moment when b has arrived but is
  // not drawn yet.
  const drawn = Promise.withResolvers<null>();
  view.run.mockReturnValue(drawn.promise);
  tell('sets-out');
  arrive(b);
  expect(page.takesKeys).toBe(false);
  drawn.resolve(null);
  await page.picture;
  expect(page.takesKeys).toBe(true);
});

test('a tab keeps loading the entered address even if the previous page arrives late', () => {
  const { page, tell, arrive, tab } = setUp();
  tell('start-loading');
  page.load(b);
  // Without "sets-out" since `load(b)`, this arrival counts as the earlier navigation: the tab
  // shows a, yet `goingTo` stays b. After "sets-out", the arrival of b clears it.
  arrive(a);
  expect(tab()).toMatchObject({ url: a, goingTo: b });
  tell('sets-out');
  arrive(b);
  expect(tab()).toMatchObject({ url: b, goingTo: undefined });
});
