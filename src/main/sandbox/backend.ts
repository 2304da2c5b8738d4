/** What each operating system does for the accounts of projects. Who can have one, and for which folder, has been decided before. */
import type { SandboxPlatform } from './model.ts';
import type { Project } from './records.ts';
import type { Confined, Start } from './sudo.ts';

export type SandboxBackend = {
  readonly name: SandboxPlatform;
  /** What is missing on this computer, as a message for the user. */
  lacks(): Promise<string | null>;
  /** The ids of all projects with an account here, no matter who created it. */
  listSandboxProjects(): Promise<string[]>;
  /** Whether the account exists and can run our programs without a prompt. */
  isProjectInitialized(projectId: string): Promise<boolean>;
  /** Creates the account after the system's own prompt, and gives it access to the folder. Can be repeated. */
  initializeProject(project: Project): Promise<void>;
  /** Lets the account run programs in other places. */
  grantExecAccess(project: Project, places: readonly string[]): Promise<void>;
  /** Removes the account and ends its processes. If the user declines the system's prompt, nothing changes. */
  teardownProject(project: Project): Promise<void>;
  /** Removes permissions that can only be found by the uid of a deleted account. */
  forgetProject?(project: Project): Promise<void>;
  buildSpawnWrapper(
    project: Project,
    start: Start,
    env: Readonly<Record<string, string | undefined>>,
  ): (argv: readonly string[]) => Confined;
  /** The command line that sends a signal to everything that one start has spawned. Null if we can send it ourselves. */
  buildKillCmd(project: Project, mark: string): ((pid: number, signal: NodeJS.Signals) => string[]) | null;
  /** Ends all processes of the account. */
  endAll(project: Project): Promise<unknown>;

  /** Updates access to the project's files before each program starts. */
  tend(project: Project): Promise<void>;
  /** Called after each program ends. `isLast`: whether the project has no other programs running. */
  settle?(project: Project, isLast: () => boolean): Promise<void>;
  /** Stops maintaining the project's permissions, since it is changing or the browser is quitting. */
  leave?(project: Project): Promise<void>;
};

const nothing = async (): Promise<void> => {};

/** For systems without account support: programs run as the user. */
export const unsupportedBackend: SandboxBackend = {
  name: 'unsupported',
  lacks: async () => 'sandbox: platform not supported — spec/edit enforcement unavailable here',
  listSandboxProjects: async () => [],
  isProjectInitialized: async () => false,
  initializeProject: nothing,
  grantExecAccess: nothing,
  teardownProject: nothing,
  buildSpawnWrapper: () => (argv) => ({ argv: [...argv], env: {} }),
  buildKillCmd: () => null,
  endAll: nothing,
  tend: nothing,
};
