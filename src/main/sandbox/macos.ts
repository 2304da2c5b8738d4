/**
 * Accounts on macOS: created after the system has asked the user, with access to files through entries that new files inherit. Nobody
 * has run this on a Mac yet, so a project only counts as ready once its account has read and written there.
 */
import { constants, existsSync } from 'node:fs';
import { lstat, mkdtemp, open, readdir, rm, stat } from 'node:fs/promises';
import { tmpdir, userInfo } from 'node:os';
import { basename, join } from 'node:path';
import { endAccountWithUs } from '../base/watchdog.ts';
import type { SandboxBackend } from './backend.ts';
import {
  ancestorsOf,
  chunks,
  placesFor,
  projectsAmong,
  randomPassword,
  SANDBOX_USER_PREFIX,
  shellQuote,
  usernameFor,
} from './model.ts';
import type { Project } from './records.ts';
import { failure, type Ran, type Run, run as runHere, succeeds } from './run.ts';
import {
  asAccount,
  type Confined,
  endAllLine,
  refuseOfOthers,
  type Start,
  sudoersLines,
  sudoersPathFor,
  wrap,
} from './sudo.ts';

const CHMOD = '/bin/chmod';
/** All permissions, including creating files and changing those of the other side. New files inherit them. */
const EVERYTHING =
  'read,write,writeattr,writeextattr,execute,delete,add_file,add_subdirectory,file_inherit,directory_inherit,delete_child,append';

export const editAcl = (user: string): string => `user:${user} allow ${EVERYTHING}`;
export const ancestorSearchAcl = (user: string): string => `user:${user} allow execute`;
const toolAcl = (user: string): string => `user:${user} allow read,execute`;
/** The entry for hard-linked files, which other projects may share. */
const sharedAcl = (user: string): string => `user:${user} deny write,writeattr,writeextattr,append`;

/** The entries for siblings of the folders the account uses, which other users can often read, and for anything created there later. */
const besideAcl = (user: string): string => `user:${user} deny read,execute`;
const laterAcl = (user: string): string => `${besideAcl(user)},file_inherit,directory_inherit,only_inherit`;

/** What the tools report for files that the account created. It has access to those anyway. */
const OWN_FILES = /Operation not permitted/;
/** The same for the files of tools, which may include dangling symlinks. */
const OF_TOOLS = /Operation not permitted|No such file or directory/;

/**
 * Ends everything that a start has spawned, whatever process groups it moved to: all descendants, and whatever shares a group with one of
 * them. Here, "ps" takes everything after "=" as one column's title, so each column needs its own "-o".
 */
const KILL = `
pids=$(ps -A -o pid= -o ppid= -o pgid= | awk -v first="$1" '
  { parent[$1] = $2; group[$1] = $3 }
  END {
    found[first] = 1; groups[first] = 1
    do {
      more = 0
      for (pid in parent)
        if (!(pid in found) && ((parent[pid] in found) || (group[pid] in groups))) { found[pid] = groups[group[pid]] = more = 1 }
    } while (more)
    for (pid in found) print pid
  }')
kill -s "$2" $pids 2>/dev/null
exit 0`;

/** Quotes for AppleScript, whose dialog asks for the password and shows the reason. */
export const appleScriptQuote = (text: string): string => `"${text.replaceAll(/["\\]/g, '\\$&')}"`;

export class MacosBackend implements SandboxBackend {
  readonly name = 'macos';
  readonly #run: Run;
  readonly #user: { username: string; uid: number; gid: number };

  constructor(run: Run = runHere, user = userInfo()) {
    this.#run = run;
    this.#user = user;
  }

  lacks = async (): Promise<null> => null;

