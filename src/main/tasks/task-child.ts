/**
 * The process of a task. Either it is one of ours, with a message channel, or it runs as a project's own account. Such a process
 * inherits no channel, so it connects to a port of this computer and proves who it is with a word that only it was told.
 */
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { totalmem } from 'node:os';
import { setTimeout as delay } from 'node:timers/promises';
import type { TaskRecord } from '../../shared/calls/apps/tasks.ts';
import type { Child, ChildOptions } from '../base/children.ts';
import { type FromTask, readLines, type ToTask } from './wire.ts';

export type TaskChild = {
  /** Resolves when the message is sent, or lost with the task. */
  send(message: ToTask): Promise<void>;
  onMessage(hear: (message: FromTask) => void): void;
  onExit(hear: (code: number | null, signal: string | null) => void): void;
  /** Ends the task and everything it has started, by force if necessary. */
  kill(): void;
  readonly pid: number | null;
  /** The end of what the task has written to stderr. */
  stderrTail(): string;
};

export type TaskChildOptions = {
  /** The program that runs tasks. */
  runnerPath: string;
  env: Readonly<Record<string, string | undefined>>;
  start(argv: string[], options: Pick<ChildOptions, 'env' | 'stdio'>): Promise<Child>;
};

const STDERR_TAIL_CHARACTERS = 16_384;
/** The maximum length of parameters passed as an environment variable: the system limits the total length of all variables. */
const PARAMS_CHARACTERS = 60_000;
/** How many bytes a connection may send before it has identified itself. */
const STRANGERS_BYTES = 1_000_000;
/** How long to wait for the task's last output, which arrives after it has exited. */
const LAST_WORDS_MS = 300;
/**
 * The memory limit for a task, so that a greedy one fails with its own error and affects nothing else. Programs started by the task, such
 * as a large build, may use more.
 */
const HEAP_MEGABYTES = 2048;
const memoryBytes = (): number => Math.max(2 * 1024 ** 3, Math.floor(totalmem() / 2));
const PRLIMIT = '/usr/bin/prlimit';

export async function forkTaskChild(
  record: TaskRecord,
  { runnerPath, env, start }: TaskChildOptions,
): Promise<TaskChild> {
  const child = await start(limited(process.execPath, runnerPath), {
    env: { ...env, ...fieldsFor(record) },
    stdio: ['ignore', 'inherit', 'pipe', 'ipc'],
  });
  const { process: started } = child;
  return {
    ...(await common(child)),
    send: (message) =>
      new Promise((resolve) => {
        if (started.connected) started.send(message, () => resolve());
        else resolve();
      }),
    onMessage: (hear) => void started.on('message', (message) => hear(message as FromTask)),
  };
}

/** `nodePath`: the Node that the account may use. The program is passed to it on stdin, because the account can't read our files. */
export async function spawnSandboxedTaskChild(
  record: TaskRecord,
  { runnerPath, env, start, nodePath }: TaskChildOptions & { nodePath: string },
): Promise<TaskChild> {
  const program = await readFile(runnerPath);
  const token = randomBytes(16).toString('hex');
  const connected = Promise.withResolvers<Socket | null>();
  const listeners: ((message: FromTask) => void)[] = [];
  const server = createServer((socket) => {
    let isKnown = false;
    const hear = readLines<FromTask>((message) => {
      if (isKnown) for (const listener of listeners) listener(message);
      else if (message.t === 'hello' && message.token === token) {
        isKnown = true;
        connected.resolve(socket);
      } else socket.destroy();
    });
    socket.setEncoding('utf8').on('data', (chunk: string) => {
      if (isKnown || socket.bytesRead < STRANGERS_BYTES) hear(chunk);
      else socket.destroy();
    });
    socket.on('error', () => {});
  });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(0, '127.0.0.1', resolve));
  const close = () => {
    connected.resolve(null);
    server.close();
  };
  try {
    const { port } = server.address() as AddressInfo;
    const child = await start(limited(nodePath, '-'), {
      env: { ...env, ...fieldsFor(record), QUIB_TASK_IPC: `127.0.0.1:${port}`, QUIB_TASK_TOKEN: token },
      stdio: ['pipe', 'inherit', 'pipe'],
    });
    void child.exited.then(close);
    child.stdin?.end(program);
    return {
      ...(await common(child)),
      async send(message) {
        const socket = await connected.promise;
        if (!socket?.writable) return;
        await new Promise<void>((resolve) => socket.write(`${JSON.stringify(message)}\n`, () => resolve()));
      },
      onMessage: (hear) => void listeners.push(hear),
    };
  } catch (error) {
    close();
    throw error;
  }
}

async function common(child: Child): Promise<Omit<TaskChild, 'send' | 'onMessage'>> {
  if (child.pid === null) throw (await child.exited).error ?? new Error('The task could not be started');
  let tail = '';
  child.stderr?.setEncoding('utf8').on('data', (chunk: string) => {
    process.stderr.write(chunk);
    tail = (tail + chunk).slice(-STDERR_TAIL_CHARACTERS);
  });
  return {
    pid: child.pid,
    kill: () => void child.end(),
    onExit: (hear) =>
      void child.exited.then(async ({ code, signal }) => {
        await Promise.race([child.ended, delay(LAST_WORDS_MS)]);
        hear(code, signal);
      }),
    stderrTail: () => tail,
  };
}

function fieldsFor({ id, kind, entry, params = null }: TaskRecord): Record<string, string> {
  const text = JSON.stringify(params);
  if (text.length > PARAMS_CHARACTERS)
    throw new Error(`A task’s params are limited to ${PARAMS_CHARACTERS} characters. Pass more with task.call`);
  return { QUIB_TASK_ID: id, QUIB_TASK_KIND: kind, QUIB_TASK_ENTRY: entry, QUIB_TASK_PARAMS: text };
}

const limited = (node: string, program: string): string[] => [
  ...(existsSync(PRLIMIT) ? [PRLIMIT, `--data=${memoryBytes()}`] : []),
  node,
  `--max-old-space-size=${HEAP_MEGABYTES}`,
  program,
];
