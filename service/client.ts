/** Which names this machine serves itself, for the main process and its engine. */
import { readFileSync } from 'node:fs';
import type { LocalHost } from '../src/shared/local-hosts.ts';

export type LocalHosts = { hosts: LocalHost[]; close(): Promise<void> };

/**
 * Starts the local service when no other one is configured; it ends with this process. In a development build the file that
 * QUIB_LOCAL_HOSTS names lists hosts that are served already: test sites, or a service that a test watches.
 */
export async function openLocalHosts({ serviceOrigin, file, env, development }: {
  serviceOrigin: string;
  /** Where the service keeps its keys and accounts. */
  file: string;
  env: Record<string, string | undefined>;
  development: boolean;
}): Promise<LocalHosts> {
  const listed = development && env.QUIB_LOCAL_HOSTS ? JSON.parse(readFileSync(env.QUIB_LOCAL_HOSTS, 'utf8')) as LocalHost[] : [];
  const name = new URL(serviceOrigin).hostname;
  if (env.QUIB_SERVICE_ORIGIN || listed.some((host) => host.name === name)) return { hosts: listed, close: async () => {} };
  const { startService } = await import('./service.ts');
  const service = await startService({ name, file });
  return { hosts: [...listed, service.host], close: service.close };
}
