/** What a command line or the desktop asks us to open. */
import { resolve } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { BACKGROUND_FLAG } from '../base/switches.ts';

const OPEN_FILE_EXT = /\.(?:html?|pdf|md)$/i;

/** The address of a file that we open ourselves, else null. Desktops hand files over by their path or by their address. */
export function openFileUrl(file: string, folder: string = process.cwd()): string | null {
  try {
    if (/^file:/i.test(file)) return fileURLToPath(file) && new URL(file).href;
    return OPEN_FILE_EXT.test(file) ? pathToFileURL(resolve(folder, file)).href : null;
  } catch {
    return null;
  }
}

/** The first web address or file to open in an argument list, whose first entry is the program itself. */
export function parseOpenTarget(argv: readonly string[], folder?: string): string | null {
  for (const entry of argv.slice(1)) {
    if (!entry || entry.startsWith('-')) continue;
    const target = /^https?:\/\//i.test(entry) ? entry : openFileUrl(entry, folder);
    if (target) return target;
  }
  return null;
}

export const isBackgroundLaunch = (argv: readonly string[]): boolean => argv.includes(BACKGROUND_FLAG);
