/** Short programs of the system whose output is wanted as a whole. */
import type { StdioOptions } from 'node:child_process';
import { text } from 'node:stream/consumers';
import { startChild } from '../base/children.ts';

export type Ran = { code: number | string; stdout: string; stderr: string };

const LIMIT_MS = 60_000;

/**
 * `code` is a word where there is no number: the signal that ended it, or why it could not start; "?" after the limit. What runs as root
 * goes on then, since we cannot end it.
 */
export async function run(
  [command = '', ...args]: readonly string[],
  { limitMs = LIMIT_MS, hand = [] }: { limitMs?: number; hand?: readonly number[] } = {},
): Promise<Ran> {
  const stdio: StdioOptions = ['ignore', 'pipe', 'pipe', ...hand];
  const child = startChild(command, args, { label: `sandbox:${command}`, limitMs, stdio, cwd: '/', detached: false });
  const answer = Promise.withResolvers<Ran>();
  const late = setTimeout(() => answer.resolve({ code: '?', stdout: '', stderr: '' }), limitMs + 1000);
  void (async () => {
    const [stdout, stderr, { code, signal, error }] = await Promise.all([
      child.stdout ? text(child.stdout) : '',
      child.stderr ? text(child.stderr) : '',
      child.ended,
    ]);
    const reason = (error as NodeJS.ErrnoException | undefined)?.code;
    answer.resolve({ code: reason ?? code ?? signal ?? '?', stdout, stderr });
  })().catch(answer.reject);
  return answer.promise.finally(() => clearTimeout(late));
}

export async function succeeds(argv: readonly string[]): Promise<boolean> {
  return (await run(argv, { limitMs: 10_000 })).code === 0;
}
