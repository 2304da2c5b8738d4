/*
 * Checks what DockStore makes of files that are damaged, old or in normal use, and how it picks
 * tabs and orders them. Each test writes a file into a fresh folder, opens a store on it through
 * open, and looks at the records or at the folder itself. Writes are delayed, so flushFileWriters
 * must run before a test reads the folder. The rev values serve to tell which records an operation
 * has touched.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { flushFileWriters } from '../base/files.ts';
import { dockRecoveryMessage } from './dock-snapshot.ts';
import { DockStore } from './dock-store.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'dock-store-'));
  file = join(folder, 'dock-store.json');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const defaultApps = [
  { appId: 'chat', title: 'Chat', origin: 'https://chat.test/' },
  { appId: 'notes', title: 'Notes', origin: 'https://notes.test/' },
];

/**
 * A string is written as it is, which allows broken JSON; other content is serialized. Without
 * content the existing file stays, so a second call acts as a restart. The clock is fixed.
 */
function open(content?: unknown): DockStore {
  if (content !== undefined) writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
  const store = new DockStore({ file, defaultApps, now: () => 1_767_000_000_000 });
  store.load();
  store.ensureNeverEmpty();
  return store;
}

const owners = (store: DockStore) => Object.fromEntries(store.tabs.map(({ tabId, appId }) => [tabId, appId]));
/**
 * A group unless the fields say otherwise. It is not pinned, so it disappears with its last tab.
 */
const app = (appId: string, fields = {}) => ({
  appId,
  type: 'group',
  title: appId,
  order: 0,
  pinned: false,
  selectedTabId: '',
  rev: '',
  ...fields,
});
const tab = (tabId: string, appId: string, order = 0) => ({
  tabId,
  appId,
  url: `https://${tabId}.test/`,
  order,
  lastActive: 0,
  rev: '',
});

// Where owners is null, nothing could be kept and the default apps are expected. In the third
// case, the second g1, the 7, the second t1 and the null make up the 4 skipped records.
test.each([
  {
    name: 'cut off in the middle',
    content: '{"apps":[{"appId":"g1"',
    owners: null,
    message: 'The Dock file was unreadable. Safe defaults were loaded; no recovered records were silently discarded.',
  },
  {
    name: 'no list of containers',
    content: { apps: null, tabs: [tab('t1', 'g1'), tab('t2', 'g2', 1)], seedVersion: 3 },
    owners: { t1: 'ungrouped', t2: 'ungrouped' },
    message: 'The Dock file was unreadable. Safe defaults were loaded; no recovered records were silently discarded.',
  },
  {
    name: 'duplicate, malformed, and orphaned records',
    content: {
      apps: [app('g1'), app('g1'), 7],
      tabs: [tab('t1', 'g1'), tab('t2', 'gone', 1), tab('t1', 'g1'), null],
      currentTabId: 't9',
      seedVersion: 3,
    },
    owners: { t1: 'g1', t2: 'ungrouped' },
    message:
      'Valid Dock items were kept; skipped 4 malformed Dock records; moved 1 tab with a missing container to Ungrouped; repaired 1 stale selection.',
  },
  {
    name: 'a selection in another container',
    content: {
      apps: [app('g1', { selectedTabId: 't2' }), app('g2')],
      tabs: [tab('t1', 'g1'), tab('t2', 'g2', 1)],
      seedVersion: 3,
    },
    owners: { t1: 'g1', t2: 'g2' },
    message: 'Valid Dock items were kept; repaired 1 stale selection.',
  },
])('a damaged file ($name) keeps its valid records, and is kept itself', ({ content, owners: expected, message }) => {
  const store = open(content);
  if (expected) expect(owners(store)).toEqual(expected);
  else expect(store.tabs.map(({ appId }) => appId)).toEqual(['chat', 'notes']);
  expect(dockRecoveryMessage(store)).toBe(message);
  flushFileWriters();
  // The damaged file must survive under another name with exactly the content it had.
  const aside = readdirSync(folder).find((name) => name.startsWith('dock-store.json.damaged-'))!;
  expect(readFileSync(join(folder, aside), 'utf8')).toBe(
    typeof content === 'string' ? content : JSON.stringify(content),
  );
  // Opens what the first store saved. The same owners and no message show that the repair itself
  // was saved and is not repeated.
  const again = open();
  expect(owners(again)).toEqual(owners(store));
  expect(dockRecoveryMessage(again)).toBeNull();
});

