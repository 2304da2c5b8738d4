import { createHash, randomBytes } from 'node:crypto';
import { chmodSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { quibDir } from './paths.ts';

const OTHERS = 0o077;

/**
 * The id by which the service knows this device. The first call makes it. When the disk refuses to keep the id, the next call makes
 * another. With `machine`, files that were copied to another machine, or that two systems share, have an id for each.
 */
export function deviceId(file = join(quibDir(), 'device-id'), machine = ''): string {
  const first = machine && kept(`${file}-of`, machine);
  return kept(first === machine ? file : `${file}-${machine}`, randomBytes(16).toString('base64url').slice(0, 21));
}

/** What the file says. A new one says `text`. */
function kept(file: string, text: string): string {
  try {
    const known = readFileSync(file, 'utf8').trim();
    if (known) {
      hide(file);
      return known;
    }
  } catch {
    /* there is no such file yet */
  }
  try {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text, { mode: 0o600 });
  } catch {
    /* the text could not be kept: the next call has another */
  }
  return text;
}

/** Names this machine without telling its own id. Empty where the system has none. */
export function thisMachine(): string {
  try {
    const id = readFileSync('/etc/machine-id', 'utf8').trim();
    return id && createHash('sha256').update(`quib-vantle:${id}`).digest('hex').slice(0, 12);
  } catch {
    return '';
  }
}

/** Older versions let every user of the machine read it. */
function hide(file: string): void {
  try {
    if (statSync(file).mode & OTHERS) chmodSync(file, 0o600);
  } catch {
    /* the file belongs to somebody else, as after a start by root */
  }
}
