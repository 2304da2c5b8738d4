/**
 * Moves finished files to their folders: completely or not at all, and never over another file. Until then, a file waits in a folder of
 * ours. What a browser that was killed could not finish, its next start does.
 */
import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { copyFile, link, mkdir, open, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join, parse } from 'node:path';

type IsTaken = (path: string) => boolean;
/** `part` is the name of an incomplete copy, so that it can't be mistaken for the file. */
type Order = { places: string[]; part: string };

/**
 * Moves the file to the first of the places whose folder accepts it, renamed to "name (1).txt" and so on if the name is taken, and returns
 * its new path. `desk` is the folder where the file waits, on the disk where it already is.
 */
export async function placeFile(
  file: string,
  places: string[],
  desk: string,
  isTaken: IsTaken = () => false,
): Promise<string> {
  const mine = join(desk, randomUUID());
  const order: Order = { places, part: `${basename(mine)}.part` };
  await mkdir(desk, { recursive: true, mode: 0o700 });
  await writeFile(`${mine}.json`, JSON.stringify(order), { mode: 0o600 });
  await rename(file, mine);
  return carryOut(mine, order, isTaken);
}

/** Moves files to their places that an earlier run could not move. */
export async function placeLeftFiles(desk: string): Promise<void> {
  for (const name of await readdir(desk).catch(() => [])) {
    if (!name.endsWith('.json')) continue;
    const note = join(desk, name);
    const mine = note.slice(0, -'.json'.length);
    try {
      const order = JSON.parse(await readFile(note, 'utf8')) as Order;
      for (const place of order.places) await rm(join(dirname(place), order.part), { force: true });
      if (await stat(mine).catch(() => null)) await carryOut(mine, order);
      else await rm(note);
    } catch (error) {
      console.warn('[downloads] could not move a finished file yet:', error);
    }
  }
}

async function carryOut(mine: string, { places, part }: Order, isTaken: IsTaken = () => false): Promise<string> {
  let failure: unknown;
  for (const place of places) {
    try {
      const path = await move(mine, place, part, isTaken);
      await rm(`${mine}.json`, { force: true });
      return path;
    } catch (error) {
      failure ??= error;
    }
  }
  throw failure;
}

async function move(file: string, wanted: string, part: string, isTaken: IsTaken): Promise<string> {
  const { dir } = parse(wanted);
  await mkdir(dir, { recursive: true });
  try {
    return await moveToFreeName(file, wanted, isTaken);
  } catch (error) {
    if (codeOf(error) !== 'EXDEV') throw error;
  }
  const copy = join(dir, part); // on another disk
  try {
    await copyFile(file, copy, constants.COPYFILE_EXCL);
    const path = await moveToFreeName(copy, wanted, isTaken);
    await rm(file);
    return path;
  } finally {
    await rm(copy, { force: true });
  }
}

async function moveToFreeName(file: string, wanted: string, isTaken: IsTaken): Promise<string> {
  const { dir, name, ext } = parse(wanted);
  for (let number = 0; ; number++) {
    const path = number ? join(dir, `${name} (${number})${ext}`) : wanted;
    if (!isTaken(path) && (await moves(file, path))) return path;
  }
}

/** False if the file exists. Another program may create it at any moment, so the check is left to the system. */
async function moves(file: string, path: string): Promise<boolean> {
  try {
    await link(file, path); // unlike a rename, a link never replaces a file
    await rm(file);
    return true;
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    if (codeOf(error) === 'EXDEV') throw error;
  }
  // Some disks don't support links. There, an empty file of ours reserves the name for a moment.
  try {
    await (await open(path, 'wx')).close();
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    throw error;
  }
  try {
    await rename(file, path);
    return true;
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  }
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;
