/** Moves things to the trash, laid out as Linux desktops share it: they can be seen and put back in every file manager. */
import { execFile } from 'node:child_process';
import { lstat, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, relative } from 'node:path';
import { promisify } from 'node:util';

/** `place`: another path to the same file, which nobody can redirect in the meantime. */
export async function moveToTrash(
  path: string,
  { place = path, platform = process.platform, env = process.env as Record<string, string | undefined> } = {},
): Promise<void> {
  const { dev } = await lstat(place);
  if (platform === 'darwin') {
    const script = 'on run {path}\ntell application "Finder" to delete POSIX file path\nend run';
    return void (await promisify(execFile)('osascript', ['-e', script, path]));
  }
  if (platform === 'win32') throw new Error('Moving files to the trash is not supported on this system yet.');
  const home = join(env.XDG_DATA_HOME || join(env.HOME || homedir(), '.local/share'), 'Trash');
  try {
    await moveInto(home, place, path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    // Each disk has its own trash, which stores paths relative to the disk's root.
    const top = await topOfDisk(path, dev);
    await moveInto(join(top, `.Trash-${process.getuid?.() ?? 0}`), place, relative(top, path));
  }
}

async function moveInto(trash: string, place: string, path: string): Promise<void> {
  await mkdir(join(trash, 'files'), { recursive: true, mode: 0o700 });
  await mkdir(join(trash, 'info'), { recursive: true, mode: 0o700 });
  const date = new Date(Date.now() - new Date().getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  const note = `[Trash Info]\nPath=${path.split('/').map(encodeURIComponent).join('/')}\nDeletionDate=${date}\n`;
  for (let number = 1; ; number++) {
    const name = number === 1 ? basename(path) : `${basename(path)}.${number}`;
    const info = join(trash, 'info', `${name}.trashinfo`);
    try {
      await writeFile(info, note, { flag: 'wx', mode: 0o600 }); // reserves the name, so that nothing is replaced
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue;
      throw error;
    }
    try {
      return await rename(place, join(trash, 'files', name));
    } catch (error) {
      await rm(info, { force: true });
      throw error;
    }
  }
}

async function topOfDisk(path: string, dev: number): Promise<string> {
  let top = dirname(path);
  while (dirname(top) !== top && (await lstat(dirname(top))).dev === dev) top = dirname(top);
  return top;
}
