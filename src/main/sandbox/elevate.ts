/** Runs a script as root. The system asks the user for the password. */
import { shellQuote } from './model.ts';
import { failure, run } from './run.ts';

/** How long the script may take, including the user's time to answer the prompt. */
const LIMIT_MS = 120_000;

/**
 * `isDone` is called if the script seems to have failed, because it keeps running as root after we stop waiting. `again`: what to do
 * without pkexec.
 */
export async function elevate(
  script: string,
  { isDone, again }: { isDone: () => Promise<boolean>; again: string },
): Promise<void> {
  const shell = ['/bin/sh', '-c', script];
  const isRoot = process.getuid?.() === 0;
  const ran = await run(isRoot ? shell : ['pkexec', ...shell], { limitMs: LIMIT_MS });
  if (ran.code === 0 || (await isDone())) return;
  if (ran.code === 'ENOENT')
    throw new Error(`sandbox/linux: pkexec not installed. ${again}\n\nsudo /bin/sh -c ${shellQuote(script)}`);
  throw new Error(failure('pkexec failed', ran));
}
