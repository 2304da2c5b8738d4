/*
 * Checks that windows writing to one DockScope at the same time lose nothing and overwrite nothing
 * of each other. A randomized simulation drives several windows through edits and restarts, and
 * smaller tests then pin down single rules with hand-made writes. Those writes go through scopeOf,
 * which records the messages to windows, while openStore supplies a real store in a temporary
 * folder where the file matters. Most expectations compare the scope's current dock with the
 * windows' models, the store or the recorded messages.
 */
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, describe, expect, test } from 'vitest';
import type { ChromeTab, DockPatch, DockStructure } from '../../shared/records.ts';
import { flushFileWriters } from '../base/files.ts';
import { DockScope } from './dock-scope.ts';
import { dockSnapshotPatch } from './dock-snapshot.ts';
import { DockStore } from './dock-store.ts';
import { type Expected, Simulation, seeded } from './testing/simulation.ts';
import { whileBusy } from '../../shared/testing/while-busy.ts';

/**
 * Folders made by the running test. A folder that was reopened is listed more than once, which the
 * forced removal below tolerates.
 */
const folders: string[] = [];
afterEach(() => {
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true, force: true });
});

/**
 * Without an argument this starts a new dock with the default app. With the folder of an earlier
 * store it loads that store's file, which is how the simulation restarts. Untitled tabs are called
 * "first" because the expectations identify tabs by title.
 */
function openStore(folder = mkdtempSync(join(tmpdir(), 'dock-'))): {
  folder: string;
  store: DockStore;
  dock: DockStructure;
} {
  folders.push(folder);
  const store = new DockStore({
    file: join(folder, 'dock-store.json'),
    defaultApps: [{ appId: 'notes', title: 'Notes', origin: 'https://notes.test/' }],
  });
  store.load();
  store.ensureNeverEmpty();
  const { tabs, apps, groups } = dockSnapshotPatch(store.apps, store.tabs, store.currentTabId);
  return { folder, store, dock: { tabs: tabs.map((tab) => ({ ...tab, title: tab.title || 'first' })), apps, groups } };
}

/**
 * Compares by title and not by id, since the scope may rename an id that two windows chose at
 * once. Sorting leaves the position out of this comparison.
 */
const titles = (list: { title: string }[]) => list.map(({ title }) => title).sort();
const names = ({ tabs, apps, groups }: DockStructure) => ({
  tabs: titles(tabs),
  apps: titles(apps),
  groups: titles(groups),
});
const sorted = ({ tabs, apps, groups }: Expected) => ({
  tabs: [...tabs].sort(),
  apps: [...apps].sort(),
  groups: [...groups].sort(),
});

/** The parts that all windows of an identity share. */
const shape = ({ tabs, apps, groups }: DockStructure) => ({
  tabs: tabs.map(({ id, app, group, title }) => ({ id, app, group, title })),
  apps: apps.map(({ id, title }) => ({ id, title })),
  groups: groups.map(({ id, title }) => ({ id, title })),
});

describe('several windows can edit one dock at once', () => {
  // The seed is part of the test's name, so a failing run can be repeated by itself.
  test.each(Array.from({ length: 40 }, (_, seed) => seed + 1))('no tab is lost or reappears, seed %i', async (seed) => {
    const random = seeded(seed);
    const { folder, store, dock } = openStore();
    const simulation = new Simulation(random, dock, store);
    // Each life ends with a restart, so the second and third begin with whatever the file
    // preserved of the one before.
    for (let life = 0; life < 3; life++) {
      simulation.openWindow();
      for (let step = 0; step < 250; step++) {
        await simulation.step();
        const { pages } = simulation;
        // At most four windows are open, and a step opens another with a chance of 1 in 60.
        if (pages.length < 4 && random(60) === 0) simulation.openWindow();
        const leaving = pages[random(pages.length)]!;
        // The last window stays open, and one whose client is not settled may not leave yet.
        if (pages.length > 1 && random(30) === 0 && leaving.client.settled) simulation.closeWindow(leaving);
      }
      // Windows hear of titles and addresses with a delay, so models can be compared just after
      // everything has arrived.
      await simulation.settle();
      const { current } = simulation.scope;
      expect(names(current)).toEqual(sorted(simulation.expected));
      for (const { model } of simulation.pages) expect(shape(model)).toEqual(shape(current));
      // A title without a recorded visit by a window has no expected address and is skipped.
      for (const { title, url } of current.tabs) {
        const visited = simulation.addresses.get(title);
        if (visited?.webContentsId) expect(url).toBe(visited.url);
      }

      // Restarts the program from its file.
      flushFileWriters();
      store.close();
      // The flush above must come first, since this store reads the file that the old one wrote.
      const next = openStore(folder);
      expect(names(next.dock)).toEqual(sorted(simulation.expected));
      // The titles were compared in sorted form, so the sequence of tabs needs its own check.
      expect(next.dock.tabs.map(({ id }) => id)).toEqual(current.tabs.map(({ id }) => id));
      simulation.open(next.dock, next.store);
    }
  });
});

