/** The extra modules that the engine loads, by their ids, if the system has brought some. */
import { readFile, readlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';

const FILMS = 'oimompecagnajdejgnnjijobebaeigek';

/** `pid` is the engine's first process, whose program reveals the folder: the one we started may be a wrapper. */
export async function componentsOf(pid: number): Promise<Record<string, { title: string; version: string }>> {
  const program = await readlink(`/proc/${pid}/exe`).catch(() => '');
  const manifest = await readFile(join(dirname(program), 'WidevineCdm/manifest.json'), 'utf8').catch(() => null);
  if (!program || manifest === null) return {};
  const { name, version } = JSON.parse(manifest);
  return { [FILMS]: { title: String(name), version: String(version) } };
}
