import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';

test('a second launch hands its address to the running browser and ends', async () => {
  await using app = await startApp();
  await app.window();
  const second = app.launch(['--flag', 'https://alpha.test/article']);
  expect(await once(second, 'exit')).toEqual([0, null]);
  await expect.poll(() => app.tabs(), { timeout: 10_000 }).toContain('https://alpha.test/article');
  expect(await app.windows()).toHaveLength(1);
});
