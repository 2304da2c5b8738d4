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
/** All rights, also to make files and to change those of the other side. Whatever is made later inherits them. */
const EVERYTHING =
  'read,write,writeattr,writeextattr,execute,delete,add_file,add_subdirectory,file_inherit,directory_inherit,delete_child,append';

export const editAcl = (user: string): string => `user:${user} allow ${EVERYTHING}`;
export const ancestorSearchAcl = (user: string): string => `user:${user} allow execute`;
const toolAcl = (user: string): string => `user:${user} allow read,execute`;
/** The entry for a file with several names, which may lie in other projects too. */
const sharedAcl = (user: string): string => `user:${user} deny write,writeattr,writeextattr,append`;

/** The entries for what lies beside the way, of which other users may read more than one thinks, and for whatever is made there later. */
const besideAcl = (user: string): string => `user:${user} deny read,execute`;
const laterAcl = (user: string): string => `${besideAcl(user)},file_inherit,directory_inherit,only_inherit`;

/** What the tools say of files that the account has made itself. Those are open to it anyway. */
const OWN_FILES = /Operation not permitted/;
/** The same for the files of tools, among which there are links that lead nowhere. */
const OF_TOOLS = /Operation not permitted|No such file or directory/;

/**
 * Ends all that a start has brought, whatever groups it went into: its offspring, and whoever shares a group with one of them. "ps" takes
 * all behind "=" for the title of one column here, so each column stands alone.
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

/** The system's own box asks for the password, and shows the reason. It knows no shell quotes. */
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
    await this.#run(endAllLine(account)); // programs of the account could put a link where a folder was a moment ago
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
      // The user is in the account's group, and may change what it makes.
      wrap({ account: usernameFor(id, 'darwin'), folder, ...start }, argv, env, 'umask 002; ');

  buildKillCmd =
    ({ id }: Project) =>
    (pid: number, signal: NodeJS.Signals): string[] =>
      asAccount(usernameFor(id, 'darwin'), '/bin/sh', '-c', KILL, 'sh', String(pid), signal.replace(/^SIG/, ''));

  endAll = ({ id }: Project): Promise<unknown> => this.#run(endAllLine(usernameFor(id, 'darwin')));

  tend = async ({ id }: Project): Promise<void> => endAccountWithUs(usernameFor(id, 'darwin'));

  /** Opens the folder to the account, after removing the entries of an earlier one. */
  async #openProject(account: string, folder: string): Promise<void> {
    const find = ['/usr/bin/find', folder, '-type', 'f', '-links', '+1', '-exec', CHMOD, '+a', sharedAcl(account)];
    for (const line of [
      [CHMOD, '-RN', folder],
      [CHMOD, '-R', '+a', editAcl(account), folder],
      [CHMOD, '-R', '+a', editAcl(this.#user.username), folder],
      [...find, '{}', '+'],
    ]) {
      const ran = await this.#run(line);
      if (!isDone(ran, OWN_FILES)) throw new Error(failure(`No access to ${folder} could be given`, ran));
    }
    await this.#closeToOthers(account, folder);
    await this.#openWay(account, folder);
  }

  /** Closes the folder to the accounts of other projects: the entries that had done so went with all others. */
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
    await this.#run([CHMOD, '-a', besideAcl(account), ...used, ...passages]); // a path that is used now may have lain beside the way before
    for (const passage of passages) {
      if ((await lstat(passage).catch(() => null))?.uid !== this.#user.uid) continue;
      const paths = (await readdir(passage).catch(() => [])).map((name) => join(passage, name));
      const found = await Promise.all(paths.map((path) => lstat(path).catch(() => null)));
      const beside = paths.filter((path, index) => {
        const info = found[index];
        // An entry on a link would be set on the link's end.
        return ![...used, ...passages].includes(path) && info?.uid === this.#user.uid && !info.isSymbolicLink();
      });
      for (const some of chunks(beside)) await this.#setOnce(besideAcl(account), some);
      await this.#setOnce(laterAcl(account), [passage]);
    }
  }

  /** Sets an entry without doubling it: "+a" alone puts an equal one beside the one that is there. */
  async #setOnce(acl: string, paths: readonly string[]): Promise<void> {
    await this.#run([CHMOD, '-a', acl, ...paths]);
    const ran = await this.#run([CHMOD, '+a', acl, ...paths]);
    if (!isDone(ran, OWN_FILES)) console.error(`[sandbox/macos] ${failure(`"${acl}" could not be set`, ran)}`);
  }

  /** `isDone` is called when the script seems to have failed: what runs as root goes on when we stop waiting. */
  async #elevate(reason: string, script: string, isDone: () => Promise<boolean>): Promise<void> {
    const asked = appleScriptQuote(`quib-vantle: ${reason}`);
    const program = `do shell script ${appleScriptQuote(script)} with prompt ${asked} with administrator privileges`;
    const ran = await this.#run(['/usr/bin/osascript', '-e', program], { limitMs: 120_000, isAlone: true });
    if (ran.code !== 0 && !(await isDone())) throw new Error(failure('osascript failed', ran));
  }

  /**
   * `secret`: the place where the account's password can be read once. Some parts of the system refuse an account without a password,
   * though nobody ever uses it. Some versions make role accounts only under names of their own kind; there it becomes a hidden ordinary one.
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
      `  /usr/bin/id -u ${name} >/dev/null`, // the tool reports no failure
      `  /usr/bin/dscl . -create ${shellQuote(`/Users/${account}`)} IsHidden 1`,
      'fi',
      ...sudoersLines(account, this.#user.uid, 'wheel'),
      'echo ok',
    ].join('\n');
  }

  /**
   * Removes the account. Its rights go first, by its name, which nobody knows afterwards. Its files go to the user, since the next account
   * may get its number. The account's entry goes last, so that all of this can be repeated.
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
      `  /usr/sbin/sysadminctl -deleteUser ${name} -keepHome`, // an empty folder of the system's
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

/** Folders above these paths that others may not search. All of them are looked at: a closed one can also lie above an open one. */
async function barred(path: string): Promise<string[]> {
  const all = ancestorsOf(path);
  const found = await Promise.all(all.map((path) => stat(path).catch(() => null)));
  return all.filter((_, index) => ((found[index]?.mode ?? 1) & 0o001) === 0);
}

/** A pipe with a name, in a folder of the user's alone: the text never lies on the disk, nor on a command line, and is gone when it was read. */
async function withSecret<Result>(text: string, use: (place: string) => Promise<Result>): Promise<Result> {
  const folder = await mkdtemp(join(tmpdir(), 'qvt-'));
  const place = join(folder, 'secret');
  try {
    const made = await runHere(['mkfifo', '-m', '600', place]);
    if (made.code !== 0) throw new Error(failure('mkfifo failed', made));
    await using pipe = await open(place, constants.O_RDWR | constants.O_NONBLOCK); // waits for no reader
    await pipe.write(`${text}\n`);
    return await use(place);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
