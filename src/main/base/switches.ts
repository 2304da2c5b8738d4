/** The switches on our command line. */

export const BACKGROUND_FLAG = '--background';

/** The value of the first "--<name>=" argument, or null. */
export function switchValue(argv: readonly string[], name: 'url' | 'open' | 'capture'): string | null {
  const prefix = `--${name}=`;
  return argv.find((entry) => entry.startsWith(prefix))?.slice(prefix.length) ?? null;
}
