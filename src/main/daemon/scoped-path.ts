/** Where a path really leads, whatever links, dots, and spellings it contains. */
import { readlink, realpath } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { homePath } from '../base/paths.ts';

const MOST_LINKS = 40;

/**
 * Resolves every link, even a dangling one, since writing there would create its target. With `itself`, the last part is not resolved:
 * removing or renaming affects the link.
 */
export async function realTarget(path: string, { itself = false } = {}, links = { left: MOST_LINKS }): Promise<string> {
  const whole = resolve(path);
  const parent = dirname(whole);
  if (parent === whole) return whole;
  if (!itself) {
    const found = await realpath(whole).catch(() => null);
    if (found !== null) return found;
  }
  const place = join(await realTarget(parent, {}, links), whole.slice(parent.length).replace(/^[/\\]+/, ''));
  if (itself) return place;
  const end = await readlink(place).catch(() => null);
  if (end === null) return place;
  if (links.left-- === 0) throw new Error(`Too many links: ${path}`);
  return realTarget(resolve(dirname(place), end), {}, links);
}

/** A leading "~" is this user's home folder, never another user's. */
export function expandTilde(path: string, home = homePath()): string {
  if (path === '~') return home;
  return path.startsWith('~/') ? join(home, path.slice(2)) : path;
}
