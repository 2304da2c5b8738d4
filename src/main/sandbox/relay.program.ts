/**
 * Windows starts programs of another account in their own console: nobody can hear them, learn how they end, or end them. So this
 * program runs on both sides, with a pipe in between. Outside, it is a child process of the browser and stands for the real program.
 * Inside, it runs as the account, starts the real program, and ends it when the pipe breaks. Variables go through the pipe, where nobody
 * else can read them.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { connect, createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { text } from 'node:stream/consumers';

type Job = { argv: string[]; cwd: string; env: Record<string, string>; gitConfig: string };
type ToInside = { job: Job } | { in: string | null };
type ToOutside = { out: string } | { err: string } | { code: number };

const isWindows = process.platform === 'win32';
/** How long the inner program may take to start, including a first logon. */
const START_MS = 30_000;

const [role, ...args] = process.argv.slice(2);
if (role === 'started') leaveWindow();
else if (role === 'inside') void inside(args[0]!, args[1]!);
else void outside(args);

/** `launcher -- program`: the launcher gets a command line as its last argument, and runs it as the account. */
async function outside(line: string[]): Promise<void> {
  const end = line.indexOf('--');
  const [launcher = '', ...given] = line.slice(0, end);
  const { env = {}, gitConfig = '' } = JSON.parse(process.env.QUIB_ENV ?? '{}') as Partial<Job>;
  const token = randomUUID();
  const name = `qvt-${randomUUID()}`;
  const address = isWindows ? `\\\\.\\pipe\\${name}` : join(tmpdir(), name);

  const server = createServer();
  const connected = new Promise<Socket>((resolve) => {
    server.on('connection', (socket) => {
      socket.on('error', () => {});
      // Other users of this computer may find the pipe, but they don't know the token.
      socket.once('data', (word) => (word.toString() === `${token}\n` ? resolve(socket) : socket.destroy()));
    });
  });
  await new Promise<void>((resolve) => server.listen({ path: address, readableAll: true, writableAll: true }, resolve));
  const within = [process.execPath, process.argv[1]!, 'started', address, token].map((word) => `"${word}"`).join(' ');
  const started = spawn(launcher, [...given, within], { stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
  const refused = new Promise<string>((resolve) => {
    const said = Promise.all([text(started.stdout), text(started.stderr)]);
    started.on('error', ({ message }) => resolve(message));
    started.on('exit', async (code) => code !== 0 && resolve((await said).join(' ').trim() || `It ended with ${code}`));
    setTimeout(resolve, START_MS, 'The account did not start it in time').unref();
  });
  const socket = await Promise.race([connected, refused]);
  server.close();
  if (typeof socket === 'string') {
    started.kill(); // it may be waiting at a password prompt that nobody can see
    process.stderr.write(`${socket}\n`);
    process.exitCode = 126;
    return;
  }

  await say(socket, { job: { argv: line.slice(end + 1), cwd: process.cwd(), env, gitConfig } });
  void tellAll(process.stdin, socket, (data) => ({ in: data })).then(() => say(socket, { in: null }));
  process.exitCode = 1; // unless the program reports its exit code
  for await (const message of heard<ToOutside>(socket)) {
    if ('code' in message) process.exitCode = message.code;
    else if ('out' in message) await write(process.stdout, message.out);
    else await write(process.stderr, message.err);
  }
  process.stdin.destroy();
}

/** Windows opens a console window for the program that it starts as another account. It closes with this process; the next one has none. */
function leaveWindow(): void {
  const line = [process.argv[1]!, 'inside', ...args];
  spawn(process.execPath, line, { detached: true, stdio: 'ignore', windowsHide: true }).unref();
}

async function inside(address: string, token: string): Promise<void> {
  const socket = connect(address);
  socket.on('error', () => process.exit(1));
  socket.write(`${token}\n`);
  let child: ChildProcess | null = null;
  socket.on('close', () => {
    if (child?.pid && child.exitCode === null && child.signalCode === null) endTree(child.pid);
  });
  for await (const message of heard<ToInside>(socket)) {
    if ('job' in message) child = start(message.job, socket);
    else if (message.in === null) child?.stdin?.end();
    else if (child?.stdin?.writable) await write(child.stdin, message.in);
  }
}

function start({ argv, cwd, env, gitConfig }: Job, socket: Socket): ChildProcess {
  const { HOME = '', TMPDIR = '' } = env;
  for (const folder of [HOME, TMPDIR]) if (folder) mkdirSync(folder, { recursive: true });
  if (HOME && !existsSync(join(HOME, '.gitconfig'))) writeFileSync(join(HOME, '.gitconfig'), gitConfig);
  const [program = '', ...rest] = argv;
  const options = { cwd, env: { ...process.env, ...env }, detached: !isWindows, windowsHide: true };
  const child = spawn(program, rest, options);
  child.stdin.on('error', () => {});
  const output = Promise.all([
    tellAll(child.stdout, socket, (out) => ({ out })),
    tellAll(child.stderr, socket, (err) => ({ err })),
  ]);
  const end = async (code: number) => {
    await output;
    await say(socket, { code });
    socket.end();
  };
  child.on('error', async ({ message }) => {
    await say(socket, { err: Buffer.from(`${message}\n`).toString('base64') });
    void end(127);
  });
  child.on('exit', (code) => void end(code ?? 1));
  return child;
}

function endTree(pid: number): void {
  if (isWindows) spawn('taskkill', ['/pid', String(pid), '/T', '/F'], { stdio: 'ignore', windowsHide: true });
  else process.kill(-pid, 'SIGKILL');
}

async function tellAll(from: Readable, socket: Socket, message: (data: string) => ToInside | ToOutside): Promise<void> {
  try {
    for await (const chunk of from) await say(socket, message((chunk as Buffer).toString('base64')));
  } catch {
    /* the pipe was closed */
  }
}

const say = (socket: Socket, message: ToInside | ToOutside): Promise<void> =>
  put(socket, `${JSON.stringify(message)}\n`);
const write = (to: Writable, data: string): Promise<void> => put(to, Buffer.from(data, 'base64'));

/** Writes, and resolves once the other side has taken it, so that a slow reader slows the writer. */
const put = (to: Writable, data: string | Buffer): Promise<void> =>
  new Promise((resolve) => {
    if (to.destroyed || !to.writable) resolve();
    else to.write(data, () => resolve());
  });

async function* heard<Message>(socket: Socket): AsyncGenerator<Message> {
  for await (const line of createInterface({ input: socket, crlfDelay: Number.POSITIVE_INFINITY }))
    yield JSON.parse(line) as Message;
}
