/** What "gh" and "git" get if their app can act as the user at the code host. */
import type { Caller } from '../calls/index.ts';
import { codeHostAccount, githubAuthEnv } from '../code-host/index.ts';
import type { Shell } from '../shell/index.ts';
import { mayAsk, wasToldNo } from './patience.ts';
import { rights } from './rights.ts';

/** Commands of "gh" that need no sign-in, since they are only about the program itself. */
const KNOWS_BY_ITSELF = /^(-.*|version|help|completion|alias|config)$/;

export async function credentialsFor(
  shell: Shell,
  caller: Caller,
  command: string,
  args: readonly string[],
): Promise<Record<string, string>> {
  if ((command !== 'gh' && command !== 'git') || !rights.of(shell).daemon.gate.holdsGithub(caller.origin)) return {};
  const account = codeHostAccount.of(shell);
  const { codeHost } = shell.settings;
  const needsOne =
    command === 'gh' ? !KNOWS_BY_ITSELF.test(args[0] ?? 'help') : args.some((one) => isAt(codeHost, one));
  let token = account.getToken();
  if (!token && needsOne && mayAsk(caller)) {
    token = await account.ensureToken().catch(() => null); // the program reports that nobody is signed in
    if (!token) wasToldNo(caller);
  }
  return token ? githubAuthEnv(token, codeHost) : {};
}

const isAt = (codeHost: string, argument: string): boolean => URL.parse(argument)?.origin === codeHost;
