/** What a program writes, for pages that come and go. Nobody misses the beginning, and a slow reader holds the program. */
import type { Readable } from 'node:stream';

/** Resolves when the next part may come. */
export type Hear = (chunk: string) => unknown;

/** So much waits for a reader in memory; then the program waits too. */
const KEPT_CHARACTERS = 1_000_000;
/** A page that is loaded anew is back by then. Without a reader the program goes on, and only its last words are kept. */
const PATIENCE_MS = 5000;

export class Output {
  readonly #readers = new Set<Hear>();
  #kept = '';
  #come: (() => void) | null = null;
  /** All of it was read and told, or nobody wanted it. */
  readonly ended: Promise<void>;

  constructor(stream: Readable | null) {
    this.ended = stream ? this.#pump(stream.setEncoding('utf8')) : Promise.resolve();
  }

  /** Begins with what nobody has heard yet. */
  follow(hear: Hear): () => void {
    const first = this.#readers.size === 0 ? this.#kept : '';
    if (first) {
      this.#kept = '';
      void hear(first);
    }
    this.#readers.add(hear);
    this.#come?.();
    return () => void this.#readers.delete(hear);
  }

  async #pump(stream: Readable): Promise<void> {
    try {
      for await (const chunk of stream as AsyncIterable<string>) {
        if (this.#readers.size === 0) {
          this.#kept += chunk;
          if (this.#kept.length < KEPT_CHARACTERS || (await this.#waitForReader())) continue;
          this.#kept = this.#kept.slice(-KEPT_CHARACTERS);
        } else await Promise.all([...this.#readers].map((hear) => hear(chunk)));
      }
    } catch {
      /* the program is gone, and what it had to say with it */
    }
  }

  #waitForReader(): Promise<boolean> {
    return new Promise((resolve) => {
      const settle = (isThere: boolean) => {
        clearTimeout(timer);
        this.#come = null;
        resolve(isThere);
      };
      const timer = setTimeout(() => settle(false), PATIENCE_MS);
      this.#come = () => settle(true);
    });
  }
}
