// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { attributePushes, matchScore, tabsPatch } from '../host/phone/dock-patches.ts';
import type { Native } from '../host/phone/native.ts';
import { applyOriginMigration, ORIGIN_MIGRATION_MARKER } from '../host/phone/old-address.ts';
import { mobileHistory } from '../host/phone/pushed-lists.ts';
import { installVantleShim } from '../host/phone/shim.ts';
import { mkApp, mkTab } from '../state/app-model.ts';
import { actionToInvoke } from './app-carries-out.ts';
import { fmtBilling, initials } from '../state/names.ts';
import { keyboardViewport } from './viewport.ts';
import { whileBusy } from '../../shared/testing/while-busy.ts';

/** An app that records its calls, and sends what the test says. */
function fakeApp(methods: string[]) {
  const calls: unknown[][] = [];
  const listeners: Record<string, (value: unknown) => void> = {};
  const events = ['onTabs', 'onDockApps', 'onPendingPushes', 'onHistory', 'onTheme', 'onAccountInfo', 'onSiteCatalog'];
  const native = Object.fromEntries([
    ...methods.map((name) => [name, (...args: unknown[]) => void calls.push([name, ...args])]),
    ...events.map((name) => [name, (listener: (value: unknown) => void) => void (listeners[name] = listener)]),
  ]) as Native;
  return { calls, native, tell: (event: string, value: unknown) => listeners[event]!(value) };
}

test.each<[command: string, argument: unknown, call: unknown[]]>([
  ['new-tab', 'https://a.test/', ['newTab', 'https://a.test/']],
  ['select-tab', 'n1', ['switchTab', 'n1']],
  ['select-tab', { id: 'n1' }, ['switchTab', 'n1']],
  ['nav-back', undefined, ['back', '']],
  ['move-tab', { tabId: 'n1', appId: 'g1' }, ['moveTabToApp', 'n1', 'g1']],
  ['create-group', { title: 'Trip', color: '#f50' }, ['createGroup', 'Trip', '', '#f50', '']],
  ['feedback-submit', { message: 'Hm' }, ['feedbackSubmit', 'bug', 'Hm', true]],
  ['ext-set-enabled', { bundleId: 'x', enabled: 'yes' }, ['extensionCommand', 'x', 'management.setEnabled', false]],
  ['set-chrome-config', { adblock: false }, ['setAdblockEnabled', false]],
])('%s calls the matching method of the app, with its arguments in order', async (command, argument, call) => {
  const { native, calls } = fakeApp([call[0] as string]);
  await installVantleShim(native, {}).invoke(command as 'ready', ...([argument] as unknown as []));
  expect(calls).toEqual([call]);
});

test('commands that the app lacks, rejects, or should never get return null', async () => {
  const throwing = {
    newTab: () => {
      throw new Error('no');
    },
  } as unknown as Native;
  const bridge = installVantleShim(throwing, {});
  for (const command of ['new-tab', 'close-tab', 'ready', 'set-chrome-config'] as const)
    expect(await bridge.invoke(command as 'ready')).toBeNull();
  expect(await bridge.invoke('accounts-add')).toMatchObject({ ok: false, error: expect.stringContaining('mobile') });
});

