// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { addTab, mkTab } from './app-model.ts';
import { syncDock } from './dock-sync.ts';
import { createChromeStore } from './store.ts';

test('a tab opened before the first state arrives stays open beside the stored ones', () => {
  const store = createChromeStore();
  const dock = syncDock(store, async () => ({ ok: true, dockRevision: 1, dockVersion: 1 }));
  store.dispatch((state) => addTab(state, 'https://early.test/'));
  const stored = { ...mkTab('https://stored.test/'), id: 't1' };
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
  dock.receive(whole); // a slow machine was asked twice
  const { tabs, activeTabId } = store.getState();
  expect(tabs.map(({ url }) => url).toSorted()).toEqual(['https://early.test/', 'https://stored.test/']);
  expect(tabs.find(({ id }) => id === activeTabId)?.url).toBe('https://early.test/');
  dock.dispose();
});
