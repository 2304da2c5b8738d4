/** Ends every child process: in order at a quit, and at once at process exit. */
import { spawnSync } from 'node:child_process';

export type ReaperEntry = {
  /** Identifies the owner: "gated:<command>", "pty:<id>", "task:<id>". */
  label: string;
  pid?: number;
  /** The child leads its own process group, and SIGKILL goes to the whole group. */
  detached: boolean;
  kill(signal: NodeJS.Signals): void;
};

export type ReaperDeps = {
  runSync(command: string, args: string[]): void;
  signal(pid: number, signal: NodeJS.Signals): void;
  platform: NodeJS.Platform;
};

const GRACE_MS = 2000;

export class ProcessReaper {
  readonly #entries = new Map<number, ReaperEntry>();
  readonly #sweeps: (() => unknown)[] = [];
  readonly #deps: ReaperDeps;
  #next = 1;
  #killing: Promise<void> | null = null;
  #done = false;

  constructor(deps: Partial<ReaperDeps> = {}) {
    this.#deps = {
      runSync: (command, args) => void spawnSync(command, args, { stdio: 'ignore', windowsHide: true }),
      signal: (pid, signal) => void process.kill(pid, signal),
      platform: process.platform,
      ...deps,
    };
  }

  register(entry: ReaperEntry): () => void {
    const number = this.#next++;
    this.#entries.set(number, entry);
    return () => void this.#entries.delete(number);
  }

  /** For cleanup without a process id; runs during the grace period. */
  onSweep(teardown: () => unknown): void {
    this.#sweeps.push(teardown);
  }

  isDone(): boolean {
    return this.#done;
  }

  size(): number {
    return this.#entries.size;
  }

  /**
   * Asks every child to end, then kills what is left after the grace period. A second call joins the first. With `early`, the grace period
   * ends as soon as all children and cleanups have finished.
   */
  killAll(first: NodeJS.Signals = 'SIGTERM', graceMs: number = GRACE_MS, { early = false } = {}): Promise<void> {
    if (this.#killing) return this.#killing;
    if (this.#done) return Promise.resolve();
    const until = Date.now() + graceMs;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#killing = promise.then(() => this.killAllSync());
    for (const entry of [...this.#entries.values()]) quietly(() => entry.kill(first));
    let running = this.#sweeps.length;
    for (const teardown of this.#sweeps)
      void (async () => teardown())()
        .catch(() => {})
        .then(() => running--);
    const look = () => {
      const left = until - Date.now();
      if (left <= 0 || (early && running === 0 && this.#entries.size === 0)) resolve();
      else setTimeout(look, early ? Math.min(left, 20) : left);
    };
    look();
    return this.#killing;
  }

  killAllSync(): void {
    for (const entry of [...this.#entries.values()]) this.#hardKill(entry);
    this.#done = true;
  }

  #hardKill({ pid, detached }: ReaperEntry): void {
    if (!pid) return;
    quietly(() => {
      if (this.#deps.platform === 'win32') this.#deps.runSync('taskkill', ['/pid', String(pid), '/T', '/F']);
      else this.#deps.signal(detached ? -pid : pid, 'SIGKILL');
    });
  }
}

export const reaper = new ProcessReaper();

function quietly(run: () => void): void {
  try {
    run();
  } catch {
    /* the child is gone already */
  }
}
