/** The filter lists that people use, for measuring alone: from a package of the system, which is unpacked beside the builds. */
import { execFileSync } from 'node:child_process';
import { existsSync, globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { compile } from '../../src/main/adblock/engine.ts';

const PACKAGE = 'webext-ublock-origin-chromium';
const folder = join(import.meta.dirname, '../../.cache/filter-lists');

/** The lists in the format that the browser stores. */
export async function compiledLists(): Promise<string> {
  const file = join(folder, 'rules.bin');
  if (existsSync(file)) return file;
  mkdirSync(folder, { recursive: true });
  const run = (program: string, ...args: string[]) => execFileSync(program, args, { cwd: folder, stdio: 'ignore' });
  run('apt-get', 'download', PACKAGE);
  run('dpkg', '-x', globSync('*.deb', { cwd: folder })[0]!, '.');
  const lists = globSync(['**/easylist.txt', '**/easyprivacy.txt'], { cwd: folder });
  if (lists.length !== 2) throw new Error(`The package ${PACKAGE} has no such lists any more.`);
  writeFileSync(file, await compile(lists.map((list) => readFileSync(join(folder, list), 'utf8'))));
  for (const rest of ['usr', ...globSync('*.deb', { cwd: folder })]) rmSync(join(folder, rest), { recursive: true });
  return file;
}
