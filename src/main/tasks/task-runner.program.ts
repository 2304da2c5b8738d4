/**
 * The program that runs each background task, in its own process. It loads the task's script, gives it `defineTask` and `quibTask`, and
 * answers the main process. An account that can't read our files gets this program through its standard input, as a single text.
 */
import { execFile } from 'node:child_process';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { readLocalHosts } from '../../shared/local-hosts.ts';
import { http, setLocalHosts } from '../base/http.ts';
import { parsePsCpu, treeCpuPercent } from './task-cpu-tree.ts';
import { type FromTask, readLines, type ToTask } from './wire.ts';

type Handler = (payload: unknown) => unknown;
type Hear = (data: unknown) => void;

const TASK_PERF_SAMPLE_MS = 5000;
const TASK_PERF_SAMPLES = 3;
const PS_BYTES = 8 * 1024 * 1024;
const BUNDLE_BYTES = 64 * 1024 * 1024;
const BUNDLE_MS = 60_000;
const REDIRECTS = 5;
const MEGABYTE = 1024 * 1024;

const { env } = process;
const id = env.QUIB_TASK_ID ?? '';
const kind = env.QUIB_TASK_KIND ?? '';
const entry = env.QUIB_TASK_ENTRY ?? '';
const params = readParams(env.QUIB_TASK_PARAMS);

const handlers = new Map<string, Handler>();
const asked = new Map<string, { resolve(result: unknown): void; reject(error: Error): void }>();
const subscribers = new Map<string, Set<Hear>>();
/** Calls that arrived before the script had loaded; null after that. */
let held: Extract<ToTask, { t: 'call' }>[] | null = [];
let lastId = 0;

const send = env.QUIB_TASK_IPC ? overSocket(env.QUIB_TASK_IPC, env.QUIB_TASK_TOKEN ?? '') : overChannel();

process.on('uncaughtException', (error: NodeJS.ErrnoException) => {
  if (isChannelClosed(error)) process.exit(0);
  fail(error);
});
process.on('unhandledRejection', (reason) => {
  if (isChannelClosed(reason)) process.exit(0);
});

Object.assign(globalThis, {
  defineTask(definition: { onCall?: Record<string, Handler> } | undefined) {
    for (const [method, handler] of Object.entries(definition?.onCall ?? {})) handlers.set(method, handler);
  },
  quibTask: {
    id,
    kind,
    params,
    emit: (event: string, data?: unknown) => void send({ t: 'event', event, data }),
    setSnapshot: (snapshot: unknown) => void send({ t: 'snapshot', snapshot }),
    host: {
      invoke: (channel: string, payload?: unknown) =>
        new Promise((resolve, reject) => {
          const request = `hn${lastId++}`;
          asked.set(request, { resolve, reject });
          void send({ t: 'native', id: request, channel, payload });
        }),
      subscribe,
    },
  },
});

load().then(() => {
  void send({ t: 'ready' });
  const calls = held ?? [];
  held = null;
  for (const call of calls) void answer(call);
}, fail);
watchLoad();