test("the app's lists are converted for the frame, with each notification assigned to its tab", () => {
  const { native, tell, calls } = fakeApp(['clearPushes']);
  let state: any = {};
  installVantleShim(native, {}).subscribe!((patch) => (state = { ...state, ...patch }));
  tell('onDockApps', [
    { appId: 'mail', type: 'pwa', title: 'Mail', order: 2 },
    { appId: 'trip', type: 'group', title: 'Trip\u202e', chatConversationId: ' c1\u0007 ' },
    { appId: 'notes', type: 'app', startUrl: '' },
  ]);
  tell('onTabs', [
    { id: 1, app: 'trip', url: 'https://hotel.test/rooms', active: true },
    { id: 2, app: 'mail', url: 'https://www.mail.test/inbox/7' },
    { id: 3, app: 'gone', url: 'https://mail.test/' },
  ]);
  tell('onPendingPushes', [
    { id: 'a', url: 'https://MAIL.test/inbox' },
    { id: 'b', url: 'https://hotel.test/rooms/' },
    { id: 'c', projectId: 'notes', url: 'https://notes.test/' },
  ]);
  expect(state.apps.map((app: any) => [app.id, app.badge])).toEqual([
    ['notes', 1],
    ['mail', 1],
  ]);
  expect(state.groups).toMatchObject([{ id: 'trip', chatConversationId: 'c1' }]);
  expect(state.tabs.map((tab: any) => [tab.id, tab.app, tab.group, tab.badge])).toEqual([
    ['1', null, 'trip', undefined],
    ['2', 'mail', null, 1],
    ['3', null, null, undefined],
  ]);
  expect([state.activeTabId, state.activeAppId]).toEqual(['1', null]);
  expect(calls).toEqual([['clearPushes', ['b']]]); // seen already
});

test('a notification is assigned to the closest page of its site, even among 2,000 tabs', () => {
  expect(
    ['https://a.test/x', 'https://a.test/x/y', 'https://a.test/z', 'https://b.test/x'].map((tab) =>
      matchScore(tab, 'https://www.a.test/x/'),
    ),
  ).toEqual([3, 2, 1, 0]);
  const tabs = Array.from({ length: 2000 }, (_, id) => ({ id, url: `https://a.test/${id}`, active: id === 7 }));
  const pushes = Array.from({ length: 100 }, (_, id) => ({ id: `p${id}`, url: `https://a.test/${id}` }));
  const started = performance.now();
  expect(attributePushes(pushes, tabs).clear).toEqual(['p7']);
  tabsPatch(tabs, []);
  expect(performance.now() - started).toBeLessThan(whileBusy(500));
});

const app = { ...mkApp(0, 'Mail', undefined, 'https://mail.test/'), id: 'mail' };
const [one, two] = [
  { ...mkTab('https://a.test/'), id: 't1' },
  { ...mkTab('https://mail.test/', 'mail'), id: 't2' },
];
const dock = { tabs: [one, two], apps: [app], groups: [], activeTabId: 't1', activeAppId: null };
const fresh = { ...mkTab('https://new.test/'), id: 't3' };
const group = { id: 'g', title: 'Trip', order: 0 };

test.each<[what: string, patch: Parameters<typeof actionToInvoke>[1], wanted: unknown]>([
  [
    'a new tab',
    { tabs: [one, two, fresh], activeTabId: 't3' },
    { command: 'navigate', args: { id: 't3', url: 'https://new.test/' } },
  ],
  [
    'a new tab in a group',
    { tabs: [one, two, { ...fresh, group: 'g' }], activeTabId: 't3' },
    { command: 'navigate', args: { id: 't3', url: 'https://new.test/' }, group: 'g' },
  ],
  ['an app', { activeAppId: 'mail', activeTabId: 't2' }, { command: 'open-app', args: { appId: 'mail' } }],
  ['an app without a page of its own', { apps: [app, { ...app, id: 'new', startUrl: '' }] }, null],
  ['a closed tab', { tabs: [two], activeTabId: 't2' }, { command: 'close-tab', args: { id: 't1' } }],
  [
    'a new group with a tab',
    { tabs: [{ ...one, group: 'g' }, two], groups: [group] },
    { command: 'create-group', args: { title: 'Trip', icon: undefined, color: undefined, tabId: 't1' } },
  ],
  [
    'a moved tab',
    { tabs: [one, { ...two, app: null }] },
    { command: 'move-tab', args: { tabId: 't2', appId: 'ungrouped' } },
  ],
  ['another order', { tabs: [two, one] }, { command: 'reorder-tabs', args: { ids: ['t2', 't1'] } }],
  ['another active tab', { activeTabId: 't2' }, { command: 'select-tab', args: { id: 't2' } }],
  ['the same active tab', { activeTabId: 't1' }, null],
  ['a change within the frame', { ui: { cmdk: true } }, null],
])('%s becomes a command for the app, or is ignored', (_, patch, wanted) => {
  expect(actionToInvoke(dock, patch)).toEqual(wanted);
});

