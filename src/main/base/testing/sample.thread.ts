/** For tests of threads: leaves a temporary file, and then ends or runs on. */
import { existsSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export function run({ ends }: { ends: boolean }): { wrote: boolean } {
  const file = join(tmpdir(), 'left');
  writeFileSync(file, 'private');
  while (!ends);
  return { wrote: existsSync(file) };
}
