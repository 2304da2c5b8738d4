// Tells whether what was built still fits its sources, from names, sizes and times: a few milliseconds at each start.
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

/** The program for projects stands on the same pages, and is built when somebody starts it. */
export const projectStamp = join(root, 'dist/project-stamp');
export const projectInputs = [...inputs, 'src/project'];

export const needsBuild = (note = stamp, paths = inputs) => {
  try {
    return readFileSync(note, 'utf8') !== fingerprint(paths);
  } catch {
    return true;
  }
};

/** A mark of the project's files and folders, which changes with any of them. Tests are left out. */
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