async function load(): Promise<void> {
  if (!entry) throw new Error('task entry not set');
  if (!/^https?:/i.test(entry)) {
    await import(pathToFileURL(resolve(entry)).href);
    return;
  }
  const code = await fetchBundle(new URL(entry));
  const folder = await mkdtemp(join(tmpdir(), 'quibtask-')); // only this user can read it
  try {
    const file = join(folder, 'task.mjs');
    await writeFile(file, code);
    await import(pathToFileURL(file).href);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Downloads the task's script. Only the task's own site decides what runs here, so redirects must not lead elsewhere. */
async function fetchBundle(first: URL): Promise<Buffer> {
  setLocalHosts(readLocalHosts(env.QUIB_LOCAL_HOSTS));
  let url = first;
  for (let redirects = 0; redirects <= REDIRECTS; redirects++) {
    const isNear = /^(localhost|127\.0\.0\.1|\[::1\])$/.test(url.hostname);
    if (url.protocol !== 'https:' && !isNear) throw new Error('fetch task bundle failed: the address is not secure');
    const { ok, status, headers, body } = await http(url.href, {
      maxRedirects: 0,
      maxBytes: BUNDLE_BYTES,
      timeoutMs: BUNDLE_MS,
    });
    if (ok) return body;
    const next = status >= 300 && status < 400 ? URL.parse(headers.location ?? '', url.href) : null;
    if (!next) throw new Error(`fetch task bundle failed: ${status}`);
    if (next.origin !== first.origin) throw new Error(`fetch task bundle failed: it was moved to ${next.origin}`);
    url = next;
  }
  throw new Error('fetch task bundle failed: too many redirects');
}

function hear(message: ToTask): void {
  switch (message?.t) {
    case 'call':
      if (held) held.push(message);
      else void answer(message);
      return;
    case 'native:res': {
      const waiting = asked.get(message.id);
      asked.delete(message.id);
      if (message.ok) waiting?.resolve(message.result);
      else waiting?.reject(new Error(message.error || 'native call failed'));
      return;
    }
    case 'native:evt':
      for (const subscriber of [...(subscribers.get(message.event) ?? [])]) {
        try {
          subscriber(message.data);
        } catch (error) {
          console.error(error);
        }
      }
  }
}

async function answer({ id: request, method, payload }: Extract<ToTask, { t: 'call' }>): Promise<void> {
  try {
    const handler = handlers.get(method);
    if (!handler) throw new Error(`unknown task method: ${method}`);
    void send({ t: 'reply', id: request, ok: true, result: await handler(payload) });
  } catch (error) {
    void send({ t: 'reply', id: request, ok: false, error: textOf(error) });
  }
}

function subscribe(event: string, callback: Hear): () => void {
  const own = subscribers.get(event) ?? new Set();
  subscribers.set(event, own.add(callback));
  if (own.size === 1) void send({ t: 'native:follow', event, on: true });
  return () => {
    if (!own.delete(callback) || own.size > 0) return;
    subscribers.delete(event);
    void send({ t: 'native:follow', event, on: false });
  };
}

function overChannel(): (message: FromTask) => Promise<void> {
  process.on('message', (message) => hear(message as ToTask));
  process.on('disconnect', () => process.exit(0));
  return (message) =>
    new Promise((done) => {
      if (process.connected) process.send!(message, undefined, undefined, () => done());
      else done();
    });
}

function overSocket(address: string, token: string): (message: FromTask) => Promise<void> {
  delete env.QUIB_TASK_IPC;
  delete env.QUIB_TASK_TOKEN; // programs started by the task must not see the token
  const [host, port] = address.split(':');
  const socket = connect(Number(port), host);
  socket.setEncoding('utf8').on('data', readLines<ToTask>(hear));
  socket.on('error', () => process.exit(1));
  socket.on('close', () => process.exit(0));
  const write = (message: FromTask) =>
    new Promise<void>((done) => void socket.write(`${JSON.stringify(message)}\n`, () => done()));
  void write({ t: 'hello', token });
  return write;
}

function fail(error: unknown): void {
  const message = textOf(error);
  const stack = error instanceof Error ? error.stack : undefined;
  console.error(stack ?? message);
  const leave = () => process.exit(1);
  void send({ t: 'event', event: 'error', data: { message } }).then(leave, leave);
  setTimeout(leave, 1000); // in case nobody is listening
}

/** Includes programs started by the task, which often cause most of its load. */
function watchLoad(): void {
  let samples: number[] = [];
  let [since, used] = [performance.now(), process.cpuUsage()];
  const ownPressure = () => {
    const [now, cpu] = [performance.now(), process.cpuUsage()];
    const spent = (cpu.user + cpu.system - used.user - used.system) / 1000;
    const share = now > since ? spent / (now - since) : 0;
    [since, used] = [now, cpu];
    return Math.min(1, rounded(share, 2));
  };
  const timer = setInterval(async () => {
    const own = ownPressure();
    const tree = await treePercent();
    samples.push(tree === null ? own : Math.min(1, rounded(tree / 100, 2)));
    if (samples.length < TASK_PERF_SAMPLES) return;
    const cpuPressure = rounded(samples.reduce((sum, one) => sum + one, 0) / samples.length, 2);
    samples = [];
    const { heapUsed, heapTotal } = process.memoryUsage();
    const [heapUsedMb, heapTotalMb] = [heapUsed, heapTotal].map((bytes) => rounded(bytes / MEGABYTE, 1));
    void send({ t: 'perf', cpuPressure, heapUsedMb, heapTotalMb });
  }, TASK_PERF_SAMPLE_MS);
  timer.unref();
}

function treePercent(): Promise<number | null> {
  if (process.platform === 'win32') return Promise.resolve(null);
  return new Promise((done) => {
    execFile('ps', ['-Ao', 'pid=,ppid=,%cpu='], { maxBuffer: PS_BYTES }, (error, text) =>
      done(error ? null : treeCpuPercent(parsePsCpu(text), process.pid)),
    );
  });
}

function readParams(text: string | undefined): unknown {
  try {
    return JSON.parse(text ?? 'null');
  } catch {
    return null;
  }
}

function isChannelClosed(error: unknown): boolean {
  const { code, message } = (error ?? {}) as Partial<NodeJS.ErrnoException>;
  return code === 'ERR_IPC_CHANNEL_CLOSED' || /channel closed/i.test(message ?? '');
}

const textOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));
const rounded = (value: number, digits: number): number => Math.round(value * 10 ** digits) / 10 ** digits;
