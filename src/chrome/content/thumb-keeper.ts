/** Requests pictures of tabs, but no more often than they are worth. */
type Io = {
  webContentsIdOf(tabId: string): number;
  now(): number;
  capture(tabId: string, webContentsId: number): void;
};

export class ThumbKeeper {
  readonly #io: Io;
  readonly #minIntervalMs: number;
  readonly #taken = new Map<string, number>();

  constructor(io: Io, minIntervalMs = 20_000) {
    this.#io = io;
    this.#minIntervalMs = minIntervalMs;
  }

  capture(tabId: string): void {
    const webContentsId = this.#io.webContentsIdOf(tabId);
    const now = this.#io.now();
    if (webContentsId <= 0 || now - (this.#taken.get(tabId) ?? Number.NEGATIVE_INFINITY) < this.#minIntervalMs) return;
    this.#taken.set(tabId, now);
    this.#io.capture(tabId, webContentsId);
  }

  /** The page's appearance has changed, so the old picture is outdated. */
  settled(tabId: string): void {
    this.#taken.delete(tabId);
    this.capture(tabId);
  }

  forget(tabId: string): void {
    this.#taken.delete(tabId);
  }
}
