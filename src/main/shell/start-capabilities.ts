import { log } from '../base/ulog.ts';
import type { Capability, Program } from './capability.ts';
import type { Shell } from './context.ts';
import { perShell } from './kept.ts';

export const notStarted = perShell(() => new Set<Capability>());

/** A capability that no other depends on may fail: the browser logs the error and starts without it. */
export async function startCapabilities(shell: Shell, program: Program): Promise<DisposableStack> {
  const ends = new DisposableStack();
  for (const capability of shell.capabilities) {
    try {
      const end = await capability.start?.(shell, program);
      if (end) ends.defer(end);
    } catch (error) {
      notStarted.of(shell).add(capability);
      log(`${capability.name} could not start:`, (error as Error).message);
      console.error(error);
    }
  }
  void shell.identities.default; // opens the first account, even if no window will
  ends.defer(() => shell.identities.end());
  return ends;
}
