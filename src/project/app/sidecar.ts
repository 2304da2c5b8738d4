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
  /** The sidecar's entry script. */
  entry: string;
  /** The port and token with which the sidecar calls this program. */
  ipc: { port: number; token: string };
  isLocal: boolean;
  /** Whether the program is quitting; the sidecar is then not restarted. */
  isEnding(): boolean;
  /** Reports the progress of the sidecar's start. */
  tell(progress: StartupProgress): void;
  /** The sidecar has exited, and any program may now listen on its port. */
  gone(port: number): void;
  /** The sidecar has crashed and restarted on another port. */
  cameBack(port: number): void;
  /** The sidecar has exited and will not restart on its own. */
  gaveUp(problem: string): void;
  /** A sign-in that it started in the user's browser is complete. */
  signedIn(): void;
};
type Running = { child: Child; port: number };
type Waits = Partial<typeof WAITS>;

/** Which words in the sidecar's output indicate which stage of its start. The first match applies. */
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
/** After this many crashes within a minute, the sidecar is not restarted. */
const MOST_CRASHES = 3;
const SIGNED_IN = '__VANTLE_OAUTH_COMPLETE__';
const HEAP = '--max-old-space-size=4096';

/** The startup stage that a line of the sidecar's output indicates. Lines may begin with a timestamp. */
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

  /**
   * Returns the port on which it serves the client. Concurrent callers share the same start; after a failure, the next call tries again.
   */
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

  /** Stops the sidecar, even while it is starting. */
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
      marked: true, // it may start builds in sessions of their own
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
      // The word "ready" could refer to anything, so we check whether the sidecar serves its page.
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
      void child.end(this.#waits.grace); // otherwise, the next sidecar would run into this one on the same data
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
    lines(stderr, (line) => log(`[sidecar:err] ${line}`)); // only logged locally, never included in reports
  }

  async #ended(running: Running, code: number | null, signal: string | null): Promise<void> {
    this.#parts.gone(running.port);
    if (this.#running !== running || this.#parts.isEnding()) return; // we stopped it ourselves
    this.#running = null;
    void running.child.end(0); // kills processes that the sidecar left behind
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

/** Logs the line, including where reports pick it up. */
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
