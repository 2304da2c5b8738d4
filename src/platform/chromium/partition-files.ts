/** Where the engine keeps a partition (seen in Chromium 156), for partitions that nobody will use again. */
import { createHash } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';

/** Clearing alone leaves what was stored in the engine's journals until they are written anew. */
export async function removePartitionFiles(profile: string, partition: string): Promise<void> {
  const apps = join(profile, 'Default/Storage/ext');
  const name = createHash('sha256').update(partition.replace(/^persist:/, '')).digest('hex').slice(0, 12).toUpperCase();
  for (const app of readdirSync(apps)) await rm(join(apps, app, name), { recursive: true, force: true, maxRetries: 3 });
}
