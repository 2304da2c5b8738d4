import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, describe, expect, test } from 'vitest';
import type { DockStructure } from '../../shared/records.ts';
import { flushFileWriters } from '../app/files.ts';
import { dockSnapshotPatch } from './dock-snapshot.ts';
import { DockStore } from './dock-store.ts';
import { type Expected, seeded, Simulation } from './testing/simulation.ts';

const folders: string[] = [];
afterEach(() => {
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true, force: true });
});

function openStore(folder = mkdtempSync(join(tmpdir(), 'dock-'))): { folder: string; store: DockStore; dock: DockStructure } {
  folders.push(folder);
  const store = new DockStore({ file: join(folder, 'dock-store.json'), defaultApps: [{ appId: 'notes', title: 'Notes', origin: 'https://notes.test/' }] });
  store.load();
  store.ensureNeverEmpty();
  const { tabs, apps, groups } = dockSnapshotPatch(store.apps, store.tabs, store.currentTabId);
  return { folder, store, dock: { tabs: tabs.map((tab) => ({ ...tab, title: tab.title || 'first' })), apps, groups } };
}

const titles = (list: { title: string }[]) => list.map(({ title }) => title).sort();
const names = ({ tabs, apps, groups }: DockStructure) => ({ tabs: titles(tabs), apps: titles(apps), groups: titles(groups) });
const sorted = ({ tabs, apps, groups }: Expected) => ({ tabs: [...tabs].sort(), apps: [...apps].sort(), groups: [...groups].sort() });

/** What every window of an identity shows alike. */
const shape = ({ tabs, apps, groups }: DockStructure) => ({
  tabs: tabs.map(({ id, app, group, title }) => ({ id, app, group, title })),
  apps: apps.map(({ id, title }) => ({ id, title })),
  groups: groups.map(({ id, title }) => ({ id, title })),
});

describe('several windows edit one dock at once', () => {
  test.each(Array.from({ length: 40 }, (_, seed) => seed + 1))('nothing is lost and nothing comes back, seed %i', async (seed) => {
    const random = seeded(seed);
    const { folder, store, dock } = openStore();
    const simulation = new Simulation(random, dock, store);
    for (let life = 0; life < 3; life++) {
      simulation.openWindow();
      for (let step = 0; step < 250; step++) {
        await simulation.step();
        const { pages } = simulation;
        if (pages.length < 4 && random(60) === 0) simulation.openWindow();
        const leaving = pages[random(pages.length)]!;
        if (pages.length > 1 && random(30) === 0 && leaving.client.settled) simulation.closeWindow(leaving);
      }
      await simulation.settle();
      const { current } = simulation.scope;
      expect(names(current)).toEqual(sorted(simulation.expected));
      for (const { model } of simulation.pages) expect(shape(model)).toEqual(shape(current));

      // The program ends and starts again from its file.
      flushFileWriters();
      store.close();
      const next = openStore(folder);
      expect(names(next.dock)).toEqual(sorted(simulation.expected));
      expect(next.dock.tabs.map(({ id }) => id)).toEqual(current.tabs.map(({ id }) => id));
      simulation.open(next.dock, next.store);
    }
  });
});
