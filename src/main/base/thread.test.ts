/*
 * Runs a sample job that ends, one that loops forever and one that doesn't exist, and checks that
 * none leaves a file behind.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { runInThread } from './thread.ts';

test('a worker thread that hangs or fails is stopped and leaves no temporary files', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'thread-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // `tmpdir()` reads this on POSIX systems, so the threads' folders are created where the last
  // check looks.
  vi.stubEnv('TMPDIR', folder);
  const run = (ends: boolean) => runInThread('base/testing/sample', { ends }, 3000);
  await expect(run(true)).resolves.toEqual({ wrote: true });
  await expect(run(false)).rejects.toThrow('took longer');
  await expect(runInThread('base/testing/missing', null, 10_000)).rejects.toThrow();
  expect(readdirSync(folder)).toEqual([]);
}, 30_000);