const tab = (id: string, fields: Partial<ChromeTab> = {}): ChromeTab => ({
  id,
  app: null,
  group: null,
  url: `https://${id}.test/`,
  title: id,
  loading: false,
  canGoBack: false,
  canGoForward: false,
  hibernated: true,
  crashed: false,
  ...fields,
});

/**
 * Builds a scope with an empty view and keeps its messages in sending order. Each write repeats
 * the groups of the initial dock and sends no apps, so a test varies just the tabs and the version
 * they are based on.
 */
function scopeOf(dock: DockStructure, store?: DockStore) {
  const sent: [number, DockPatch][] = [];
  const scope = new DockScope({
    dock,
    store,
    view: { activeTabId: null, activeAppId: null, split: null },
    send: (webContentsId, patch) => sent.push([webContentsId, patch]),
  });
  const write = (webContentsId: number, tabs: ChromeTab[], dockVersion?: number) =>
    scope.write(webContentsId, {
      tabs,
      apps: [],
      groups: dock.groups,
      activeTabId: null,
      activeAppId: null,
      split: null,
      dockVersion,
    });
  return { scope, write, sent };
}

test('a window whose known state is unclear can add tabs but not remove any', () => {
  const { scope, write } = scopeOf({
    tabs: [tab('t1'), tab('t2')],
    apps: [],
    groups: [{ id: 'g1', title: 'Trip', order: 0 }],
  });
  // Window 7 never joined and names no version, so its base is what its write and the dock have in
  // common: the group g1. As t1 and t2 are not in that base, their absence is no removal, while t9
  // counts as new.
  write(7, [tab('t9')]);
  expect(scope.current.tabs.map(({ id }) => id).sort()).toEqual(['t1', 't2', 't9']);
  expect(scope.current.groups).toHaveLength(1);
});

test('loading states stay within their window', () => {
  const { scope, write } = scopeOf({ tabs: [tab('t1')], apps: [], groups: [] });
  scope.join(1);
  write(
    1,
    [
      tab('t1', {
        url: 'https://next.test/',
        cachedUrl: 'https://t1.test/',
        hibernated: false,
        loading: true,
        canGoBack: true,
      }),
      tab('t2', { crashed: true }),
    ],
    1,
  );
  // The new address arrives, but cachedUrl, loading, canGoBack and crashed do not. The second tab
  // was sent as hibernated and still comes out with false.
  expect(scope.current.tabs).toEqual([
    tab('t1', { url: 'https://next.test/', hibernated: false }),
    tab('t2', { hibernated: false }),
  ]);
});

test('the tab activated last is stored as the current one', () => {
  const { store } = openStore();
  const tabs = [tab('t1'), tab('t2'), tab('t3')];
  const { scope } = scopeOf({ tabs: [], apps: [], groups: [] }, store);
  scope.change({ tabs, apps: [], groups: [] });
  const show = (webContentsId: number, activeTabId: string, title = 't3') =>
    scope.write(webContentsId, {
      tabs: tabs.with(2, tab('t3', { title })),
      apps: [],
      groups: [],
      activeTabId,
      activeAppId: null,
      split: null,
    });
  for (const webContentsId of [1, 2]) scope.join(webContentsId);
  show(1, 't1');
  show(2, 't2');
  // Window 1 still shows t1, as in its previous write, so its new title must not take the
  // selection back from window 2.
  show(1, 't1', 'New title');
  expect(store.currentTabId).toBe('t2');
  const before = store.tabs.map(({ rev }) => rev);
  show(1, 't3', 'New title');
  expect(store.currentTabId).toBe('t3');
  // Selecting t3 may give a new rev to that record alone; the other tabs keep theirs.
  expect(store.tabs.filter(({ rev }) => !before.includes(rev)).map(({ tabId }) => tabId)).toEqual(['t3']);
});

