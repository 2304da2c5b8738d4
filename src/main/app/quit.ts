/**
 * Quitting: first whatever the windows are holding back, then the windows, then the child processes with one grace period, then the
 * engine. However the program ends, it ends here.
 */
import { flushFileWriters } from '../base/files.ts';
import type { ProcessReaper } from '../base/reaper.ts';
import { flushMainLog } from '../base/ulog.ts';

export type QuitSteps = {
  /** Called first: a launch during the quit waits for the end and then starts a new browser, instead of being lost with this one. */
  refuseLaunches(): void;
  reaper: ProcessReaper;
  /** Shuts down the engine; the exit waits at most `ENGINE_PATIENCE_MS` for it. */
  disposeEngine(): Promise<void>;
  /** Called when the disk refuses data that must be saved. */
  makeRoom(): void;
  exit(code: number): void;
};

/** Longer than the engine's own shutdown timeout; otherwise, nobody would kill a hung engine. */
const ENGINE_PATIENCE_MS = 10_000;

export class Quit {
  readonly #steps: QuitSteps;
  readonly #beforeQuit: (() => void)[] = [];
  readonly #willQuit: (() => void)[] = [];
  #saveWindows: () => Promise<unknown> = async () => {};
  #saved: Promise<unknown> | null = null;
  #leaving: Promise<void> | null = null;
  #asked = false;
  /** The exit code tells the launcher whether to restart the program. */
  #code = 0;

  constructor(steps: QuitSteps) {
    this.#steps = steps;
  }

  get quitting(): boolean {
    return this.#asked;
  }

  /** `save` runs first, while the windows still work. It must finish soon, whatever the windows do. */
  onSaveWindows(save: () => Promise<unknown>): void {
    this.#saveWindows = save;
  }

  /** The listener runs on every quit request, so possibly more than once. The first time, windows are still open. */
  onBeforeQuit(listener: () => void): void {
    this.#beforeQuit.push(listener);
  }

  /** The listener runs once, after the children have ended and before the engine does. */
  onWillQuit(listener: () => void): void {
    this.#willQuit.push(listener);
  }

  /** Safe to call repeatedly; closing the last window during the grace period calls it too. */
  async request(): Promise<void> {
    this.#leave();
    await this.#save();
    if (this.#leaving) return;
    this.#beforeQuit.forEach(quietly);
    const { reaper } = this.#steps;
    if (reaper.isDone()) void this.exitNow();
    else void reaper.killAll('SIGTERM', undefined, { early: true }).then(() => this.request());
  }

  /** Like `request`, but with its own exit code. */
  requestWith(code: number): void {
    this.#code = code;
    void this.request();
  }

  /** For termination signals: the children get their grace period, but windows are not asked. */
  async onSignal(): Promise<void> {
    this.#leave();
    await Promise.all([this.#save(), this.#steps.reaper.killAll('SIGTERM', undefined, { early: true })]);
    await this.exitNow();
  }

  #leave(): void {
    this.#asked = true;
    this.#steps.refuseLaunches();
  }

  #save(): Promise<unknown> {
    return (this.#saved ??= this.#saveWindows());
  }

  exitNow(code = this.#code): Promise<void> {
    this.#leave();
    this.#leaving ??= (async () => {
      this.#willQuit.forEach(quietly);
      flushFileWriters();
      await Promise.race([
        this.#steps
          .disposeEngine()
          .catch((error) => console.error('[quit] the engine did not shut down cleanly:', error)),
        new Promise((resolve) => setTimeout(resolve, ENGINE_PATIENCE_MS)),
      ]);
      // Saves what the last pages wrote. The engine has ended, so its caches can be deleted if the disk is full.
      if (!flushFileWriters()) {
        this.#steps.makeRoom();
        flushFileWriters();
      }
      flushMainLog();
      this.#steps.exit(code);
    })();
    return this.#leaving;
  }
}

function quietly(run: () => void): void {
  try {
    run();
  } catch (error) {
    console.error('[quit]', error);
  }
}
