/**
 * Where the engine keeps a partition (seen in Chromium 156): a folder in that of each app, which here is one. Loaded before the
 * engine starts, so what Node takes long to load comes when it is used.
 */
import { existsSync, promises, readdirSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';

/** Whether the partition has ever had a page. */
export const hasPartitionFiles = (profile: string, partition: string): boolean =>
  foldersOf(profile, partition).length > 0;

/** Clearing alone leaves the data in the engine's journals until they are rewritten. */
export async function removePartitionFiles(profile: string, partition: string): Promise<void> {
  for (const folder of foldersOf(profile, partition))
    await promises.rm(folder, { recursive: true, force: true, maxRetries: 3 });
}

/** Deletes what the engine would load or compute again. Only while it is not running. */
export function removeCaches(profile: string): void {
  const folders = [profile, join(profile, 'Default'), ...allPartitions(profile)];
  for (const folder of folders.filter((path) => existsSync(path)))
    for (const name of readdirSync(folder))
      if (/Cache$/.test(name)) rmSync(join(folder, name), { recursive: true, force: true });
}

export function foldersOf(profile: string, partition: string): string[] {
  const name = process
    .getBuiltinModule('node:crypto')
    .createHash('sha256')
    .update(partition.replace(/^persist:/, ''))
    .digest('hex')
    .slice(0, 12)
    .toUpperCase();
  return allPartitions(profile).filter((folder) => basename(folder) === name);
}

export const allPartitions = (profile: string): string[] => partitionFolders(join(profile, EXTENSIONS));

const EXTENSIONS = 'Default/Storage/ext';

/** App names are stored there in Base64, whose slashes create nested folders. */
function partitionFolders(folder: string): string[] {
  const folders = existsSync(folder) ? readdirSync(folder, { withFileTypes: true }) : [];
  return folders
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => [name, join(folder, name)] as const)
    .flatMap(([name, path]) => (/^(def|[0-9A-F]{12})$/.test(name) ? [path] : partitionFolders(path)));
}
