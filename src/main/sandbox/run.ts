/** Short programs of the system whose output is wanted as a whole. */
import type { StdioOptions } from 'node:child_process';
import { text } from 'node:stream/consumers';
import { startChild } from '../base/children.ts';

export type Ran = { code: number | string; stdout: string; stderr: string };

const LIMIT_MS = 60_000;

export type RunOptions = {
  limitMs?: number;
  /** Open files that the program gets, from the number 3 on. */
  hand?: readonly number[];
  /** The whole input of the program. */
  input?: string;
  /** The program's variables, in place of our own environment. */
  env?: Readonly<Record<string, string>>;
  /** Keeps the program from our terminal, where some tools ask for a password instead of reading their input. */
  isAlone?: boolean;
};
/** Runs a program. Tests hand in a pretended system, to try the code for other systems. */
export type Run = (argv: readonly string[], options?: RunOptions) => Promise<Ran>;

/**
 * `code` is a word when there is no number: the signal that ended the program, or why it could not start; "?" after the time limit. A
 * program that runs as root goes on then, since we cannot end it.
 */
export async function run(
  [command = '', ...args]: readonly string[],
  { limitMs = LIMIT_MS, hand = [], input, env, isAlone = false }: RunOptions = {},
): Promise<Ran> {
  const stdio: StdioOptions = [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe', ...hand];
  const how = { label: `sandbox:${command}`, limitMs, stdio, cwd: '/', detached: isAlone };
  const child = startChild(command, args, { ...how, ...(env && { env, replaceEnv: true }) });
  child.stdin?.end(input);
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

export async function succeeds(argv: readonly string[], by: Run = run): Promise<boolean> {
  return (await by(argv, { limitMs: 10_000 })).code === 0;
}

/** What a program that failed has said, for those who must find out why. */
export const failure = (what: string, { code, stdout, stderr }: Ran): string => {
  const [errors, output] = [stderr, stdout].map((said) => JSON.stringify(said.trim()));
  return `${what} (code=${code}) stderr=${errors} stdout=${output}`;
};
