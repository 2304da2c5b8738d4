// Whether the build is up to date, judged by file names, sizes, and times: takes a few milliseconds on each start.
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './setup.mjs';

export const stamp = join(root, 'dist/stamp');
const inputs = [
  'src/chrome',
  'src/guest',
  'src/shared',
  'src/main',
  'src/platform',
  'src/windows',
  'scripts/build.ts',
  'scripts/icon.ts',
  'package-lock.json',
];

/** The program for projects uses the same pages, and is built when it is first started. */
export const projectStamp = join(root, 'dist/project-stamp');
export const projectInputs = [...inputs, 'src/project'];

export const needsBuild = (note = stamp, paths = inputs) => {
  try {
    return readFileSync(note, 'utf8') !== fingerprint(paths);
  } catch {
    return true;
  }
};

/** A hash that changes with any of the project's files and folders, except tests. */
export function fingerprint(paths = inputs) {
  const hash = createHash('sha256');
  const add = (path) => {
    const info = statSync(join(root, path), { throwIfNoEntry: false });
    if (info?.isDirectory()) for (const name of readdirSync(join(root, path)).sort()) add(`${path}/${name}`);
    else if (info && !/\.test\.tsx?$/.test(path)) hash.update(`${path} ${info.size} ${info.mtimeMs}\n`);
  };
  paths.forEach(add);
  return hash.digest('hex');
}
