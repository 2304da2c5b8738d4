/** Projects of web apps whose programs run under an account of their own, and where a program starts because of that. */
import { mkdirSync } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { basename, resolve } from 'node:path';
import type { Window } from '../../platform/index.ts';
import type { processCalls } from '../../shared/calls/apps/process.ts';
import type { SandboxChange } from '../../shared/calls/apps/sandbox.ts';
import type { TakenBy } from '../../shared/calls/declared.ts';
import { type Child, type ChildOptions, startChild } from '../base/children.ts';
import { asksUntil, type Caller } from '../calls/index.ts';
import {
  type ConfinedProgram,
  isProjectId,
  type Project,
  projectEnv,
  projectHomeDir,
  projectTmpDir,
  SaidNo,
  usernameFor,
} from '../sandbox/index.ts';
import { type AppCalls, perShell, type Shell } from '../shell/index.ts';
import { PermissionDenied, ScopeViolation } from './capability-gate.ts';
import { codeOfProject, GIT_WITH_VALUE, type Start } from './project-code.ts';
import { rights } from './rights.ts';
import { realTarget } from './scoped-path.ts';
import { Turns } from './turns.ts';

export const projectAnswers: AppCalls = {
  async 'sandbox.status'({ origin }, { projectId }, shell) {
    const { projects } = rights.of(shell);
    const { platform } = projects;
    if (!projects.isSupported()) return { supported: false, initialized: false, platform, username: null };
    const initialized = projects.find(projectId)?.origin === origin && (await projects.isInitialized(projectId));
    const username = isProjectId(projectId) ? usernameFor(projectId) : null;
    return { supported: true, initialized, platform, username };
  },
  'sandbox.initialize': (caller, { projectId, projectDir }, shell) =>
    changed(async () => {
      const folder = await folderOf(caller, projectDir, shell);
      await rights.of(shell).projects.initialize(projectId, caller.origin, folder, () =>
        agreed(byApp(caller), shell, 'Set up', {
          message: `Let ${hostOf(caller)} work on “${basename(folder)}” under its own account?`,
          detail:
            `Its programs will be able to change everything in ${folder} and read nothing else in your home folder.\n\n` +
            `This adds the account “${usernameFor(projectId)}” to your computer, a rule that lets you run programs as it, and ` +
            'its access to this folder. Your system will ask for your password next.',
        }),
      );
    }),
  'sandbox.teardown': (caller, { projectId }, shell) =>
    changed(() => takeDown(shell, projectId, caller, byApp(caller))),
};

function takeDown(shell: Shell, id: string, { origin }: Pick<Caller, 'origin'>, asker: Asker): Promise<void> {
  return rights.of(shell).projects.teardown(id, origin, ({ folder }) =>
    agreed(asker, shell, 'Remove', {
      message: `Remove the account of “${basename(folder)}”?`,
      detail:
        `Programs that ${hostOf({ origin })} runs there will stop. Everything in ${folder} stays and belongs to you. The account ` +
        `“${usernameFor(id)}” and its access are removed. Your system will ask for your password next.`,
    }),
  );
}

/** Projects that have an account, grouped by their app's site. */
export function projectsOf(shell: Shell): Map<string, { id: string; folder: string; account: string }[]> {
  const { projects } = rights.of(shell);
  try {
    const all = projects.all().map((one) => ({ ...one, account: usernameFor(one.id) }));
    return Map.groupBy(all, ({ origin }) => origin);
  } catch (error) {
    console.error(`[sandbox] ${(error as Error).message}`); // rights can still be revoked
    return new Map();
  }
}

/** Called by the user, without a page of the app. */
export async function removeProject(shell: Shell, id: string, parent: Window): Promise<void> {
  const project = rights.of(shell).projects.find(id);
  if (!project) return;
  try {
    await takeDown(shell, id, project, { parent, app: null });
  } catch (error) {
    if (error instanceof SaidNo) return;
    const { message } = error as Error;
    await shell.platform.dialogs.messageBox({ parent, message: 'The account was not removed', detail: message });
  }
}

