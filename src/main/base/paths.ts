/** Where this installation keeps its files. Read anew on each call, so that a test can change it through the environment. */
import { existsSync, readFileSync, readlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { userFolder } from '../../platform/desktop/user-folders.ts';

/** The folder that contains package.json, `src`, and `dist`. */
export const appRoot = (): string => resolve(import.meta.dirname, '../../..');

/** The folder with all versions of an installed copy; null for a program that runs from elsewhere, such as a work tree. */
export function installedIn(): string | null {
  const versions = dirname(appRoot());
  const home = dirname(versions);
  return basename(versions) === 'versions' && existsSync(join(home, 'quib-vantle')) ? home : null;
}

/** The command that starts this browser again, even after an update; append your own arguments. */
export function launcher(): { program: string; args: string[] } {
  const home = installedIn();
  return home
    ? { program: join(home, 'quib-vantle'), args: [] }
    : { program: process.execPath, args: [join(appRoot(), 'src/main/app/main.mjs')] };
}

/** Exit codes that ask the launcher (launcher.sh) to start the program again: with its windows, without one, or just as it was started. */
export const RESTART = 75;
export const RESTART_HIDDEN = 76;
export const START_OVER = 77;

/** Whether another version of this installed copy was made the one that starts. */
export function isReplaced(): boolean {
  const home = installedIn();
  try {
    return home !== null && basename(readlinkSync(join(home, 'current'))) !== basename(appRoot());
  } catch {
    return false;
  }
}

/** Path of the program's icon that stays valid after an update. */
export function iconPath(): string {
  const home = installedIn();
  return join(home ? join(home, 'current') : appRoot(), 'dist/chrome/icon.png');
}

export const homePath = (): string => process.env.QUIB_HOME || homedir();

/** This user's settings, stores, and engine profile. */
export function userDataPath(): string {
  if (process.env.QUIB_USER_DATA) return resolve(process.env.QUIB_USER_DATA);
  const home = homePath();
  const name = isPackaged() ? 'quib-vantle' : 'quib-vantle-dev';
  if (process.platform === 'darwin') return join(home, 'Library/Application Support', name);
  if (process.platform === 'win32') return join(process.env.APPDATA || join(home, 'AppData/Roaming'), name);
  return join(process.env.XDG_CONFIG_HOME || join(home, '.config'), name);
}

/** Data that belongs to the user rather than to one installation: logs, the install id, tools, keys. */
export const quibDir = (): string => join(homePath(), '.quib-vantle');

export const logsPath = (): string => join(quibDir(), 'logs');

export const downloadsPath = (): string => process.env.QUIB_DOWNLOADS || userFolder('Downloads', homePath());

/** Whether the path is in the folder. The folder itself counts too. */
export const isInside = (folder: string, path: string): boolean =>
  path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);

type Package = { version: string; packaged: boolean };
let facts: Package | undefined;
function packageFacts(): Package {
  if (!facts) {
    const file = JSON.parse(readFileSync(join(appRoot(), 'package.json'), 'utf8')) as Partial<Package>;
    facts = { version: file.version ?? '0.0.0', packaged: file.packaged === true };
  }
  return facts;
}

/** The packager writes `"packaged": true` into package.json; the environment cannot override it. */
export const isPackaged = (): boolean => packageFacts().packaged;
export const appVersion = (): string => packageFacts().version;
export const appName = (): string => (isPackaged() ? 'Quib Vantle' : 'Quib Vantle Dev');
