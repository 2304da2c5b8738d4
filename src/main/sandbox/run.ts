/** Short programs of the system whose output is wanted as a whole. */
import type { StdioOptions } from 'node:child_process';
import { text } from 'node:stream/consumers';
import { startChild } from '../base/children.ts';

export type Ran = { code: number | string; stdout: string; stderr: string };

const LIMIT_MS = 60_000;

export type RunOptions = {
  limitMs?: number;
  /** Open file descriptors to pass to the program, starting at 3. */
  hand?: readonly number[];
  /** The program's entire standard input. */
  input?: string;
  /** The program's environment variables, replacing ours. */
  env?: Readonly<Record<string, string>>;
  /** Detaches the program from our terminal, where some tools ask for a password instead of reading their input. */
  isAlone?: boolean;
};
/** Runs a program. Tests pass a simulated system to try the code for other systems. */
export type Run = (argv: readonly string[], options?: RunOptions) => Promise<Ran>;

/**
 * Without an exit code, `code` is a string: the signal that ended the program, why it could not start, or "?" after a timeout. A program
 * that runs as root then continues, since we can't end it.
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

/** An error message with the output of a failed program. */
export const failure = (what: string, { code, stdout, stderr }: Ran): string => {
  const [errors, output] = [stderr, stdout].map((said) => JSON.stringify(said.trim()));
  return `${what} (code=${code}) stderr=${errors} stdout=${output}`;
};
