/** Where the engine keeps a partition (seen in Chromium 156): a folder in that of each app, which here is one. */
import { createHash } from 'node:crypto';
import { existsSync, readdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';

/** Whether a page has ever been in it. */
export const hasPartitionFiles = (profile: string, partition: string): boolean =>
  foldersOf(profile, partition).some((folder) => existsSync(folder));

/** Clearing alone leaves what was stored in the engine's journals until they are written anew. */
export async function removePartitionFiles(profile: string, partition: string): Promise<void> {
  for (const folder of foldersOf(profile, partition)) await rm(folder, { recursive: true, force: true, maxRetries: 3 });
}

function foldersOf(profile: string, partition: string): string[] {
  const apps = join(profile, 'Default/Storage/ext');
  const name = createHash('sha256')
    .update(partition.replace(/^persist:/, ''))
    .digest('hex')
    .slice(0, 12)
    .toUpperCase();
  return existsSync(apps) ? readdirSync(apps).map((app) => join(apps, app, name)) : [];
}