type Started = TakenBy<(typeof processCalls)['process.spawn']>;
type Asked = Started['opts'];
export type StartPlace = {
  cwd: string;
  /** Whose account runs the program; null for the user's own. */
  project: Project | null;
  /** Variables for a program that runs as the user but keeps its files in the project. */
  env: Record<string, string>;
  /** The variables that the app adds. */
  given: Start['env'];
  /** The app wants the program to run as the user, even if it uses files from projects. */
  isFree: boolean;
};

/**
 * "git -C FOLDER" runs what that folder's settings specify. If the folder belongs to a project, start Git inside it instead, which has the
 * same effect.
 */
export async function placeOfGit(caller: Caller, asked: Started, shell: Shell): Promise<Started> {
  const { daemon, projects } = rights.of(shell);
  const { cwd, sandbox } = asked.opts;
  const base = await daemon.gate.resolveProcessCwd(
    caller.origin,
    cwd ?? projects.find(sandbox?.projectId ?? '')?.folder,
  );
  const [own, rest] = [[] as string[], [...asked.args]];
  let folder = base;
  while (rest[0]?.startsWith('-')) {
    const option = rest.shift()!;
    if (option === '-C') folder = resolve(folder, rest.shift() ?? '');
    else own.push(option, ...(GIT_WITH_VALUE.test(option) ? rest.splice(0, 1) : []));
  }
  if (folder === base || !projects.at(await realTarget(folder))) return asked;
  return { ...asked, args: [...own, ...rest], opts: { ...asked.opts, cwd: folder } };
}

/** Files in a project's folder may have been put there to be run as the user. So the folder decides, whatever the app says. */
export async function startPlace(
  { origin }: Pick<Caller, 'origin'>,
  cmd: string,
  { cwd, sandbox, env: given = {} }: Asked,
  shell: Shell,
): Promise<StartPlace> {
  const all = rights.of(shell).projects;
  const { daemon, audit } = rights.of(shell);
  const found = sandbox?.projectId ? all.find(sandbox.projectId) : null;
  const named = found?.ready ? found : null;
  if (named && named.origin !== origin)
    throw new PermissionDenied(`PermissionDenied: the project "${named.id}" belongs to another app`);
  const place = await daemon.gate.resolveProcessCwd(origin, cwd ?? named?.folder);
  const project = all.at(place);
  if (named && project?.id !== named.id)
    throw new ScopeViolation(`ScopeViolation: ${place} lies outside the project "${named.id}"`);

  const isFree = sandbox?.mode === 'yolo';
  if (isFree && project && project.origin !== origin)
    throw new PermissionDenied(`PermissionDenied: ${project.folder} belongs to another app`);
  const isConfined = project !== null && !isFree;
  if (project || sandbox?.projectId) {
    const runsAs = isConfined ? usernameFor(project.id) : 'the user';
    const why = isConfined ? {} : { because: isFree ? 'mode "yolo"' : 'the project is not set up' };
    audit.log({
      origin,
      use: 'project',
      subject: project?.folder ?? place,
      allowed: true,
      program: cmd,
      runsAs,
      ...why,
    });
  }
  if (isConfined || !sandbox?.projectId)
    return { cwd: place, project: isConfined ? project : null, env: {}, given, isFree };
  const folder =
    project?.folder ?? (sandbox.projectDir ? await daemon.gate.resolveProcessCwd(origin, sandbox.projectDir) : place);
  for (const own of [projectTmpDir(folder), projectHomeDir(folder)]) mkdirSync(own, { recursive: true });
  return { cwd: place, project: null, env: projectEnv(folder), given, isFree };
}

/**
 * "node shop/tool.js", started next to the project "shop", would run code as the user that the project's programs may have written. So an
 * app that names a project's file is told to start the program in the project.
 */
async function refuseFromOutside(shell: Shell, start: Start): Promise<void> {
  const found = await codeOfProject(rights.of(shell).projects.folders(), start);
  if (found)
    throw new ScopeViolation(
      `ScopeViolation: "${found.word}" leads into a project whose programs run under an account of their own. Start this there, with ${found.folder} as its working folder.`,
    );
}

