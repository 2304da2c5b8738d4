/**
 * What tools need from the computer that they work on. They are given a host and use nothing else, so that the same tool runs both in a
 * program of ours, which can do everything, and in a page of a web app, where each step is checked against what the user has granted.
 */
import type { HostDirent, HostDiskSpace, HostStat } from '../calls/apps/fs.ts';

export type QuibHost = {
  fs: HostFs;
  process: HostProcess;
  os: HostOs;
  env: HostEnv;
  /** Missing if there is no place to store secrets. */
  secrets?: HostSecrets;
};

/** Paths are absolute. Failures reject with the system's error for the path ("ENOENT"). */
export type HostFs = {
  readFile(path: string): Promise<string>;
  readFileBytes(path: string): Promise<Uint8Array>;
  /** `end` is inclusive. Missing if files can only be read as a whole. */
  readFileRange?(path: string, start: number, end: number): Promise<Uint8Array>;
  writeFile(path: string, content: string): Promise<void>;
  writeFileBytes(path: string, bytes: Uint8Array): Promise<void>;
  mkdir(path: string, options?: { recursive?: boolean }): Promise<void>;
  readdir(path: string): Promise<HostDirent[]>;
  stat(path: string): Promise<HostStat>;
  statfs(path: string): Promise<HostDiskSpace>;
  /** Never fails. */
  exists(path: string): Promise<boolean>;
  rm(path: string, options?: { recursive?: boolean; force?: boolean }): Promise<void>;
  rename(from: string, to: string): Promise<void>;
  realpath(path: string): Promise<string>;
};

type SharedSpawnOptions = {
  cwd?: string | undefined;
  /** Merged into the host's environment; a name without a value is removed. With `replaceEnv`, this is the whole environment. */
  env?: Readonly<Record<string, string | undefined>> | undefined;
  replaceEnv?: boolean | undefined;
  /** Runs the program in its own process group. */
  detached?: boolean | undefined;
  /** Killing the program also kills everything it has started. */
  treeKill?: boolean | undefined;
};

export type HostSpawnOptions = SharedSpawnOptions & {
  /** A command line that sends the signal instead of us; null: we send it after all. */
  killCmd?: ((pid: number, signal: string) => string[] | null) | undefined;
  /** Aborting it kills the program. */
  signal?: AbortSignal | undefined;
};

export type Exit = (code: number | null, signal: string | null) => void;

export type HostChild = {
  /** Null if no process was created. */
  readonly pid: number | null;
  readonly stdin: { write(text: string): void; end(): void } | null;
  onStdout(listener: (chunk: string) => void): void;
  onStderr(listener: (chunk: string) => void): void;
  /** The program has exited, and all its output has been delivered. */
  onExit(listener: Exit): void;
  /** The program has exited; more output may follow. */
  onProcessExit(listener: Exit): void;
  /** The program could not be started. */
  onError(listener: (error: Error) => void): void;
  /** Lets `onExit` fire even if a leftover child process still holds the output open. */
  closeStdio(): void;
  kill(signal?: string): void;
};

export type HostProcess = { spawn(command: string, args: readonly string[], options?: HostSpawnOptions): HostChild };
/** `platform` is the system's own identifier: "linux", "darwin", "win32". */
export type HostOs = { homedir(): string; tmpdir(): string; platform(): string };
export type HostEnv = { get(name: string): string | undefined; set(name: string, value: string): void };
export type HostSecrets = {
  get(key: string): Promise<string | null>;
  set(key: string, value: string): Promise<void>;
  delete(key: string): Promise<void>;
  list(): Promise<string[]>;
};

/** What a web app's page may do with this machine, as far as tools need it. */
export type QuibBrowserApi = {
  fs: HostFs;
  process: { spawn(command: string, args: readonly string[], options?: QuibBrowserSpawnOptions): QuibBrowserProcess };
  secrets?: HostSecrets;
  os?: HostOs;
};

export type QuibBrowserSpawnOptions = SharedSpawnOptions & {
  /** The project that the program works on. If it has been set up, the program runs under the project's own account. */
  sandbox?: { projectId: string; mode: 'edit' | 'yolo' | 'claude-plan'; projectDir?: string } | undefined;
};

export type QuibBrowserProcess = Pick<HostChild, 'pid' | 'onStdout' | 'onStderr' | 'onExit' | 'onError' | 'kill'> & {
  write(text: string): void;
  closeStdin(): void;
};
