/**
 * Quitting: first whatever the windows are holding back, then the windows, then the child processes with one grace period, then the
 * engine. However the program ends, it ends here.
 */
import { flushFileWriters } from '../base/files.ts';
import type { ProcessReaper } from '../base/reaper.ts';
import { flushMainLog } from '../base/ulog.ts';

export type QuitSteps = {
  /** Called first of all: a launch that comes now waits for the end and then starts anew, instead of being lost with us. */
  refuseLaunches(): void;
  reaper: ProcessReaper;
  /** Ends the engine; the exit does not wait for it longer than `ENGINE_PATIENCE_MS`. */
  disposeEngine(): Promise<void>;
  /** Called when the disk does not take what has to be saved. */
  makeRoom(): void;
  exit(code: number): void;
};

/** Longer than the engine's own patience with itself, or nobody would end one that hangs. */
const ENGINE_PATIENCE_MS = 10_000;

export class Quit {
  readonly #steps: QuitSteps;
  readonly #beforeQuit: (() => void)[] = [];
  readonly #willQuit: (() => void)[] = [];
  #saveWindows: () => Promise<unknown> = async () => {};
  #saved: Promise<unknown> | null = null;
  #leaving: Promise<void> | null = null;
  #asked = false;
  /** The exit code, which tells the launcher whether to start the program again. */
  #code = 0;

  constructor(steps: QuitSteps) {
    this.#steps = steps;
  }

  get quitting(): boolean {
    return this.#asked;
  }

  /** `save` runs first of all, while the windows still work. It must end soon, whatever the windows do. */
  onSaveWindows(save: () => Promise<unknown>): void {
    this.#saveWindows = save;
  }

  /** The listener runs each time a quit is asked for, so perhaps more than once. Windows are still open the first time. */
  onBeforeQuit(listener: () => void): void {
    this.#beforeQuit.push(listener);
  }

  /** The listener runs once, when the children have ended and before the engine does. */
  onWillQuit(listener: () => void): void {
    this.#willQuit.push(listener);
  }

  /** May be called any number of times; the last close of a window during the grace does so as well. */
  async request(): Promise<void> {
    this.#leave();
    await this.#save();
    if (this.#leaving) return;
    this.#beforeQuit.forEach(quietly);
    const { reaper } = this.#steps;
    if (reaper.isDone()) void this.exitNow();
    else void reaper.killAll('SIGTERM', undefined, { early: true }).then(() => this.request());
  }

  /** A `request` that ends with a code of its own. */
  requestWith(code: number): void {
    this.#code = code;
    void this.request();
  }

  /** For the signals that end a process: the children get their grace, the windows are not asked. */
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
        this.#steps.disposeEngine().catch((error) => console.error('[quit] the engine did not end well:', error)),
        new Promise((resolve) => setTimeout(resolve, ENGINE_PATIENCE_MS)),
      ]);
      // Saves what the last pages wrote. The engine has ended, so its caches can make room on a full disk.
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
