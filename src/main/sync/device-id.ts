import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomic } from '../base/files.ts';
import { perShell } from '../shell/index.ts';

/** Names this installation to the account's other devices, the same for all its accounts. */
export const deviceId = perShell(({ userData }) => {
  const file = join(userData, 'sync-device-id');
  try {
    const known = readFileSync(file, 'utf8').trim();
    if (known) return known;
  } catch {
    /* there is no id yet */
  }
  const made = randomBytes(16).toString('base64url').slice(0, 21);
  writeFileAtomic(file, made);
  return made;
});
