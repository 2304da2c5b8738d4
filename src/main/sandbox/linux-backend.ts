/**
 * Accounts on Linux: created by root, with access to files through entries in access lists, which are kept up to date while programs
 * run.
 */
import { type FSWatcher, readdirSync, readFileSync, statSync, watch } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { isInside } from '../base/paths.ts';
import { endAccountWithUs } from '../base/watchdog.ts';
import {
  closeWhatComes,
  guardNewcomer,
  guardWay,
  openProject,
  openToAccount,
  openTools,
  openToUser,
  openWhatComes,
  type Parties,
  removeEntries,
  type Stamps,
} from './access.ts';
import type { SandboxBackend } from './backend.ts';
import { elevate } from './elevate.ts';
import { initializeScript, killLine, teardownScript } from './linux-scripts.ts';
import { ancestorsOf, type Places, placesFor, projectsAmong, usernameFor } from './model.ts';
import type { Project, ProjectRecords } from './records.ts';
import { run, succeeds } from './run.ts';
import { asAccount, type Confined, endAllLine, type Start, wrap } from './sudo.ts';

export type Surroundings = {
  /** Folders with the user's files, the home folder first. No project may contain one of them. */
  own: readonly string[];
  /** The browser's own folders, which can't contain projects. */
  ours: readonly string[];
  /** Programs among the user's files that projects need. */
  tools(): string[];
};

/** What is maintained while a project's programs run. */
type Tended = {
  watchers: FSWatcher[];
  /** Whether the account is being denied new files next to its folders. */
  guarded: boolean;
  guard: Promise<void>;
  now: Promise<void>;
  next: Promise<void> | null;
  /** `since`: when access to the user's files was last up to date. `ended`: the same for the account's files. */
  since: number;
  ended: number;
  done: Stamps;
};

/** How often to check for leftover processes in a project whose programs have ended. */
const LEFT_BEHIND_MS = 500;

export class LinuxBackend implements SandboxBackend {
  readonly name = 'linux';
  readonly #surroundings: Surroundings;
  readonly #records: ProjectRecords;
  readonly #tended = new Map<string, Tended>();

  constructor(surroundings: Surroundings, records: ProjectRecords) {
    this.#surroundings = surroundings;
    this.#records = records;
  }

  async lacks(): Promise<string | null> {
    for (const name of ['sudo', 'setfacl', 'visudo'])
      if (!(await succeeds(['/bin/sh', '-c', `PATH=$PATH:/usr/sbin command -v ${name}`])))
        return `"${name}" is missing on this computer. On Debian "sudo apt-get install sudo acl" installs it.`;
    return null;
  }

  listSandboxProjects = async (): Promise<string[]> =>
    projectsAmong((await run(['/usr/bin/getent', 'passwd'])).stdout.replaceAll(/:.*/g, ''));

  isProjectInitialized = (id: string): Promise<boolean> => succeeds(asAccount(usernameFor(id), '/bin/true'));

  async initializeProject({ id, folder }: Project): Promise<void> {
    const parties = partiesOf(id);
    const { account, user } = parties;
    if (!(await this.isProjectInitialized(id)))
      await elevate(initializeScript({ account, uid: user, passages: await barred(folder) }), {
        isDone: () => this.isProjectInitialized(id),
        again: 'Run this one-liner in a terminal then click "Initialize" again:',
      });
    const uid = await numberOf(account);
    if (uid === null) throw new Error(`The account ${account} was not created.`);
    this.#records.change(id, { uid }); // before granting anything, so that every grant can be revoked later
    await run(endAllLine(account));
    await openProject(parties, folder);
    this.#records.change(id, { since: Date.now() });
  }

