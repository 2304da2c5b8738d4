/** The host for tools that run in one of our programs: the computer itself. */
import { homedir, tmpdir } from 'node:os';
import type { Readable } from 'node:stream';
import type { HostChild, HostFs, HostSpawnOptions, QuibHost } from '../../shared/host/types.ts';
import { type Ended, startChild } from '../base/children.ts';
import { judgedFs } from './node-fs.ts';
import { realTarget } from './scoped-path.ts';

let defaultHost: QuibHost | null = null;

/** The host that a tool was given, such as a page's; otherwise this process's own. */
export const getHost = (context: { host?: QuibHost | undefined } = {}): QuibHost =>
  context.host ?? (defaultHost ??= createNodeHost());

export function setDefaultHost(host: QuibHost): void {
  defaultHost = host;
}

export const createNodeHost = (): QuibHost => ({
  fs: nodeFs,
  process: nodeProcess,
  os: { homedir, tmpdir, platform: () => process.platform },
  env: {
    get: (name) => process.env[name],
    set(name, value) {
      process.env[name] = value;
    },
  },
});

const itself = (path: string): Promise<string> => realTarget(path, { itself: true });

/** Follows links like any program, and then uses the same functions as the files of web apps. */
export const nodeFs: HostFs = {
  readFile: async (path) => judgedFs.readFile(await realTarget(path)),
  readFileBytes: async (path) => judgedFs.readFileBytes(await realTarget(path)),
  readFileRange: async (path, start, end) => judgedFs.readFileRange(await realTarget(path), start, end),
  writeFile: async (path, content) => judgedFs.writeFile(await realTarget(path), content),
  writeFileBytes: async (path, bytes) => judgedFs.writeFileBytes(await realTarget(path), bytes),
  mkdir: async (path, options) => judgedFs.mkdir(await realTarget(path), options),
  readdir: async (path) => judgedFs.readdir(await realTarget(path)),
  stat: async (path) => judgedFs.stat(await realTarget(path)),
  statfs: async (path) => judgedFs.statfs(await realTarget(path)),
  exists: async (path) => judgedFs.exists(await realTarget(path).catch(() => path)),
  rm: async (path, options) => judgedFs.rm(await itself(path), options),
  rename: async (from, to) => judgedFs.rename(await itself(from), await itself(to)),
  realpath: (path) => judgedFs.realpath(path),
};

export const nodeProcess: QuibHost['process'] = { spawn: spawnHere };

function spawnHere(command: string, args: readonly string[], options: HostSpawnOptions = {}): HostChild {
  const { cwd, env, replaceEnv = false, detached = false, treeKill = false, signal, killCmd } = options;
  const wholeTree = (pid: number) =>
    treeKill && process.platform === 'win32' ? ['taskkill', '/pid', String(pid), '/T', '/F'] : null;
  const child = startChild(command, args, {
    label: `host:${command}`,
    ...(cwd !== undefined && { cwd }),
    env,
    replaceEnv,
    detached,
    signal,
    killCmd: (pid, name) => killCmd?.(pid, name) ?? wholeTree(pid),
  });
  const { stdin, stdout, stderr } = child;
  // Unread output would delay the program's end.
  void child.exited.then(() =>
    [stdout, stderr].map((output) => output?.listenerCount('data') === 0 && output.resume()),
  );
  const once = (event: Promise<Ended>) => (listener: (code: number | null, signal: string | null) => void) =>
    void event.then(({ code, signal: name, error }) => error || listener(code, name));
  return {
    pid: child.pid,
    stdin: stdin && { write: (text) => void stdin.write(text), end: () => void stdin.end() },
    onStdout: (listener) => hear(stdout, listener),
    onStderr: (listener) => hear(stderr, listener),
    onExit: once(child.ended),
    onProcessExit: once(child.exited),
    onError: (listener) => void child.exited.then(({ error }) => error && listener(error)),
    closeStdio: () => [child.process.stdout, child.process.stderr].forEach((output) => void output?.destroy()),
    kill: (name) => child.kill(name as NodeJS.Signals | undefined),
  };
}

const hear = (output: Readable | null, listener: (chunk: string) => void) =>
  void output?.setEncoding('utf8').on('data', listener);
