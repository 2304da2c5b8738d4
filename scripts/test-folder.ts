/**
 * Collects the temporary files of tests, and of the programs that they start, in one folder, which is deleted after the run, however it
 * ended.
 */
import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { isRunning } from '../src/platform/chromium/engine-profile.ts';

const PREFIX = 'quib-tests-';

export function setup(): (() => void) | undefined {
  const place = tmpdir();
  const own = PREFIX + process.pid;
  // The other test project has already created this folder. A nested one would make socket paths too long.
  if (basename(place) === own) return;
  const remove = (name: string) =>
    rmSync(join(place, name), { recursive: true, force: true, maxRetries: 10, retryDelay: 50 });
  for (const name of readdirSync(place)) {
    if (name.startsWith(PREFIX) && !isRunning(Number(name.slice(PREFIX.length)))) remove(name); // left over from a run that was killed
  }
  mkdirSync(join(place, own), { recursive: true });
  process.env.TMPDIR = join(place, own);
  return () => remove(own);
}