// This file has no seedVersion. Existing containers keep their orders, chat follows the highest
// one (9 + 1 = 10), and notes becomes pinned although the file says otherwise.
test('a file from an earlier version keeps everything and gains missing default apps', () => {
  const store = open({
    apps: [app('notes', { type: 'pwa', order: 4 }), app('g1', { order: 9 })],
    tabs: [tab('t1', 'notes'), tab('t2', 'g1', 1)],
    currentTabId: 't2',
  });
  expect(store.apps.map(({ appId, order }) => [appId, order])).toEqual([
    ['notes', 4],
    ['g1', 9],
    ['chat', 10],
    ['g-favorites', 1000],
  ]);
  expect(store.apps.flatMap(({ appId, pinned }) => (pinned ? appId : []))).toEqual(['notes', 'chat']);
  expect(store.currentTabId).toBe('t2');
  expect(dockRecoveryMessage(store)).toBeNull();
  flushFileWriters();
  // An old file is not a damaged one, so no copy is set aside.
  expect(readdirSync(folder)).toEqual(['dock-store.json']);
});

test('closing a tab activates its neighbor and never leaves the dock empty', () => {
  const store = open({
    apps: [
      app('g1', { order: 0 }),
      app('g2', { order: 1, pinned: true, selectedTabId: 't4' }),
      app('g3', { order: 2 }),
    ],
    tabs: [tab('t1', 'g1', 0), tab('t2', 'g1', 1), tab('t3', 'g1', 2), tab('t4', 'g2', 3), tab('t5', 'g3', 4)],
    currentTabId: 't2',
    seedVersion: 3,
  });
  const close = (tabId: string) => {
    store.closeTab(tabId);
    return store.currentTabId;
  };
  // The preceding tab of the same container comes first. When t1 closes, nothing precedes it in
  // g1, so the following t3 is chosen.
  expect(close('t2')).toBe('t1');
  expect(close('t1')).toBe('t3');
  store.selectTab('t4');
  expect(close('t4')).toBe('t3'); // the last tab of the nearest preceding container
  // The pinned g2 stays without tabs, but its selection must not name the closed one.
  expect(store.getApp('g2')?.selectedTabId).toBe('');
  // No tab is left before t3, so the next container's t5 takes over, and the unpinned g1 goes.
  expect(close('t3')).toBe('t5');
  expect(store.hasApp('g1')).toBe(false);
  // This was the last tab, so both default apps open and the first of their tabs becomes current.
  close('t5');
  expect(store.tabs.map(({ customUrl }) => customUrl)).toEqual(['https://chat.test/', 'https://notes.test/']);
  expect(store.currentTabId).toBe(store.tabs[0]!.tabId);
});

test('moving one of many tabs changes only one record', () => {
  const ids = Array.from({ length: 50 }, (_, index) => `t${index}`);
  const store = open({ apps: [app('g1')], tabs: ids.map((id, order) => tab(id, 'g1', order)), seedVersion: 3 });
  // Each round moves the last tab to the second place: t0, t1 … t49 becomes t0, t49, t1 and so on.
  // All moves thus go into the gap right after t0.
  for (let round = 0; round < 60; round++) {
    // enough rounds to use up the space between two neighbors
    ids.splice(1, 0, ids.pop()!);
    const before = new Set(store.tabs.map(({ rev }) => rev));
    store.arrangeTabs(ids);
    expect(store.tabs.map(({ tabId }) => tabId)).toEqual(ids);
    // Just the first 10 rounds must get by with one changed record. Later the gap may be used up,
    // and then other tabs may change too, while the sequence must still be right.
    if (round < 10) expect(store.tabs.filter(({ rev }) => !before.has(rev))).toHaveLength(1);
  }
});
