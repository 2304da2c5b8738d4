import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { quibDir } from './paths.ts';

let installId: string | null = null;

/** A random number for this installation, kept across runs. */
export function getInstallId(): string {
  const known = currentInstallId();
  if (known) return known;
  installId = crypto.randomUUID();
  try {
    mkdirSync(dirname(installIdFile()), { recursive: true });
    writeFileSync(installIdFile(), installId);
  } catch {
    /* the id could not be kept: the next run makes another */
  }
  return installId;
}

export function currentInstallId(): string | null {
  if (installId) return installId;
  try {
    installId = readFileSync(installIdFile(), 'utf8').trim() || null;
  } catch {
    /* there is no id yet */
  }
  return installId;
}

const installIdFile = (): string => join(quibDir(), 'install-id');
