import { createHash, randomBytes } from 'node:crypto';
import { chmodSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { quibDir } from './paths.ts';

const OTHERS = 0o077;

/**
 * The service's id for this device, created on the first call. If the disk refuses to store it, the next call creates another. With
 * `machine`, files copied to another machine or shared by two systems have a separate id for each.
 */
export function deviceId(file = join(quibDir(), 'device-id'), machine = ''): string {
  const first = machine && kept(`${file}-of`, machine);
  return kept(first === machine ? file : `${file}-${machine}`, randomBytes(16).toString('base64url').slice(0, 21));
}

/** Returns the file's content. A new file gets `text`. */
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

/** Identifies this machine without revealing its own id. Empty if the system has none. */
export function thisMachine(): string {
  try {
    const id = readFileSync('/etc/machine-id', 'utf8').trim();
    return id && createHash('sha256').update(`quib-vantle:${id}`).digest('hex').slice(0, 12);
  } catch {
    return '';
  }
}

/** Older versions made it readable by all users. */
function hide(file: string): void {
  try {
    if (statSync(file).mode & OTHERS) chmodSync(file, 0o600);
  } catch {
    /* the file belongs to somebody else, as after a start by root */
  }
}
