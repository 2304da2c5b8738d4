/** Brings a finished file to its folder: whole or not at all, and never in the place of another one. */
import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { copyFile, link, mkdir, open, rename, rm } from 'node:fs/promises';
import { join, parse } from 'node:path';

type IsTaken = (path: string) => boolean;

/** "name (1).txt" and so on when the place is taken; answers where it lies now. */
export async function placeFile(file: string, wanted: string, isTaken: IsTaken = () => false): Promise<string> {
  const { dir } = parse(wanted);
  await mkdir(dir, { recursive: true });
  try {
    return await moveToFreeName(file, wanted, isTaken);
  } catch (error) {
    if (codeOf(error) !== 'EXDEV') throw error;
  }
  // On another disk. Copying takes its time, and half a copy must not look like the file.
  const part = join(dir, `${randomUUID()}.part`);
  try {
    await copyFile(file, part, constants.COPYFILE_EXCL);
    return await moveToFreeName(part, wanted, isTaken);
  } finally {
    await rm(part, { force: true });
  }
}

async function moveToFreeName(file: string, wanted: string, isTaken: IsTaken): Promise<string> {
  const { dir, name, ext } = parse(wanted);
  for (let number = 0; ; number++) {
    const path = number ? join(dir, `${name} (${number})${ext}`) : wanted;
    if (!isTaken(path) && (await moves(file, path))) return path;
  }
}

/** False when there is something already. Another program may put it there at any moment, so the system decides. */
async function moves(file: string, path: string): Promise<boolean> {
  try {
    await link(file, path); // the one move that never replaces anything
    await rm(file);
    return true;
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    if (codeOf(error) === 'EXDEV') throw error;
  }
  // Some disks know no links. An empty file of ours holds the place for a moment there.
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