/** `env` is merged into our own environment. Another account gets only our language and terminal variables. */
export async function startAt(
  shell: Shell,
  { cwd, project, env: own, given, isFree }: StartPlace,
  argv: readonly string[],
  options: ChildOptions,
): Promise<Child> {
  const env = { ...options.env, ...own };
  if (!project) {
    if (!isFree) await refuseFromOutside(shell, { cwd, argv, env: given });
    return startChild(argv[0]!, argv.slice(1), { ...options, cwd, env });
  }
  const all = options.replaceEnv ? env : { ...surroundings(), ...env };
  const confined = await rights.of(shell).projects.confine(project, argv, all);
  try {
    const { argv: all, env: carried, killCmd } = confined;
    const how = { ...options, cwd, env: carried, replaceEnv: true, detached: true, killCmd };
    const child = startChild(all[0]!, all.slice(1), how);
    void child.ended.then(confined.ended);
    return child;
  } catch (error) {
    confined.ended();
    throw error;
  }
}

/** For programs started by something else, such as those in a terminal. Null if the folder is not in a project. */
export async function confineAt(
  shell: Shell,
  { origin }: Pick<Caller, 'origin'>,
  folder: string,
  argv: readonly string[],
  env: Readonly<Record<string, string>>,
): Promise<ConfinedProgram | null> {
  const { projects, audit } = rights.of(shell);
  const project = projects.at(await realTarget(folder));
  if (!project) {
    await refuseFromOutside(shell, { cwd: folder, argv, env });
    return null;
  }
  const runsAs = usernameFor(project.id);
  audit.log({ origin, use: 'project', subject: project.folder, allowed: true, program: argv[0], runsAs });
  return projects.confine(project, argv, { ...surroundings(), ...env });
}

const surroundings = (): NodeJS.ProcessEnv =>
  Object.fromEntries(Object.entries(process.env).filter(([name]) => /^(LANG|LC_.*|TZ|TERM|COLORTERM)$/.test(name)));

async function folderOf({ origin }: Caller, asked: string, shell: Shell): Promise<string> {
  const { daemon } = rights.of(shell);
  if (daemon.store.query(origin).process.length === 0)
    throw new PermissionDenied(`PermissionDenied: ${origin} may not run programs`);
  const folder = await daemon.gate.resolveProcessCwd(origin, asked);
  const found = await lstat(folder).catch(() => null);
  if (!found?.isDirectory()) throw new Error(`There is no folder ${folder}`);
  if (process.getuid && found.uid !== process.getuid()) throw new Error(`${folder} does not belong to you.`);
  return folder;
}

/** `app` is null if the user started the change: the user's own question does not wait for an app's. */
type Asker = { parent: Window | null; app: Caller | null };

const questions = perShell(() => new Turns());

async function agreed(
  { parent, app }: Asker,
  shell: Shell,
  yes: string,
  text: { message: string; detail: string },
): Promise<boolean> {
  const buttons = ['Cancel', yes];
  const gone = app && asksUntil(app);
  const ask = async () => {
    if (gone?.aborted) return false;
    const box = { type: 'question', buttons, defaultId: 0, cancelId: 0, parent, ...text } as const;
    const answer = await shell.platform.dialogs.messageBox({ ...box, ...(gone && { signal: gone }) });
    if (gone?.aborted) return false;
    if (answer !== 1) throw new SaidNo();
    return true;
  };
  return app ? questions.of(shell).take(app.origin, ask) : ask();
}

async function changed(change: () => Promise<void>): Promise<SandboxChange> {
  try {
    await change();
    return { ok: true };
  } catch (error) {
    return { ok: false, error: (error as Error).message };
  }
}

const byApp = (caller: Caller): Asker => ({ parent: caller.kind === 'page' ? caller.page.window : null, app: caller });
const hostOf = ({ origin }: Pick<Caller, 'origin'>): string => URL.parse(origin)?.host || origin;
