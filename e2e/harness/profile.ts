/**
 * A profile in which the engine has already taken in the chrome page. That step takes a good part of a first start, so tests
 * begin with a copy, made once for each version of the engine and of the step.
 */
import { createHash } from 'node:crypto';
import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';

const root = join(import.meta.dirname, '../..');

export async function copyProfile(to: string, make: (keep: (folder: string) => void) => Promise<void>): Promise<void> {
  const kept = join(root, '.cache/e2e', `profile-${fingerprint()}`);
  if (!existsSync(kept)) {
    const aside = `${kept}.${process.pid}`;
    mkdirSync(dirname(kept), { recursive: true });
    await make((made) =>
      cpSync(made, aside, {
        recursive: true,
        filter: (path) => !/\/(Singleton\w+|DevToolsActivePort|desktop-config)$/.test(path),
      }),
    );
    try {
      renameSync(aside, kept);
    } catch {
      rmSync(aside, { recursive: true, force: true }); // another worker was faster
    }
  }
  cpSync(kept, to, { recursive: true });
}

function fingerprint(): string {
  const hash = createHash('sha256');
  for (const name of [
    'src/platform/chromium/app-install.ts',
    'src/platform/chromium/app-server.ts',
    'scripts/build.ts',
  ])
    hash.update(readFileSync(join(root, name)));
  for (const program of ['/usr/lib/chromium/chromium', '/usr/bin/chromium']) {
    const { size, mtimeMs } = statSync(program, { throwIfNoEntry: false }) ?? {};
    hash.update(`${size} ${mtimeMs}`);
  }
  return hash.digest('hex').slice(0, 12);
}
