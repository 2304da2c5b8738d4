export type FlusherTiming = { debounceMs: number; maxWaitMs: number; againMs: number; longestAgainMs: number };
const TIMING: FlusherTiming = { debounceMs: 600, maxWaitMs: 2000, againMs: 1000, longestAgainMs: 60_000 };

/** Debounces changes, but sends no later than `maxWaitMs` after the first. Sends one at a time, and retries with growing delays. */
export class Flusher {
  readonly #send: () => Promise<unknown>;
  readonly #timing: FlusherTiming;
  #quiet: NodeJS.Timeout | null = null;
  #latest: NodeJS.Timeout | null = null;
  #pause: number;
  #isSending = false;
  #hasMore = false;
  #isStopped = false;

  /** `send` sends everything that has changed so far, and throws if it must be retried. */
  constructor(send: () => Promise<unknown>, timing: Partial<FlusherTiming> = {}) {
    this.#send = send;
    this.#timing = { ...TIMING, ...timing };
    this.#pause = this.#timing.againMs;
  }

  /** Call this when something has changed. */
  arm(): void {
    if (this.#isStopped) return;
    this.#hasMore = true;
    if (this.#isSending) return;
    const { debounceMs, maxWaitMs } = this.#timing;
    if (this.#quiet) clearTimeout(this.#quiet);
    this.#quiet = setTimeout(() => void this.flushNow(), debounceMs).unref();
    this.#latest ??= setTimeout(() => void this.flushNow(), maxWaitMs).unref();
  }

  async flushNow(): Promise<void> {
    if (this.#isSending) this.#hasMore = true;
    if (this.#isSending || this.#isStopped) return;
    this.#clear();
    this.#isSending = true;
    this.#hasMore = false;
    try {
      await this.#send();
      this.#isSending = false;
      this.#pause = this.#timing.againMs;
      if (this.#hasMore) this.arm();
    } catch {
      this.#isSending = false;
      if (this.#isStopped) return;
      this.#latest = setTimeout(() => void this.flushNow(), this.#pause).unref();
      this.#pause = Math.min(this.#pause * 2, this.#timing.longestAgainMs);
    }
  }

  stop(): void {
    this.#isStopped = true;
    this.#clear();
  }

  #clear(): void {
    for (const timer of [this.#quiet, this.#latest]) if (timer) clearTimeout(timer);
    this.#quiet = null;
    this.#latest = null;
  }
}
