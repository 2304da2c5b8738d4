import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { hasPartitionFiles, removeCaches, removePartitionFiles } from './partition-files.ts';

test.each(['iX+xgKrAGIv9zZ=', 'iu6KvW2sqLCgH4/shtpeUNKAAdA='])(
  "a partition is found and removed in the engine's folder %s",
  async (app) => {
    const profile = mkdtempSync(join(tmpdir(), 'partition-'));
    const own = join(profile, 'Default/Storage/ext', app);
    for (const folder of ['37A8EEC1CE19/Code Cache', '37A8EEC1CE19/IndexedDB', 'def'])
      mkdirSync(join(own, folder), { recursive: true });
    expect(['persist:default', 'persist:other'].map((name) => hasPartitionFiles(profile, name))).toEqual([true, false]);
    removeCaches(profile);
    expect(readdirSync(join(own, '37A8EEC1CE19'))).toEqual(['IndexedDB']);
    await removePartitionFiles(profile, 'persist:default');
    expect(readdirSync(own)).toEqual(['def']);
    rmSync(profile, { recursive: true });
  },
);
