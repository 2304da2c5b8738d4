import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { quibDir } from './paths.ts';

/** By what the service knows this device. Whoever asks first makes it; a disk that refuses it gets another one the next time. */
export function deviceId(file = join(quibDir(), 'device-id')): string {
  try {
    const known = readFileSync(file, 'utf8').trim();
    if (known) return known;
  } catch {
    /* none yet */
  }
  const id = randomBytes(16).toString('base64url').slice(0, 21);
  try {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, id);
  } catch {
    /* the next call makes another */
  }
  return id;
}
