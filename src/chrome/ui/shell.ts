import type { VantleCommand } from '../../shared/bridge/vantle-commands.ts';

/** The answer, or null when the main process refused, failed or is not there. For acting without reading the answer use `tell`. */
export async function ask<T>(command: VantleCommand, args?: unknown): Promise<T | null> {
  try {
    return ((await vantle.invoke(command, args)) ?? null) as T | null;
  } catch {
    return null;
  }
}
