/** The host of tools that run as scripts of a page. Touches nothing of the page: what it works over is handed in. */
import type { HostDirent, HostDiskSpace, HostStat } from '../calls/apps/fs.ts';
import type {
  HostChild,
  HostFs,
  HostSecrets,
  HostSpawnOptions,
  QuibBrowserApi,
  QuibBrowserProcess,
  QuibHost,
} from './types.ts';

/** The part of `QuibNative` that tools need. */
export type NativeDoor = {
  invoke(channel: string, payload?: unknown): Promise<unknown>;
  subscribe(event: string, hear: (news: unknown) => void): () => void;
};

/** `createBrowserHost(browserApi(QuibNative))` creates a host with what the user has granted to the page's site. */
export function createBrowserHost(api: QuibBrowserApi): QuibHost {
  return {
    fs: api.fs,
    process: { spawn: (command, args, options) => childOf(api, command, args, options) },
    os: api.os ?? { homedir: () => '/', tmpdir: () => '/tmp', platform: () => 'linux' },
    env: { get: () => undefined, set: () => {} },
    ...(api.secrets && { secrets: api.secrets }),
  };
}

/** Functions and signals can't leave the page: an abort is turned into a kill here, and the browser has its own way of killing. */
function childOf(
  api: QuibBrowserApi,
  command: string,
  args: readonly string[],
  { killCmd: _ours, signal, ...options }: HostSpawnOptions = {},
): HostChild {
  const set = Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined));
  const started = api.process.spawn(command, args, set);
  const stop = () => started.kill('SIGTERM');
  if (signal?.aborted) stop();
  else signal?.addEventListener('abort', stop, { once: true });
  return {
    get pid() {
      return started.pid;
    },
    stdin: { write: (text) => started.write(text), end: () => started.closeStdin() },
    onStdout: (listener) => started.onStdout(listener),
    onStderr: (listener) => started.onStderr(listener),
    onExit: (listener) => started.onExit(listener),
    onProcessExit: (listener) => started.onExit(listener),
    onError: (listener) => started.onError(listener),
    closeStdio: () => {},
    kill: (name) => started.kill(name),
  };
}

/** Converts the calls of a page's `QuibNative` to the interface that hosts are built on. */
export function browserApi(native: NativeDoor): QuibBrowserApi {
  const ask = <Answer>(channel: string, payload?: object) => native.invoke(channel, payload) as Promise<Answer>;
  const fs: HostFs = {
    readFile: async (path) => (await ask<{ content: string }>('fs.readFile', { path })).content,
    readFileBytes: async (path) => bytesOf((await ask<{ data: string }>('fs.readFileBytes', { path })).data),
    writeFile: (path, content) => ask('fs.writeFile', { path, content }),
    writeFileBytes: (path, bytes) => ask('fs.writeFileBytes', { path, data: textOf(bytes) }),
    mkdir: (path, { recursive } = {}) => ask('fs.mkdir', { path, recursive }),
    readdir: async (path) => (await ask<{ entries: HostDirent[] }>('fs.readdir', { path })).entries,
    stat: (path) => ask<HostStat>('fs.stat', { path }),
    statfs: (path) => ask<HostDiskSpace>('fs.statfs', { path }),
    exists: async (path) =>
      ask<{ exists: boolean }>('fs.exists', { path }).then(
        ({ exists }) => exists,
        () => false,
      ),
    rm: (path, { recursive, force } = {}) => ask('fs.rm', { path, recursive, force }),
    rename: (from, to) => ask('fs.rename', { from, to }),
    realpath: async (path) => (await ask<{ path: string }>('fs.realpath', { path })).path,
  };
  const secrets: HostSecrets = {
    get: async (key) => (await ask<{ value: string | null }>('secrets.get', { key })).value,
    set: (key, value) => ask('secrets.set', { key, value }),
    delete: (key) => ask('secrets.delete', { key }),
    list: async () => (await ask<{ keys: string[] }>('secrets.list')).keys,
  };
  return { fs, secrets, process: { spawn: (cmd, args, opts = {}) => processOf(native, { cmd, args, opts }) } };
}

/** The program gets its id only after a moment. Until then, everything sent to it and all its subscriptions wait in order. */
function processOf(
  native: NativeDoor,
  { opts, ...what }: { cmd: string; args: readonly string[]; opts: { env?: object | undefined } },
): QuibBrowserProcess {
  // Messages drop undefined values, which are what removes a variable.
  const env = opts.env && Object.fromEntries(Object.entries(opts.env).map(([name, value]) => [name, value ?? null]));
  const started = native.invoke('process.spawn', { ...what, opts: { ...opts, ...(env && { env }) } }) as Promise<{
    id: string;
    pid: number | null;
  }>;
  let pid: number | null = null;
  const ready = started.then((it) => {
    pid = it.pid;
    return it.id;
  });
  // `onError` reports a refused start.
  const then = (act: (id: string) => unknown) => void ready.then(act).catch(() => {});
  const exit = Promise.withResolvers<{ code: number | null }>();
  const failure = Promise.withResolvers<Error>();
  const follow = <News>(topic: string, hear: (news: News) => void) =>
    then((id) => {
      const stop = native.subscribe(`${topic}:${id}`, (news) => hear(news as News));
      void exit.promise.then(stop);
    });
  follow<{ err: string }>('process.error', ({ err }) => failure.resolve(new Error(err)));
  follow('process.exit', exit.resolve);
  ready.catch(failure.resolve);
  const output = (topic: string) => {
    const listeners: ((chunk: string) => void)[] = [];
    return (listener: (chunk: string) => void) => {
      if (listeners.push(listener) > 1) return;
      follow<{ chunk: string }>(topic, ({ chunk }) => {
        for (const one of listeners) one(chunk);
      });
    };
  };
  return {
    get pid() {
      return pid;
    },
    onStdout: output('process.stdout'),
    onStderr: output('process.stderr'),
    onExit: (listener) => void exit.promise.then(({ code }) => listener(code, null)),
    onError: (listener) => void failure.promise.then(listener),
    write: (data) => then((id) => native.invoke('process.write', { id, data })),
    closeStdin: () => then((id) => native.invoke('process.closeStdin', { id })),
    kill: (signal) => then((id) => native.invoke('process.kill', { id, signal })),
  };
}

const bytesOf = (text: string): Uint8Array => Uint8Array.from(text, (letter) => letter.charCodeAt(0));

/** Converted in chunks, since no call accepts as many arguments as a large file has bytes. */
function textOf(bytes: Uint8Array): string {
  const parts: string[] = [];
  for (let at = 0; at < bytes.length; at += 8192) parts.push(String.fromCharCode(...bytes.subarray(at, at + 8192)));
  return parts.join('');
}
