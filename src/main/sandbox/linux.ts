/** What is run on Linux: command lines and scripts, made here and started elsewhere. */
import { RUN_MARK } from '../base/watchdog.ts';
import { projectEnv, shellQuote } from './model.ts';

const SUDO = '/usr/bin/sudo';
/** All variables of a program travel in this one, since those on a command line can be read by everybody. */
const CARRIER = 'QUIB_ENV';
/** Tells the processes of one start from those of the next, whatever sessions they make for themselves. */
const MARK = RUN_MARK;

const BEGIN = `eval "$${CARRIER}"; unset ${CARRIER} SUDO_COMMAND SUDO_USER SUDO_UID SUDO_GID MAIL; exec "$@"`;

/** Until nothing is left of it, or once for a polite signal. One that has just been started may not have its mark yet. */
const KILL = `
tries=0
while [ $tries -lt 250 ]; do
  pids=$(grep -lzxF "$1" /proc/[0-9]*/environ 2>/dev/null | cut -d/ -f3)
  if [ -n "$pids" ]; then
    kill -s "$2" $pids 2>/dev/null
    [ "$2" = KILL ] || exit 0
  elif ! [ -e "/proc/$3" ]; then
    exit 0
  fi
  tries=$((tries + 1))
  sleep 0.02
done`;

export const sudoersPathFor = (account: string): string => `/etc/sudoers.d/${account}`;

/** Never asks for a password: without the entry it fails. */
export const asAccount = (account: string, ...argv: string[]): string[] => [SUDO, '-n', '-u', account, '--', ...argv];

export const killLine = (account: string, mark: string, pid: number, signal: string): string[] =>
  asAccount(account, '/bin/sh', '-c', KILL, 'sh', `${MARK}=${mark}`, signal.replace(/^SIG/, ''), String(pid));

export type Confined = { argv: string[]; env: Record<string, string> };

/** `env` is what the program sees besides the project's own folders and the account's name. */
export function wrap(
  { account, folder, mark, identity }: { account: string; folder: string; mark: string; identity: string },
  argv: readonly string[],
  env: Readonly<Record<string, string | undefined>>,
): Confined {
  const all = { SHELL: '/bin/sh', ...env, ...projectEnv(folder), [MARK]: mark };
  const lines = Object.entries(all).flatMap(([name, value]) => {
    if (value === undefined) return [];
    if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(name)) throw new Error(`A variable cannot be called ${JSON.stringify(name)}`);
    return [`export ${name}=${shellQuote(value)}`];
  });
  return {
    argv: [SUDO, '-n', `--preserve-env=${CARRIER}`, '-u', account, '--', '/bin/sh', '-c', BEGIN, 'sh', ...argv],
    env: { [CARRIER]: [...lines, homeScript(identity)].join('\n') },
  };
}

/**
 * Made by the account itself: what the user writes into a folder that it can change could land elsewhere. Git works in a repository of
 * somebody else's only when a file in the home folder allows it.
 */
const homeScript = (identity: string): string => `if ! [ -e "$HOME/.gitconfig" ]; then
  mkdir -p "$HOME" "$TMPDIR"
  printf %s ${shellQuote(`${identity}[safe]\n\tdirectory = *\n`)} > "$HOME/.gitconfig"
  [ -e "$HOME/../.gitignore" ] || echo '*' > "$HOME/../.gitignore"
fi 2>/dev/null`;

/** Runs as root. A broken entry would disable sudo for everybody, so it is checked before it is put in its place. */
export function initializeScript({
  account,
  uid,
  passages,
}: {
  account: string;
  uid: number;
  passages: readonly string[];
}): string {
  return [
    'set -e',
    ...refuseOfOthers(account, uid),
    `if ! /usr/bin/getent passwd ${shellQuote(account)} >/dev/null 2>&1; then`,
    `  /usr/sbin/useradd -r -M -d /nonexistent -s /usr/sbin/nologin ${shellQuote(account)}`,
    'fi',
    'staged=$(mktemp /etc/sudoers.d/.qvt.XXXXXX)', // sudo reads no file with a dot in its name
    `trap 'rm -f "$staged"' EXIT`,
    `cat > "$staged" <<'EOF_SUDOERS'`,
    `#${uid} ALL=(${account}) NOPASSWD: ALL`,
    'EOF_SUDOERS',
    '/usr/sbin/visudo -cf "$staged"',
    'chown root:root "$staged"',
    'chmod 0440 "$staged"',
    `mv -f "$staged" ${shellQuote(sudoersPathFor(account))}`,
    ...passages.map((path) => `setfacl -m ${shellQuote(`u:${account}:--x`)} -- ${shellQuote(path)}`),
    'echo ok',
  ].join('\n');
}

/**
 * Runs as root. An account with a running process cannot be removed, and the next one gets its number: whatever it owned goes to the
 * user before, and the entry goes last, so that all of it can be repeated.
 */
export function teardownScript({
  account,
  uid,
  folder,
  passages,
}: {
  account: string;
  uid: number;
  folder: string;
  passages: readonly string[];
}): string {
  const name = shellQuote(account);
  return [
    'set -e',
    ...refuseOfOthers(account, uid),
    `if /usr/bin/getent passwd ${name} >/dev/null 2>&1; then`,
    `  end() { ${asAccount(account, '/bin/kill', '-KILL', '--', '-1').map(shellQuote).join(' ')} 2>/dev/null || :; }`,
    '  end',
    `  if [ -d ${shellQuote(folder)} ]; then chown -RhP --from=${name} ${uid}:$(id -g ${uid}) -- ${shellQuote(folder)}; fi`,
    `  find /tmp /var/tmp /dev/shm -xdev -user ${name} -delete 2>/dev/null || :`,
    ...passages.map((path) => `  setfacl -x ${shellQuote(`u:${account}`)} -- ${shellQuote(path)} || :`),
    '  tries=0',
    `  until /usr/sbin/userdel ${name}; do`,
    '    tries=$((tries + 1)); [ $tries -lt 20 ]; end; sleep 0.1',
    '  done',
    'fi',
    `rm -f ${shellQuote(sudoersPathFor(account))}`,
    'echo ok',
  ].join('\n');
}

/** Two users of one computer may both call a project "app". */
function refuseOfOthers(account: string, uid: number): string[] {
  const entry = shellQuote(sudoersPathFor(account));
  return [
    `if [ -e ${entry} ] && ! grep -q ${shellQuote(`^#${uid} `)} ${entry}; then`,
    `  echo ${shellQuote(`${account} belongs to another user of this computer`)} >&2`,
    '  exit 1',
    'fi',
  ];
}