  async grantExecAccess({ id, folder }: Project, tools: readonly string[]): Promise<void> {
    const parties = partiesOf(id);
    await openTools(parties, tools);
    await guardWay(parties, this.#placesOf({ folder, tools }));
    await openToUser(parties, folder, 0);
  }

  async teardownProject({ id, folder, uid }: Project): Promise<void> {
    const { account, user } = partiesOf(id);
    this.#records.change(id, { uid: (await numberOf(account)) ?? uid });
    const home = this.#surroundings.own[0] ?? folder;
    await elevate(teardownScript({ account, uid: user, folder, home, passages: await barred(folder) }), {
      isDone: async () => (await numberOf(account)) === null,
      again: 'Run this one-liner in a terminal:',
    });
  }

  async forgetProject({ uid, folder, tools }: Project): Promise<void> {
    if (uid !== null) await removeEntries(uid, folder, this.#placesOf({ folder, tools }));
  }

  buildSpawnWrapper =
    ({ id, folder }: Project, start: Start, env: Readonly<Record<string, string | undefined>>) =>
    (argv: readonly string[]): Confined =>
      wrap({ account: usernameFor(id), folder, ...start }, argv, env);

  buildKillCmd =
    ({ id }: Project, mark: string) =>
    (pid: number, signal: NodeJS.Signals): string[] =>
      killLine(usernameFor(id), mark, pid, signal);

  endAll = ({ id }: Project): Promise<unknown> => run(endAllLine(usernameFor(id)));

  async tend(project: Project): Promise<void> {
    endAccountWithUs(usernameFor(project.id));
    const known = this.#tended.get(project.id);
    const tended: Tended = known ?? {
      watchers: [],
      guarded: false,
      guard: Promise.resolve(),
      now: Promise.resolve(),
      next: null,
      since: project.since,
      ended: project.since,
      done: new Map(),
    };
    this.#tended.set(project.id, tended);
    await Promise.all([this.#guard(project, tended, true), this.#order(project, tended)]);
  }

  async settle(project: Project, isLast: () => boolean): Promise<void> {
    const tended = this.#tended.get(project.id);
    if (!tended) return;
    const before = tended.ended;
    tended.ended = Date.now();
    await openToUser(partiesOf(project.id), project.folder, before);
    while (isLast() && runs(project.uid)) await delay(LEFT_BEHIND_MS, null, { ref: false });
    if (!isLast() || !tended.guarded) return;
    this.#records.change(project.id, { since: tended.since });
    await this.#guard(project, tended, false);
  }

  async leave(project: Project): Promise<void> {
    const tended = this.#tended.get(project.id);
    if (!tended) return;
    await this.#guard(project, tended, false).catch(() => {});
    await tended.now.catch(() => {});
    this.#tended.delete(project.id);
  }

  /**
   * Updates the permissions of the project's files. A call during a run waits for another run, since something may have changed behind the
   * current one.
   */
  #order(project: Project, tended: Tended): Promise<void> {
    tended.next ??= tended.now
      .catch(() => {})
      .then(() => {
        tended.next = null;
        tended.now = this.#putInOrder(project, tended);
        return tended.now;
      });
    return tended.next;
  }

  async #putInOrder({ id, folder }: Project, tended: Tended): Promise<void> {
    const parties = partiesOf(id);
    const now = Date.now();
    if (tended.since === 0) {
      await run(endAllLine(parties.account));
      await openProject(parties, folder);
    }
    const tools = this.#surroundings.tools();
    const known = this.#records.find(id)?.tools ?? [];
    const changed = await Promise.all(
      tools.map(
        async (path) => !known.includes(path) || ((await lstat(path).catch(() => null))?.ctimeMs ?? 0) > tended.since,
      ),
    );
    const fresh = tools.filter((_, index) => changed[index]);
    if (fresh.length > 0) {
      this.#records.change(id, { tools: [...new Set([...known, ...tools])] });
      await openTools(parties, fresh);
    }
    [tended.done] = await Promise.all([
      openToAccount(parties, folder, tended.since, tended.done),
      guardWay(parties, this.#placesOf({ folder, tools }), tended.since),
    ]);
    tended.since = now;
  }

  /** Starts or stops denying the account new files next to its folders: the user keeps working there while the project's programs run. */
  #guard(project: Project, tended: Tended, guarded: boolean): Promise<void> {
    if (tended.guarded === guarded) return tended.guard;
    tended.guarded = guarded;
    const places = this.#placesOf({ folder: project.folder, tools: this.#surroundings.tools() });
    const parties = partiesOf(project.id);
    const passages = places.passages.filter((path) => !this.#surroundings.ours.some((own) => isInside(own, path)));
    for (const watcher of tended.watchers.splice(0)) watcher.close();
    if (guarded) this.#watch(tended, parties, places);
    tended.guard = tended.guard
      .catch(() => {})
      .then(async () => {
        await (guarded ? closeWhatComes(parties, passages) : openWhatComes(parties.account, passages));
      });
    return tended.guard;
  }

  #watch(tended: Tended, parties: Parties, places: Places): void {
    for (const folder of places.passages) {
      try {
        const watcher = watch(folder, { persistent: false }, (kind, name) => {
          if (kind === 'rename' && name) void guardNewcomer(parties, places, join(folder, name)).catch(console.error);
        });
        tended.watchers.push(watcher.on('error', () => {}));
      } catch {
        /* not readable for the user either */
      }
    }
  }

  #placesOf({ folder, tools }: { folder: string; tools: readonly string[] }): Places {
    return placesFor({ folder, tools, own: [...this.#surroundings.own, ...this.#surroundings.ours] });
  }
}

/** The account by name, the user by uid. */
const partiesOf = (id: string): Parties => ({ account: usernameFor(id), user: process.getuid!() });

/** Whether an account has running processes. "kill -0 -1" is no help, since it always succeeds. */
const runs = (uid: number | null): boolean =>
  readdirSync('/proc').some((name) => {
    if (!/^\d+$/.test(name) || statSync(`/proc/${name}`, { throwIfNoEntry: false })?.uid !== uid) return false;
    try {
      return !/^State:\s+[ZX]/m.test(readFileSync(`/proc/${name}/status`, 'latin1')); // zombies are only waiting for their parent
    } catch {
      return false;
    }
  });

async function numberOf(account: string): Promise<number | null> {
  const { code, stdout } = await run(['/usr/bin/id', '-u', account]);
  return code === 0 ? Number(stdout) : null;
}

/** Folders above the project that only root can open to the account. */
async function barred(folder: string): Promise<string[]> {
  const above = await Promise.all(
    ancestorsOf(folder).map(async (path) => {
      const found = await lstat(path).catch(() => null); // the user may have deleted it
      return found && found.uid !== process.getuid!() && (found.mode & 1) === 0 ? [path] : [];
    }),
  );
  return above.flat();
}
