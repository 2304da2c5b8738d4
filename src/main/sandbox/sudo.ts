/**
 * Programs of another account, started with "sudo", on Linux and macOS. An entry in the sudoers files lets the user do this without a
 * password.
 */
import { RUN_MARK } from '../base/watchdog.ts';
import { projectEnv, shellQuote } from './model.ts';

const SUDO = '/usr/bin/sudo';
/** Carries all of a program's variables, because anyone can read those on a command line. */
const CARRIER = 'QUIB_ENV';

const begin = (before: string): string =>
  `${before}eval "$${CARRIER}"; unset ${CARRIER} SUDO_COMMAND SUDO_USER SUDO_UID SUDO_GID MAIL; exec "$@"`;

export const sudoersPathFor = (account: string): string => `/etc/sudoers.d/${account}`;

/** The command line that runs a program as the account. Never asks for a password: it fails if our sudoers entry is missing. */
export const asAccount = (account: string, ...argv: string[]): string[] => [SUDO, '-n', '-u', account, '--', ...argv];

/** Ends all processes of the account. */
export const endAllLine = (account: string): string[] => asAccount(account, '/bin/kill', '-KILL', '--', '-1');

/** What is specific to one start of a program. */
export type Start = {
  /** Distinguishes the processes of this start from those of other starts, whatever sessions they create. */
  mark: string;
  /** The Git config for an account without one. */
  gitConfig: string;
};
export type Confined = { argv: string[]; env: Record<string, string> };

/** `env`: the program's variables, apart from the project's folders and the account's name. `before`: what its shell does first. */
export function wrap(
  { account, folder, mark, gitConfig }: Start & { account: string; folder: string },
  argv: readonly string[],
  env: Readonly<Record<string, string | undefined>>,
  before = '',
): Confined {
  const all = { SHELL: '/bin/sh', SHLVL: '1', ...env, ...projectEnv(folder), [RUN_MARK]: mark };
  const lines = Object.entries(all).flatMap(([name, value]) => {
    if (value === undefined) return [];
    if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(name)) throw new Error(`${JSON.stringify(name)} is not a valid variable name`);
    return [`export ${name}=${shellQuote(value)}`];
  });
  const shell = ['/bin/sh', '-c', begin(before), 'sh'];
  return {
    argv: [SUDO, '-n', `--preserve-env=${CARRIER}`, '-u', account, '--', ...shell, ...argv],
    env: { [CARRIER]: [...lines, homeScript(gitConfig)].join('\n') },
  };
}

/** The account creates its own config file: if the user wrote into a folder that the account controls, a symlink could redirect it. */
const homeScript = (gitConfig: string): string => `if ! [ -e "$HOME/.gitconfig" ]; then
  mkdir -p "$HOME" "$TMPDIR"
  printf %s ${shellQuote(gitConfig)} > "$HOME/.gitconfig"
  [ -e "$HOME/../.gitignore" ] || echo '*' > "$HOME/../.gitignore"
fi 2>/dev/null`;

/** Lines for scripts that run as root. A broken entry would disable sudo for everyone, so it is checked before it is installed. */
export const sudoersLines = (account: string, uid: number, group: 'root' | 'wheel'): string[] => [
  'staged=$(mktemp /etc/sudoers.d/.qvt.XXXXXX)', // sudo ignores files with a dot in their name
  `trap 'rm -f "$staged"' EXIT`,
  `cat > "$staged" <<'EOF_SUDOERS'`,
  `#${uid} ALL=(${account}) NOPASSWD: ALL`,
  'EOF_SUDOERS',
  '/usr/sbin/visudo -cf "$staged"',
  `chown root:${group} "$staged"`,
  'chmod 0440 "$staged"',
  `mv -f "$staged" ${shellQuote(sudoersPathFor(account))}`,
];

/**
 * Lines for scripts that run as root. They stop if the account belongs to another user of this computer, who may also have a project called
 * "app".
 */
export function refuseOfOthers(account: string, uid: number): string[] {
  const entry = shellQuote(sudoersPathFor(account));
  return [
    `if [ -e ${entry} ] && ! grep -q ${shellQuote(`^#${uid} `)} ${entry}; then`,
    `  echo ${shellQuote(`${account} belongs to another user of this computer`)} >&2`,
    '  exit 1',
    'fi',
  ];
}