test('if two windows create tabs with the same ID, the later one is renamed and its window is told', () => {
  const { scope, write, sent } = scopeOf({ tabs: [tab('t1')], apps: [], groups: [] });
  scope.join(1);
  scope.join(2);
  write(1, [tab('t1'), tab('t2', { title: 'from one' })], 1);
  // Both writes are based on version 1, in which t2 did not exist. The first one took the id and
  // raised the version to 2, so this tab becomes t2-r2.
  write(2, [tab('t1'), tab('t2', { title: 'from two' })], 1);
  const renamed = scope.current.tabs.find(({ title }) => title === 'from two')!.id;
  expect(scope.current.tabs.map(({ title }) => title).sort()).toEqual(['from one', 'from two', 't1']);
  expect(sent.findLast(([webContentsId]) => webContentsId === 2)?.[1].renamed).toEqual({ t2: renamed });
  expect(sent.findLast(([webContentsId]) => webContentsId === 1)?.[1].renamed).toBeUndefined();
});

// Traces the address of t1 in window one, window two and the scope. After window two navigates,
// window one keeps showing its own page, yet the scope has the second address.
test('a tab shown in two windows keeps its latest navigation, whichever window writes last', async () => {
  const simulation = new Simulation(seeded(1), { tabs: [tab('t1'), tab('t2')], apps: [], groups: [] });
  const [one, two] = [simulation.openWindow(), simulation.openWindow()];
  await simulation.settle();
  const visit = async (page: typeof one, id: string, url: string) => {
    simulation.change(page, {
      tabs: page.model.tabs.map((known) => (known.id === id ? { ...known, url, hibernated: false } : known)),
    });
    await simulation.settle();
    return [one.model, two.model, simulation.scope.current].map(({ tabs }) => tabs[0]!.url);
  };
  await visit(one, 't1', 'https://first.test/');
  expect(await visit(two, 't1', 'https://second.test/')).toEqual([
    'https://first.test/',
    'https://second.test/',
    'https://second.test/',
  ]);
  // Window one still has the first address for t1 here. That is no change against its own earlier
  // model, so writing t2 leaves the second address alone. A real navigation of t1 then wins.
  expect((await visit(one, 't2', 'https://other.test/'))[2]).toBe('https://second.test/');
  expect((await visit(one, 't1', 'https://third.test/'))[2]).toBe('https://third.test/');
});

// Spreads the tabs over 200 groups, 25 in each, and measures a write together with the
// serialization of its messages.
test('with 5,000 tabs, writes stay fast, and loading states cause no messages or file writes', () => {
  const { folder, store } = openStore();
  const groups = Array.from({ length: 200 }, (_, order) => ({ id: `g${order}`, title: `Group ${order}`, order }));
  let tabs = Array.from({ length: 5000 }, (_, index) =>
    tab(`t${index}`, { group: `g${index % 200}`, url: `https://site.test/a/page/${index}`, title: `Page ${index}` }),
  );
  const { scope, write, sent } = scopeOf({ tabs, apps: [], groups }, store);
  scope.join(1);
  scope.join(2);
  const change = (index: number, fields: Partial<ChromeTab>) => {
    tabs = tabs.with(index, { ...tabs[index]!, ...fields });
    // A window's message arrives as new objects, so the scope cannot rely on identity to find
    // unchanged tabs. The copy is made before the clock starts.
    const received = structuredClone(tabs);
    const start = performance.now();
    write(1, received, 1);
    for (const [, patch] of sent.splice(0)) JSON.stringify(patch); // serialized as for a window
    return performance.now() - start;
  };
  change(0, { title: 'warm' });
  // Takes the median of nine runs, at index 4 after sorting, so a few slow ones do not fail the
  // test. The run before them is not counted.
  const times = Array.from({ length: 9 }, (_, index) => change(index * 500, { title: `New title ${index}` })).sort(
    (a, b) => a - b,
  );
  expect(times[4]).toBeLessThan(whileBusy(100)); // about 15 ms on an idle machine

  // Title changes may still be waiting to be written. Without this flush their file would appear
  // later and look like a result of the loading state.
  flushFileWriters();
  const file = join(folder, 'dock-store.json');
  const before = statSync(file).ino; // each write creates a new file
  const version = scope.version;
  change(77, { loading: true, canGoBack: true });
  flushFileWriters();
  expect(scope.version).toBe(version);
  expect(statSync(file).ino).toBe(before);
});
