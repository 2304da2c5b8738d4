/**
 * Folders that tests begin with a copy of, since making them takes longer than most tests. They are made once for each version of
 * the engine and of the sources that they depend on.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('../../../..', import.meta.url));
const OLD_MS = 24 * 60 * 60 * 1000;
const ENGINE = ['/usr/lib/chromium/chromium', '/usr/bin/chromium'];

/** `from`: files and folders of the project. `make` fills the folder it receives. */
export async function keptFolder(
  name: string,
  from: string[],
  make: (folder: string) => Promise<void>,
): Promise<string> {
  // The build's own check for changed sources, which this folder can't import statically.
  const { fingerprint } = (await import(new URL('scripts/sources.mjs', `file://${root}`).href)) as {
    fingerprint(paths: string[]): string;
  };
  const engine = ENGINE.map((path) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0).join('-');
  const kept = join(root, '.cache/e2e', `${name}-${fingerprint(from).slice(0, 12)}-${engine}`);
  if (existsSync(kept)) return kept;
  const folder = dirname(kept);
  const aside = `${kept}.${process.pid}`;
  mkdirSync(aside, { recursive: true });
  await make(aside);
  try {
    renameSync(aside, kept);
  } catch {
    rmSync(aside, { recursive: true, force: true }); // another worker was faster
  }
  for (const other of readdirSync(folder).filter((one) => one.startsWith(`${name}-`))) {
    const changed = statSync(join(folder, other), { throwIfNoEntry: false })?.mtimeMs ?? 0;
    if (Date.now() - changed > OLD_MS) rmSync(join(folder, other), { recursive: true, force: true });
  }
  return kept;
}

/** Leaves out what belongs to the run of one engine. */
export function copyEngineProfile(from: string, to: string): void {
  cpSync(from, to, {
    recursive: true,
    filter: (path) => !/\/(Singleton\w+|DevToolsActivePort|desktop-config)$/.test(path),
  });
}
