/**
 * The server behind the client: one child process for all windows. The first window starts it and the last one ends it; when it
 * crashes it comes back.
 */

import { existsSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { type Child, startChild } from '../../main/base/children.ts';
import { isOwnPort } from '../../main/base/own-port.ts';
import { appendToLogFile, log, scrubAddresses } from '../../main/base/ulog.ts';
import { holdOtherAddress } from './other-address.ts';

export type StartupProgress = { stage: string; message: string };

type Parts = {
  /** The sidecar's first script. */
  entry: string;
  /** Where the sidecar finds what only this program can do, and the token that lets it in there. */
  ipc: { port: number; token: string };
  isLocal: boolean;
  /** Whether the program is ending: then the sidecar does not come back. */
  isEnding(): boolean;
  /** Says how far the start of the sidecar is. */
  tell(progress: StartupProgress): void;
  /** The sidecar has ended, and anybody may listen at its port. */
  gone(port: number): void;
  /** The sidecar has crashed and is back, at another port. */
  cameBack(port: number): void;
  /** The sidecar has ended and does not come back by itself. */
  gaveUp(problem: string): void;
  /** A sign-in that it has sent the user out for is done. */
  signedIn(): void;
};
type Running = { child: Child; port: number };
type Waits = Partial<typeof WAITS>;

/** What words in the sidecar's output say of its start. The first row that fits counts. */
const STAGES: [words: RegExp, stage: string, message: string][] = [
  [/PostgreSQL/, 'postgres', 'Downloading local database (one-time, ~80 MB)…'],
  [/NATS/, 'nats', 'Downloading message bus…'],
  [/binaries\.ensure|Binary downloads/, 'binaries', 'Downloading runtime binaries…'],
  [/uv pip|python|embedding/, 'python', 'Installing Python toolchain…'],
  [/server\.start/, 'server', 'Starting server…'],
  [/Server running|listening|[sS][tT][aA][rR][tT][eE][dD]/, 'ready', 'Ready'],
];
const READY = { stage: 'ready', message: 'Ready' };
const WAITS = { poll: 500, heartbeat: 60_000, start: 15 * 60_000, again: 1000, calm: 60_000, grace: 3000 };
/** After so many crashes within a minute the sidecar is not started again. */
const MOST_CRASHES = 3;
const SIGNED_IN = '__VANTLE_OAUTH_COMPLETE__';
const HEAP = '--max-old-space-size=4096';

/** What a line of the sidecar's output says of its start. Lines may begin with the time. */
export function classifySidecarLine(line: string): StartupProgress | null {
  const body = line.replace(/^\s*\[[\d:.TZ-]+\]\s*/, '').trim();
  const found = STAGES.find(([words]) => words.test(body));
  return found ? { stage: found[1], message: found[2] } : null;
}

export class Sidecar {
  readonly #parts: Parts;
  readonly #waits: typeof WAITS;
  #running: Running | null = null;
  #starting: { port: Promise<number>; stop: AbortController } | null = null;
  #crashes: number[] = [];
  #stops = 0;

  constructor(parts: Parts, waits: Waits = {}) {
    this.#parts = parts;
    this.#waits = { ...WAITS, ...waits };
  }

  /** The port where it serves the client. Whoever asks while it starts waits for the same start; after a failure the next one tries anew. */
  ensure(): Promise<number> {
    if (this.#running) {
      this.#parts.tell(READY);
      return Promise.resolve(this.#running.port);
    }
    if (this.#starting) return this.#starting.port;
    const stop = new AbortController();
    const port = this.#start(stop.signal).finally(() => {
      if (this.#starting?.stop === stop) this.#starting = null;
    });
    this.#starting = { port, stop };
    return port;
  }

  /** Ends the sidecar, also while it is still starting. */
  async stop(): Promise<void> {
    this.#stops++;
    this.#starting?.stop.abort();
    this.#starting = null;
    const running = this.#running;
    this.#running = null;
    await running?.child.end(this.#waits.grace);
  }

  async #start(stopped: AbortSignal): Promise<number> {
    const { entry, ipc, isLocal, tell } = this.#parts;
    if (!existsSync(entry)) throw new Error(`There is no sidecar at ${entry}`);
    const port = await findFreePort();
    stopped.throwIfAborted();
    const folder = dirname(entry);
    const settings = join(folder, '.env');
    const child = startChild(process.execPath, [...(existsSync(settings) ? [`--env-file=${settings}`] : []), entry], {
      label: 'sidecar',
      cwd: folder,
      stdio: ['ignore', 'pipe', 'pipe'],
      env: {
        PORT: String(port),
        SHELL_IPC_PORT: String(ipc.port),
        SHELL_IPC_TOKEN: ipc.token,
        SHELL_PARENT_PID: String(process.pid),
        NODE_OPTIONS: `${process.env.NODE_OPTIONS ?? ''} ${HEAP}`.trim(),
        ...(isLocal && { QUIBNET_LOCAL: '1' }),
      },
    });
    let stage = 'spawn';
    const ready = Promise.withResolvers<void>();
    const ended = new AbortController();
    const look = async () => {
      if (!(await answers(port)) || ended.signal.aborted) return;
      log('[sidecar] poll detected ready');
      ready.resolve();
    };
    this.#follow(child, (progress) => {
      stage = progress.stage;
      // The word for "ready" may speak of anything, so we look whether the sidecar serves its page.
      if (stage === 'ready') void look();
      else tell(progress);
    });
    const begun = Date.now();
    const timers = [
      setInterval(look, this.#waits.poll),
      setInterval(() => {
        const seconds = Math.round((Date.now() - begun) / 1000);
        console.warn(`[sidecar] still starting after ${seconds}s (stage=${stage})`);
      }, this.#waits.heartbeat).unref(),
      setTimeout(() => {
        complain(`[sidecar] timeout — not ready after 15 minutes (stage=${stage})`);
        ready.reject(new Error('Sidecar failed to start within 15 minutes'));
      }, this.#waits.start).unref(),
    ];
    void child.exited.then(({ code, signal, error }) => {
      log(`[sidecar] exited code=${code} signal=${signal}`);
      if (error) return ready.reject(error);
      const how = signal
        ? `was ended by ${signal}`
        : code
          ? `exited with code ${code}`
          : 'exited before becoming ready';
      ready.reject(new Error(`Sidecar ${how}`));
    });
    stopped.addEventListener('abort', () => ready.reject(new Error('Sidecar is no longer wanted')));
    try {
      await ready.promise;
    } catch (error) {
      complain(`[sidecar] did not start (stage=${stage}): ${(error as Error).message}`);
      void child.end(this.#waits.grace); // or the next sidecar would meet this one on the same data
      throw error;
    } finally {
      ended.abort();
      for (const timer of timers) clearTimeout(timer);
    }
    const held = await holdOtherAddress(port);
    void child.exited.then(() => held?.close());
    if (!isOwnPort(port)) {
      void child.end(this.#waits.grace);
      throw new Error(`Another user of this machine listens at port ${port}`);
    }
    log('[sidecar] ready, resolving');
    const running = { child, port };
    this.#running = running;
    void child.exited.then(({ code, signal }) => this.#ended(running, code, signal));
    return port;
  }

  #follow({ stdout, stderr }: Child, heard: (progress: StartupProgress) => void): void {
    lines(stdout, (line) => {
      log(`[sidecar:out] ${line}`);
      if (line.includes(SIGNED_IN)) this.#parts.signedIn();
      const progress = classifySidecarLine(line);
      if (progress) heard(progress);
    });
    lines(stderr, (line) => log(`[sidecar:err] ${line}`)); // the sidecar's own affair, which no report takes along
  }

  async #ended(running: Running, code: number | null, signal: string | null): Promise<void> {
    this.#parts.gone(running.port);
    if (this.#running !== running || this.#parts.isEnding()) return; // we have ended it
    this.#running = null;
    void running.child.end(0); // programs that the sidecar has left behind
    if (!signal && !code) return this.#parts.gaveUp('The sidecar has ended.');
    const now = Date.now();
    this.#crashes = [...this.#crashes.filter((time) => now - time < this.#waits.calm), now];
    complain(`[sidecar] ${signal ? `killed by signal ${signal}` : `crashed with code ${code}`}`);
    if (this.#crashes.length >= MOST_CRASHES) {
      this.#crashes = [];
      return this.#parts.gaveUp(`The sidecar has crashed ${MOST_CRASHES} times within a minute.`);
    }
    log('[sidecar] restarting in 1s…');
    const stops = this.#stops;
    await delay(this.#waits.again, null, { ref: false });
    if (stops !== this.#stops) return;
    try {
      this.#parts.cameBack(await this.ensure());
    } catch (error) {
      this.#parts.gaveUp((error as Error).message);
    }
  }
}

/** Logs the line, also where reports take it along. */
function complain(line: string): void {
  console.error(line);
  appendToLogFile(`[${new Date().toISOString()}] ERROR ${scrubAddresses(line)}`);
}

function lines(output: Readable | null, hear: (line: string) => void): void {
  if (!output) return;
  createInterface({ input: output, crlfDelay: Infinity }).on('line', (line) => {
    if (line.trim()) hear(line.trim());
  });
}

const answers = (port: number): Promise<boolean> =>
  fetch(`http://127.0.0.1:${port}/`, { signal: AbortSignal.timeout(5000) }).then(
    async (reply) => {
      await reply.body?.cancel();
      return reply.ok;
    },
    () => false,
  );

async function findFreePort(): Promise<number> {
  const server = createServer();
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
  const { port } = server.address() as AddressInfo;
  await new Promise((resolve) => server.close(resolve));
  return port;
}