  listSandboxProjects = async (): Promise<string[]> =>
    projectsAmong((await this.#run(['/usr/bin/dscl', '.', 'list', '/Users'], { limitMs: 10_000 })).stdout);

  isProjectInitialized = (id: string): Promise<boolean> =>
    succeeds(asAccount(usernameFor(id, 'darwin'), '/usr/bin/true'), this.#run);

  async initializeProject({ id, folder }: Project): Promise<void> {
    const account = usernameFor(id, 'darwin');
    const reason = `initialize sandbox for project "${basename(folder)}"`;
    const isDone = () => this.isProjectInitialized(id);
    if (!(await isDone()))
      await withSecret(randomPassword(), (place) =>
        this.#elevate(reason, this.#initializeScript(account, place), isDone),
      );
    await this.#run(endAllLine(account)); // a running program of the account could replace a folder with a symlink
    await this.#openProject(account, folder);
  }

  async grantExecAccess(project: Project, places: readonly string[]): Promise<void> {
    const account = usernameFor(project.id, 'darwin');
    for (const place of places.filter((path) => existsSync(path))) {
      await this.#openWay(account, place);
      await this.#run([CHMOD, '-R', '-a', toolAcl(account), place]);
      const ran = await this.#run([CHMOD, '-R', '+a', toolAcl(account), place]);
      if (!isDone(ran, OF_TOOLS))
        console.error(`[sandbox/macos] ${failure(`grantExecAccess on ${place} failed`, ran)}`);
    }
    await this.#closeBeside(account, project);
  }

  async teardownProject({ id, folder, tools }: Project): Promise<void> {
    const account = usernameFor(id, 'darwin');
    const { open: used, passages } = placesFor({ folder, tools, own: [] });
    const script = this.#teardownScript(account, folder, used, passages);
    const isGone = async () => !(await this.listSandboxProjects()).includes(id);
    await this.#elevate(`remove sandbox for project "${basename(folder)}"`, script, isGone);
    if (existsSync(folder)) await this.#closeToOthers(account, folder);
  }

  buildSpawnWrapper =
    ({ id, folder }: Project, start: Start, env: Readonly<Record<string, string | undefined>>) =>
    (argv: readonly string[]): Confined =>
      // The user is in the account's group, and may change what it creates.
      wrap({ account: usernameFor(id, 'darwin'), folder, ...start }, argv, env, 'umask 002; ');

  buildKillCmd =
    ({ id }: Project) =>
    (pid: number, signal: NodeJS.Signals): string[] =>
      asAccount(usernameFor(id, 'darwin'), '/bin/sh', '-c', KILL, 'sh', String(pid), signal.replace(/^SIG/, ''));

  endAll = ({ id }: Project): Promise<unknown> => this.#run(endAllLine(usernameFor(id, 'darwin')));

  tend = async ({ id }: Project): Promise<void> => endAccountWithUs(usernameFor(id, 'darwin'));

  /** Gives the account access to the folder, after removing the entries of an earlier one. */
  async #openProject(account: string, folder: string): Promise<void> {
    const find = ['/usr/bin/find', folder, '-type', 'f', '-links', '+1', '-exec', CHMOD, '+a', sharedAcl(account)];
    for (const line of [
      [CHMOD, '-RN', folder],
      [CHMOD, '-R', '+a', editAcl(account), folder],
      [CHMOD, '-R', '+a', editAcl(this.#user.username), folder],
      [...find, '{}', '+'],
    ]) {
      const ran = await this.#run(line);
      if (!isDone(ran, OWN_FILES)) throw new Error(failure(`Could not grant access to ${folder}`, ran));
    }
    await this.#closeToOthers(account, folder);
    await this.#openWay(account, folder);
  }

  /** Denies other projects' accounts access to the folder. Those entries were just removed with all others. */
  async #closeToOthers(account: string, folder: string): Promise<void> {
    for (const id of await this.listSandboxProjects()) {
      const other = SANDBOX_USER_PREFIX + id;
      if (other !== account) await this.#setOnce(besideAcl(other), [folder]);
    }
  }

  async #openWay(account: string, to: string): Promise<void> {
    for (const path of await barred(to)) await this.#setOnce(ancestorSearchAcl(account), [path]);
  }

  async #closeBeside(account: string, { folder, tools }: Project): Promise<void> {
    const { open: used, passages } = placesFor({ folder, tools, own: [] });
    await this.#run([CHMOD, '-a', besideAcl(account), ...used, ...passages]); // a path in use now may have been denied before
    for (const passage of passages) {
      if ((await lstat(passage).catch(() => null))?.uid !== this.#user.uid) continue;
      const paths = (await readdir(passage).catch(() => [])).map((name) => join(passage, name));
      const found = await Promise.all(paths.map((path) => lstat(path).catch(() => null)));
      const beside = paths.filter((path, index) => {
        const info = found[index];
        // An entry on a symlink would be set on its target.
        return ![...used, ...passages].includes(path) && info?.uid === this.#user.uid && !info.isSymbolicLink();
      });
      for (const some of chunks(beside)) await this.#setOnce(besideAcl(account), some);
      await this.#setOnce(laterAcl(account), [passage]);
    }
  }

  /** Sets an entry without duplicating it: "+a" alone adds an identical one next to the existing one. */
  async #setOnce(acl: string, paths: readonly string[]): Promise<void> {
    await this.#run([CHMOD, '-a', acl, ...paths]);
    const ran = await this.#run([CHMOD, '+a', acl, ...paths]);
    if (!isDone(ran, OWN_FILES)) console.error(`[sandbox/macos] ${failure(`"${acl}" could not be set`, ran)}`);
  }

  /** `isDone` is called if the script seems to have failed, because it keeps running as root after we stop waiting. */
  async #elevate(reason: string, script: string, isDone: () => Promise<boolean>): Promise<void> {
    const asked = appleScriptQuote(`quib-vantle: ${reason}`);
    const program = `do shell script ${appleScriptQuote(script)} with prompt ${asked} with administrator privileges`;
    const ran = await this.#run(['/usr/bin/osascript', '-e', program], { limitMs: 120_000, isAlone: true });
    if (ran.code !== 0 && !(await isDone())) throw new Error(failure('osascript failed', ran));
  }

