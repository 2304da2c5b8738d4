/** What a command line or the desktop asks us to open. */
import { resolve } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { BACKGROUND_FLAG } from '../base/switches.ts';

const OPEN_FILE_EXT = /\.(?:html?|pdf|md)$/i;

/** The URL of a file that we can open, or null. Desktops pass files as paths or as URLs. */
export function openFileUrl(file: string, folder: string = process.cwd()): string | null {
  try {
    if (/^file:/i.test(file)) return fileURLToPath(file) && new URL(file).href;
    return OPEN_FILE_EXT.test(file) ? pathToFileURL(resolve(folder, file)).href : null;
  } catch {
    return null;
  }
}

/** The web addresses and files to open from an argument list. The first entry is the program itself. */
export function parseOpenTargets(argv: readonly string[], folder?: string): string[] {
  return argv
    .slice(1)
    .filter((entry) => entry && !entry.startsWith('-'))
    .map((entry) => (/^https?:\/\//i.test(entry) ? entry : openFileUrl(entry, folder)))
    .filter((target) => target !== null);
}

export const isBackgroundLaunch = (argv: readonly string[]): boolean => argv.includes(BACKGROUND_FLAG);
