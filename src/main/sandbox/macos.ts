/**
 * What would be run on macOS: command lines, scripts and entries of access lists. Nobody has tried them on such a machine, so nothing
 * uses them yet.
 */
import { type SandboxMode, shellQuote, usernameFor } from './model.ts';

const SUDO = '/usr/bin/sudo';
const CHMOD = '/bin/chmod';
/** Also to make files and to touch those of the other; what is made later inherits it. */
const EVERYTHING =
  'read,write,writeattr,writeextattr,execute,delete,add_file,add_subdirectory,file_inherit,directory_inherit,delete_child,append';

export const editAcl = (user: string): string => `user:${user} allow ${EVERYTHING}`;
export const ancestorSearchAcl = (user: string): string => `user:${user} allow execute`;
export const toolAcl = (user: string): string => `user:${user} allow read,execute`;

/** "+a" adds a second entry beside an equal one, so the tree is cleared first, and a passage is taken away before it is given. */
export const grantLines = (account: string, user: string, folder: string): string[][] => [
  [CHMOD, '-RN', folder],
  [CHMOD, '-R', '+a', editAcl(account), folder],
  [CHMOD, '-R', '+a', editAcl(user), folder],
];
export const passageLines = (account: string, folder: string): string[][] =>
  ['-a', '+a'].map((change) => [CHMOD, change, ancestorSearchAcl(account), folder]);

/** The creation mask lets the group change what the account makes: the user is in it. Variables travel by name alone. */
export function spawnLine(
  projectId: string,
  mode: SandboxMode,
  names: readonly string[],
  argv: readonly string[],
): string[] {
  if (mode === 'yolo') return [...argv];
  const account = usernameFor(projectId, 'darwin');
  const kept = names.length > 0 ? [`--preserve-env=${names.join()}`] : [];
  return [SUDO, '-n', ...kept, '-u', account, '--', '/bin/sh', '-c', 'umask 002 && exec "$@"', 'sh', ...argv];
}

export function killLine(projectId: string, mode: SandboxMode, pid: number, signal: string): string[] | null {
  if (mode === 'yolo') return null;
  return [
    SUDO,
    '-n',
    '-u',
    usernameFor(projectId, 'darwin'),
    '--',
    '/bin/kill',
    '-s',
    signal.replace(/^SIG/, ''),
    '--',
    `-${pid}`,
  ];
}

/** The system's own box asks for the password, and shows the reason. It knows no shell quotes. */
export const elevateLine = (reason: string, script: string): string[] => [
  '/usr/bin/osascript',
  '-e',
  `do shell script ${appleScriptQuote(script)} with prompt ${appleScriptQuote(`quib-vantle: ${reason}`)} with administrator privileges`,
];

export const appleScriptQuote = (text: string): string => `"${text.replaceAll(/["\\]/g, '\\$&')}"`;

export function teardownScript(projectId: string): string {
  const account = usernameFor(projectId, 'darwin');
  return [
    'set -e',
    `if /usr/bin/id -u ${shellQuote(account)} >/dev/null 2>&1; then`,
    `  /usr/sbin/sysadminctl -deleteUser ${shellQuote(account)}`,
    'fi',
    `/bin/rm -f ${shellQuote(`/etc/sudoers.d/${account}`)}`,
    'echo ok',
  ].join('\n');
}

/** Of "dscl . list /Users". */
export const projectsIn = (listing: string): string[] =>
  listing.split(/\r?\n/).flatMap((line) => (line.trim().startsWith('qvt-') ? [line.trim().slice(4)] : []));
