/** The command lines and scripts for Linux. They are built here and run elsewhere. */
import { RUN_MARK } from '../base/watchdog.ts';
import { shellQuote } from './model.ts';
import { asAccount, endAllLine, refuseOfOthers, sudoersLines, sudoersPathFor } from './sudo.ts';

/**
 * Sends a signal to all processes with the mark: SIGKILL until none is left, others once. A process that has just started may not have its
 * mark yet.
 */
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

export const killLine = (account: string, mark: string, pid: number, signal: string): string[] =>
  asAccount(account, '/bin/sh', '-c', KILL, 'sh', `${RUN_MARK}=${mark}`, signal.replace(/^SIG/, ''), String(pid));

/** Runs as root. `passages`: folders on the way that only root can open up. */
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
    ...sudoersLines(account, uid, 'root'),
    ...passages.map((path) => `setfacl -m ${shellQuote(`u:${account}:--x`)} -- ${shellQuote(path)}`),
    'echo ok',
  ].join('\n');
}

/**
 * Runs as root. An account with running processes can't be removed, and the next one gets its uid: its files go to the user first, and its
 * sudoers file is deleted last, so that all of this can be repeated.
 */
export function teardownScript({
  account,
  uid,
  folder,
  home,
  passages,
}: {
  account: string;
  uid: number;
  folder: string;
  home: string;
  passages: readonly string[];
}): string {
  const name = shellQuote(account);
  const temporary = '/tmp /var/tmp /dev/shm';
  return [
    'set -e',
    ...refuseOfOthers(account, uid),
    `if /usr/bin/getent passwd ${name} >/dev/null 2>&1; then`,
    `  end() { ${endAllLine(account).map(shellQuote).join(' ')} 2>/dev/null || :; }`,
    '  end',
    `  owner=${uid}:$(id -g ${uid})`,
    `  if [ -d ${shellQuote(folder)} ]; then`,
    `    chown -RhP --from=${name} $owner -- ${shellQuote(folder)}`,
    `    find ${temporary} -xdev -user ${name} -delete 2>/dev/null || :`,
    '  else', // the folder may have been moved anywhere, with the work in it
    `    find ${shellQuote(home)} ${temporary} -xdev -user ${name} -exec chown -h $owner {} + 2>/dev/null || :`,
    '  fi',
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
