/** The user's folders, as the desktop has named them. */
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

export type UserFolder = 'Desktop' | 'Documents' | 'Downloads' | 'Music' | 'Pictures' | 'Videos';

export function userFolder(name: UserFolder, home = homedir()): string {
  const key = name === 'Downloads' ? 'DOWNLOAD' : name.toUpperCase();
  let config = '';
  try {
    config = readFileSync(join(process.env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs'), 'utf8');
  } catch {
    /* a desktop without names of its own */
  }
  const named = new RegExp(`^\\s*XDG_${key}_DIR="(\\$HOME|/)(.*)"`, 'm').exec(config);
  const path = named && join(named[1] === '/' ? '/' : home, named[2]!.replace(/\\(.)/g, '$1'));
  return path && resolve(path) !== resolve(home) ? path : join(home, name); // the home folder itself means that there is none
}
