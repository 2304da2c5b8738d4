// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { addTab, mkTab } from './app-model.ts';
import { syncDock } from './dock-sync.ts';
import { type ContentNav, navRef } from './refs.ts';
import { createChromeStore } from './store.ts';

// The early tab is not in the stored lists. It survives because syncDock remembers its address,
// takes over the lists and then opens that address again.
test('a tab opened before the first state arrives is kept next to the stored ones', () => {
  const store = createChromeStore();
  const dock = syncDock(store, async () => ({ ok: true, dockRevision: 1, dockVersion: 1 }));
  store.dispatch((state) => addTab(state, 'https://early.test/'));
  const stored = { ...mkTab('https://stored.test/'), id: 't1' };
  // A defined privateWindow marks a message as the whole state. The messages without it in the
  // tests below are updates.
  const whole = {
    privateWindow: false,
    dockRevision: 1,
    dockVersion: 1,
    tabs: [stored],
    apps: [],
    groups: [],
    activeTabId: 't1',
    activeAppId: null,
  };
  dock.receive(whole);
  // By now the sync has started, so this answer passes only its lists to the client. If it were
  // handled like the first, the tabs that are open now would be opened a second time.
  dock.receive(whole); // a slow machine was asked twice
  const { tabs, activeTabId } = store.getState();
  expect(tabs.map(({ url }) => url).toSorted()).toEqual(['https://early.test/', 'https://stored.test/']);
  // The early page is opened after the stored lists are applied, so it is in front although the
  // message names t1.
  expect(tabs.find(({ id }) => id === activeTabId)?.url).toBe('https://early.test/');
  dock.dispose();
});

test('when another window closes the active tab, its neighbor is activated, not a sleeping saved page', () => {
  const store = createChromeStore();
  const dock = syncDock(store, async () => ({ ok: true, dockRevision: 1, dockVersion: 1 }));
  const [open, closed] = [mkTab('https://open.test/'), mkTab('https://closed.test/')];
  const url = 'https://saved.test/';
  // The saved page comes first in the list, so simply falling back to the first tab would wake it.
  const saved = { ...mkTab(url, null, 'g1'), savedUrl: url, hibernated: true };
  const groups = [{ id: 'g1', title: 'Saved', order: 0 }];
  const lists = { apps: [], groups, tabs: [saved, open, closed] };
  dock.receive({ privateWindow: false, dockRevision: 1, dockVersion: 1, ...lists, activeTabId: closed.id });
  // This update names no active tab, so the window has to choose one itself. It does so as if the
  // closed tab had been closed here, which leads to the open neighbor.
  dock.receive({ dockRevision: 2, dockVersion: 2, ...lists, tabs: [saved, open] });
  expect(store.getState()).toMatchObject({ activeTabId: open.id, tabs: [{ id: saved.id }, { id: open.id }] });
  dock.dispose();
});

test.each(['call', 'read'])(
  'a tab with a call stays open when another window closes it, and "%s" stays in front',
  async (front) => {
    const sent: string[][] = [];
    const store = createChromeStore();
    const dock = syncDock(store, async ({ tabs }) => {
      // A tab is sent either as a whole record or as its id alone, so both are reduced to ids.
      sent.push(tabs.map((tab) => (typeof tab === 'string' ? tab : tab.id)));
      return { ok: true, dockRevision: 3, dockVersion: 3 };
    });
    const tabs = ['call', 'read', 'closed'].map((id) => ({ ...mkTab(`https://${id}.test/`), id }));
    const lists = { apps: [], groups: [], tabs };
    dock.receive({ privateWindow: false, dockRevision: 1, dockVersion: 1, ...lists, activeTabId: front });
    // Only the tab named "call" reports a call, so it is the one that must be kept. The other
    // answers are neutral, so that nothing else holds a tab open.
    navRef.current = {
      isInCall: (id: string) => id === 'call',
      isWritten: () => false,
      wouldMiss: () => null,
      keepClosed() {},
      closedWithWork: async () => [],
    } as unknown as ContentNav;
    // Only "read" is left in this list. Both "call" and "closed" are missing from it, but "closed"
    // has no reason to stay.
    dock.receive({ dockRevision: 2, dockVersion: 2, ...lists, tabs: tabs.slice(1, 2) });
    // The reference belongs to the module and outlives this test, so it is reset before the
    // checks, which may throw.
    navRef.current = null;
    expect(store.getState()).toMatchObject({ activeTabId: front, tabs: [{ id: 'call' }, { id: 'read' }] });
    // Nothing is awaited before this check, so the write must begin while the update is being
    // received, not after the delay that follows a change of the active tab.
    expect(sent).toEqual([['call', 'read']]); // the other window gets it back
    dock.dispose();
  },
);

test('a tab that fills the screen stays there when another window closes it, so that nobody sees the next one', () => {
  const store = createChromeStore();
  const dock = syncDock(store, async () => ({ ok: true, dockRevision: 3, dockVersion: 3 }));
  const tabs = ['welcome', 'guests'].map((id) => ({ ...mkTab(`https://${id}.test/`), id }));
  const lists = { apps: [], groups: [], tabs };
  dock.receive({ privateWindow: false, dockRevision: 1, dockVersion: 1, ...lists, activeTabId: 'welcome' });
  // Set after the first message, so that the tab already fills the screen when the update without
  // it arrives.
  store.dispatch({ ui: { fullscreen: true } });
  dock.receive({ dockRevision: 2, dockVersion: 2, ...lists, tabs: tabs.slice(1) });
  expect(store.getState()).toMatchObject({ activeTabId: 'welcome', tabs: [{ id: 'welcome' }, { id: 'guests' }] });
  dock.dispose();
});

test('a window that opens after tabs were closed gives none of their ids to new tabs', () => {
  // Both windows are primary and have empty lists, so the dock's version alone makes the
  // difference. Version 1 means that nothing has changed since the program started, while 2 means
  // that tabs may have come and gone.
  const idAt = (dockVersion: number) => {
    const store = createChromeStore();
    const dock = syncDock(store, async () => ({ ok: true, dockRevision: 1, dockVersion }));
    dock.receive({ privateWindow: false, primaryWindow: true, dockVersion, tabs: [], apps: [], groups: [] });
    store.dispatch((state) => addTab(state, 'https://new.test/'));
    dock.dispose();
    return store.getState().tabs[0]!.id;
  };
  // At version 1 the new tab gets a plain numbered id. At version 2 more follows after a hyphen,
  // so it can't equal the plain id of a closed tab.
  expect([idAt(1), idAt(2)]).toEqual([expect.stringMatching(/^t\d+$/), expect.stringMatching(/^t\d+-/)]);
});