test.each([
  ['covers the page', { hostKeyboard: 300 }, { kb: 300, vvh: 500, keyboardUp: true }],
  [
    'has resized the page',
    { hostKeyboard: 300, innerHeight: 500, visualHeight: 500 },
    { kb: 0, vvh: 500, keyboardUp: true },
  ],
  ['is reported only by the engine', { visualHeight: 500 }, { kb: 300, vvh: 500, keyboardUp: true }],
  ['is only a rounding difference', { visualHeight: 797 }, { kb: 0, vvh: 797, keyboardUp: true }],
  ['has closed', { hostKeyboard: 0, restHeight: 500 }, { kb: 0, vvh: 800, keyboardUp: false, restHeight: 800 }],
])('a keyboard that %s', (_, view, expected) => {
  const rest = { innerHeight: 800, visualHeight: 800, visualOffsetTop: 0, hostKeyboard: -1, restHeight: 800 };
  expect(keyboardViewport({ ...rest, ...view })).toMatchObject(expected);
});

test('data stored under the old origin is migrated once, without overwriting newer data', () => {
  localStorage.clear();
  localStorage.setItem('reader.font', 'new');
  const long = 'x'.repeat(100_000);
  const payload = {
    'reader.font': 'old',
    'reader.width': 'wide',
    'quib.chat.conversations.v1': `${long}${long}`,
    'reader.theme': 7,
    auth_token: 'secret',
  };
  expect(applyOriginMigration(localStorage, JSON.stringify(payload))).toEqual({
    applied: ['reader.width'],
    skipped: null,
    rejected: ['quib.chat.conversations.v1', 'reader.theme', 'auth_token'],
  });
  expect([localStorage.getItem('reader.font'), localStorage.getItem('reader.width')]).toEqual(['new', 'wide']);
  expect(localStorage.getItem(ORIGIN_MIGRATION_MARKER)).toMatch(/^\d+$/);
  expect(applyOriginMigration(localStorage, { 'reader.voice': 'a' }).skipped).toBe('already-migrated');
});

test('history from the app is cleaned and limited, and invalid lists are ignored', () => {
  const { native, tell } = fakeApp([]);
  installVantleShim(native, {}).subscribe!(() => {});
  const heard = vi.fn();
  mobileHistory.subscribe(heard);
  const visit = {
    id: 'v',
    url: 'https://a.test/#top',
    title: ' A\u0007b ',
    lastVisitedAt: Date.now(),
    visitCount: 2.7,
  };
  tell('onHistory', [
    visit,
    { ...visit, id: 'again' },
    { ...visit, url: 'https://b.test/', lastVisitedAt: Date.now() - 91 * 24 * 3_600_000 },
    { ...visit, url: 'file:///etc/passwd' },
    { ...visit, url: 'https://c.test/', visitCount: 0 },
  ]);
  tell('onHistory', null);
  expect(mobileHistory.all()).toEqual([{ ...visit, url: 'https://a.test/', title: 'Ab', visitCount: 2 }]);
  expect(heard).toHaveBeenCalledOnce();
});

test("the menu shows initials and the account's balance", () => {
  expect([initials('  Ada   May Quill '), initials('  ')]).toEqual(['AM', '?']);
  const account = { loggedIn: true, creditsUsd: 3.5 };
  expect([
    fmtBilling({ ...account, subscribed: true, billingState: 'outOfBalance' }),
    fmtBilling({ ...account, billingState: 'outOfBalance' }),
    fmtBilling({ ...account, billingState: 'lowBalance' }),
    fmtBilling(account),
  ]).toEqual(['Subscribed · $3.50', 'Out of credits', 'Low balance · $3.50', 'Credits · $3.50']);
});
