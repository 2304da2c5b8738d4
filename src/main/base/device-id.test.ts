/*
 * Runs against a real temporary folder, where two machine names take turns with the same files.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { deviceId } from './device-id.ts';

test('a device keeps its ID, and a copy of its files on another machine gets a new one', () => {
  const folder = mkdtempSync(join(tmpdir(), 'device-'));
  const idOn = (machine: string) => deviceId(join(folder, 'device-id'), machine);
  try {
    // The order counts: the first caller is recorded in `device-id-of` and owns the plain file, so
    // `next` stores its ID in `device-id-next`.
    const [old, next] = [idOn('old'), idOn('next')];
    expect(next).not.toBe(old);
    expect([idOn('old'), idOn('next'), idOn('')]).toEqual([old, next, old]); // the last machine has no name
  } finally {
    rmSync(folder, { recursive: true });
  }
});
