import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { SnapshotStore } from './snapshot-store.ts';

const bytes = (text: string) => new TextEncoder().encode(text);
const uri = (text: string) => `data:image/png;base64,${btoa(text)}`;

test('screenshots stay on disk until their tab is closed', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'pictures-'));
  const store = new SnapshotStore({ dir, cap: 2 });
  for (const id of ['a', 'b/../c', 'd']) store.store(bytes(id), id);
  await expect.poll(() => readdirSync(dir).sort()).toEqual(['a.png', 'b____c.png', 'd.png']);
  expect(new SnapshotStore({ dir }).dataUri('a')).toBe(uri('a'));
  expect(store.dataUri('a')).toBe(uri('a')); // no longer in memory
  await store.prune(['a']);
  expect(readdirSync(dir)).toEqual(['a.png']);
  expect([store.dataUri('d'), store.dataUri('')]).toEqual([null, null]);
  rmSync(dir, { recursive: true });
});

test('without a folder, only the newest screenshots are kept in memory', () => {
  const store = new SnapshotStore({ cap: 2 });
  for (const id of ['a', 'b', 'c']) store.store(bytes(id), id);
  expect([store.dataUri('a'), store.dataUri('c')]).toEqual([null, uri('c')]);
});
