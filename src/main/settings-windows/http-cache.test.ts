import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { OpenOwnWindow } from '../../platform/index.ts';
import { showHttpCacheSettings } from './http-cache.ts';

test('the limit is saved in normalized form, and write errors are reported', async () => {
  const userData = join(mkdtempSync(join(tmpdir(), 'cache-size-')), 'data');
  const said: unknown[][] = [];
  let save = (_typed: string): unknown => null;
  const openWindow = (async () => ({
    on: (_name: string, listener: typeof save) => {
      save = listener;
    },
    say: (...words: unknown[]) => said.push(words),
  })) as unknown as OpenOwnWindow;
  await showHttpCacheSettings({ platform: { openWindow }, userData });

  writeFileSync(userData, ''); // a file in place of the folder
  await save('100');
  rmSync(userData);
  mkdirSync(userData);
  await save('1e9');
  expect(said).toEqual([
    ['failed', expect.stringMatching(/^(not a directory|file already exists)$/)],
    ['saved', 65536],
  ]);
  expect(JSON.parse(readFileSync(join(userData, 'http-cache.json'), 'utf8'))).toEqual({
    version: 1,
    maxCacheSizeMb: 65536,
  });
});
