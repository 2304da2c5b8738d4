import { randomBytes } from 'node:crypto';
import { chmodSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { quibDir } from './paths.ts';

const OTHERS = 0o077;

/**
 * The id by which the service knows this device. The first call makes it. When the disk refuses to keep the id, the next call makes
 * another.
 */
export function deviceId(file = join(quibDir(), 'device-id')): string {
  try {
    const known = readFileSync(file, 'utf8').trim();
    if (known) {
      hide(file);
      return known;
    }
  } catch {
    /* there is no id yet */
  }
  const id = randomBytes(16).toString('base64url').slice(0, 21);
  try {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, id, { mode: 0o600 });
  } catch {
    /* the id could not be kept: the next call makes another */
  }
  return id;
}

/** Older versions let every user of the machine read it. */
function hide(file: string): void {
  try {
    if (statSync(file).mode & OTHERS) chmodSync(file, 0o600);
  } catch {
    /* the file belongs to somebody else, as after a start by root */
  }
}
