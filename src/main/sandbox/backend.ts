/** What each operating system does for the accounts of projects. Who can have one, and for which folder, has been decided before. */
import type { SandboxPlatform } from './model.ts';
import type { Project } from './records.ts';
import type { Confined, Start } from './sudo.ts';

export type SandboxBackend = {
  readonly name: SandboxPlatform;
  /** What is missing on this computer, for people to read. */
  lacks(): Promise<string | null>;
  /** The ids of all projects that have an account here, whoever made it. */
  listSandboxProjects(): Promise<string[]>;
  /** Whether the account is there and starts programs for us without a question. */
  isProjectInitialized(projectId: string): Promise<boolean>;
  /** Makes the account behind the system's own question, and opens the folder to it. Can be repeated. */
  initializeProject(project: Project): Promise<void>;
  /** Lets the account run programs that lie elsewhere. */
  grantExecAccess(project: Project, places: readonly string[]): Promise<void>;
  /** Removes the account with all that runs as it. A "no" to the system's question leaves everything as it was. */
  teardownProject(project: Project): Promise<void>;
  /** Removes rights that are found by the number of an account that is gone. */
  forgetProject?(project: Project): Promise<void>;
  buildSpawnWrapper(
    project: Project,
    start: Start,
    env: Readonly<Record<string, string | undefined>>,
  ): (argv: readonly string[]) => Confined;
  /** The command line that delivers a signal to what one start has brought. Null when we can deliver it ourselves. */
  buildKillCmd(project: Project, mark: string): ((pid: number, signal: NodeJS.Signals) => string[]) | null;
  /** Ends whatever runs as the account. */
  endAll(project: Project): Promise<unknown>;

  /** Puts the project's files in order before each start of a program. */
  tend(project: Project): Promise<void>;
  /** Called after each program has ended. `isLast`: whether the project runs no other one. */
  settle?(project: Project, isLast: () => boolean): Promise<void>;
  /** Stops looking after the project, since it changes or the browser ends. */
  leave?(project: Project): Promise<void>;
};

const nothing = async (): Promise<void> => {};

/** For systems on which no account can be made: programs run as the user. */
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
