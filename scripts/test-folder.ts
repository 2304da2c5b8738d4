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
  // The folder was made for the other kind of tests already. The paths of sockets are too short for a second one inside.
  if (basename(place) === own) return;
  const remove = (name: string) =>
    rmSync(join(place, name), { recursive: true, force: true, maxRetries: 10, retryDelay: 50 });
  for (const name of readdirSync(place)) {
    if (name.startsWith(PREFIX) && !isRunning(Number(name.slice(PREFIX.length)))) remove(name); // the folder of a run that was killed
  }
  mkdirSync(join(place, own), { recursive: true });
  process.env.TMPDIR = join(place, own);
  return () => remove(own);
}