  /**
   * `secret`: a path from which the account's password can be read once. Nobody ever uses the password, but parts of the system reject an
   * account without one. Some versions only accept special names for role accounts; there, a hidden ordinary account is created.
   */
  #initializeScript(account: string, secret: string): string {
    const name = shellQuote(account);
    return [
      'set -e',
      ...refuseOfOthers(account, this.#user.uid),
      `if ! /usr/bin/id -u ${name} >/dev/null 2>&1; then`,
      `  secret=$(/usr/bin/head -n 1 ${shellQuote(secret)})`,
      `  add() { printf '%s\\n' "$secret" | /usr/sbin/sysadminctl -addUser ${name} "$@" -password - || :; }`,
      '  add -roleAccount',
      `  /usr/bin/id -u ${name} >/dev/null 2>&1 || add -home /var/empty -shell /usr/bin/false`,
      `  /usr/bin/id -u ${name} >/dev/null`, // the tool doesn't report failures
      `  /usr/bin/dscl . -create ${shellQuote(`/Users/${account}`)} IsHidden 1`,
      'fi',
      ...sudoersLines(account, this.#user.uid, 'wheel'),
      'echo ok',
    ].join('\n');
  }

  /**
   * Removes the account. Its permissions go first, since they can only be found by its name. Its files go to the user, since the next
   * account may get its uid. Its sudoers file goes last, so that all of this can be repeated.
   */
  #teardownScript(account: string, folder: string, used: readonly string[], passages: readonly string[]): string {
    const [name, place] = [shellQuote(account), shellQuote(folder)];
    const { uid, gid } = this.#user;
    const remove = (acl: string, path: string, how = '') =>
      `  ${CHMOD} ${how}-a ${shellQuote(acl)} ${shellQuote(path)} 2>/dev/null || :`;
    return [
      'set -e',
      ...refuseOfOthers(account, uid),
      `if /usr/bin/id -u ${name} >/dev/null 2>&1; then`,
      `  ${endAllLine(account).map(shellQuote).join(' ')} 2>/dev/null || :`,
      `  if [ -d ${place} ]; then`,
      `    ${CHMOD} -RN ${place} || :`,
      `    /usr/bin/find ${place} -user ${name} -exec /usr/sbin/chown -h ${uid}:${gid} {} +`,
      '  fi',
      ...used.filter((path) => path !== folder).map((path) => remove(toolAcl(account), path, '-R ')),
      ...passages.flatMap((path) => [
        remove(ancestorSearchAcl(account), path),
        remove(laterAcl(account), path),
        `  /usr/bin/find ${shellQuote(path)} -mindepth 1 -maxdepth 1 ! -type l -exec ${CHMOD} -a ${shellQuote(besideAcl(account))} {} + 2>/dev/null || :`,
      ]),
      `  /usr/sbin/sysadminctl -deleteUser ${name} -keepHome`, // its home is an empty system folder
      `  if /usr/bin/id -u ${name} >/dev/null 2>&1; then echo ${shellQuote(`${account} is still there`)} >&2; exit 1; fi`,
      'fi',
      `/bin/rm -f ${shellQuote(sudoersPathFor(account))}`,
      'echo ok',
    ].join('\n');
  }
}

function isDone({ code, stderr }: Ran, tolerated: RegExp): boolean {
  const lines = stderr.split('\n').filter((line) => line.trim());
  return code === 0 || (lines.length > 0 && lines.every((line) => tolerated.test(line)));
}

/** Folders above this path that others can't search. All of them are checked, since a closed folder may be above an open one. */
async function barred(path: string): Promise<string[]> {
  const all = ancestorsOf(path);
  const found = await Promise.all(all.map((path) => stat(path).catch(() => null)));
  return all.filter((_, index) => ((found[index]?.mode ?? 1) & 0o001) === 0);
}

/** A named pipe in a private folder: the text never touches the disk or a command line, and is gone once read. */
async function withSecret<Result>(text: string, use: (place: string) => Promise<Result>): Promise<Result> {
  const folder = await mkdtemp(join(tmpdir(), 'qvt-'));
  const place = join(folder, 'secret');
  try {
    const made = await runHere(['mkfifo', '-m', '600', place]);
    if (made.code !== 0) throw new Error(failure('mkfifo failed', made));
    await using pipe = await open(place, constants.O_RDWR | constants.O_NONBLOCK); // doesn't wait for a reader
    await pipe.write(`${text}\n`);
    return await use(place);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
