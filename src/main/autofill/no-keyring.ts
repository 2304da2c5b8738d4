/**
 * Explains why the browser can't save logins without a keyring. The user is told once, at the first login that it would have offered to
 * save.
 */
import { join } from 'node:path';
import { keyringAdvice } from '../../shared/no-keyring.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import type { VaultAccess } from '../passwords/index.ts';

export function tellOfKeyring({ context }: VaultAccess): void {
  const file = join(context.shell.userData, 'no-keyring-told.json');
  if (readJson(file, (isTold) => isTold === true)) return;
  writeJsonAtomic(file, true);
  context.send('vantle:toast', {
    id: 'no-keyring',
    kind: 'info',
    title: 'This login can’t be saved',
    meta: keyringAdvice('Passwords', process.platform === 'linux'),
    lifetime: 'sticky',
  });
}
