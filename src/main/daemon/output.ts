/** What a program writes, for pages that come and go. Nobody misses the beginning, and a slow reader holds the program. */
import type { Readable } from 'node:stream';

/** Resolves when it has been heard, with false when nobody was there any more. */
export type Hear = (chunk: string) => unknown;

/** So much waits for a reader in memory; then the program waits too. */
const KEPT_CHARACTERS = 1_000_000;
/** Small parts are told as one. Large ones stay apart: to put them together is slower than to tell them. */
const PART_CHARACTERS = 64_000;
/** A page that is loaded anew is back by then. Without a reader the program goes on, and only its last words are kept. */
const PATIENCE_MS = 5000;

export type OutputOptions = { encoding?: BufferEncoding; patienceMs?: number };

export class Output {
  readonly #patienceMs: number;
  readonly #readers = new Set<Hear>();
  /** What nobody has been told yet. It grows while they listen, so that a program with much to say says more at once. */
  #kept: string[] = [];
  #telling: Promise<void> | null = null;
  #come: (() => void) | null = null;
  /** Waited for a reader in vain. */
  #isAlone = false;
  /** All of it was read and told, or nobody wanted it. */
  readonly ended: Promise<void>;

  /** With endless patience nothing is ever lost, and whoever writes waits. */
  constructor(stream: Readable | null, { encoding = 'utf8', patienceMs = PATIENCE_MS }: OutputOptions = {}) {
    this.#patienceMs = patienceMs;
    this.ended = stream ? this.#pump(stream.setEncoding(encoding)) : Promise.resolve();
  }

  /** Begins with what nobody has heard yet. */
  follow(hear: Hear): () => void {
    this.#readers.add(hear);
    this.#isAlone = false;
    this.#wake();
    this.#come?.();
    return () => void this.#readers.delete(hear);
  }

  async #pump(stream: Readable): Promise<void> {
    try {
      for await (const chunk of stream as AsyncIterable<string>) {
        const last = this.#kept.at(-1);
        if (last !== undefined && last.length + chunk.length < PART_CHARACTERS) this.#kept.splice(-1, 1, last + chunk);
        else this.#kept.push(chunk);
        this.#wake();
        while (this.#isFull()) {
          if (this.#telling) await this.#telling;
          else if (this.#isAlone || !(await this.#waitForReader())) this.#kept.shift();
        }
      }
    } catch {
      /* the program is gone, and what it had to say with it */
    }
    await this.#telling;
  }

  #isFull(): boolean {
    return this.#kept.reduce((sum, { length }) => sum + length, 0) >= KEPT_CHARACTERS;
  }

  #wake(): void {
    if (this.#kept.length > 0 && this.#readers.size > 0) this.#telling ??= this.#tell();
  }

  /** Until there is nothing more, or nobody. */
  async #tell(): Promise<void> {
    while (this.#kept.length > 0 && this.#readers.size > 0) {
      const parts = this.#kept.splice(0);
      const heard = await Promise.all(parts.map((part) => this.#tellAll(part)));
      this.#kept.unshift(...parts.filter((_, index) => !heard[index])); // the page went meanwhile: its next document hears it
    }
    this.#telling = null;
  }

  async #tellAll(part: string): Promise<boolean> {
    const heard = await Promise.all(
      [...this.#readers].map(async (hear) => (await hear(part)) !== false || !this.#readers.delete(hear)),
    );
    return heard.includes(true);
  }

  #waitForReader(): Promise<boolean> {
    return new Promise((resolve) => {
      const settle = (isThere: boolean) => {
        clearTimeout(timer);
        this.#come = null;
        this.#isAlone = !isThere;
        resolve(isThere);
      };
      const timer = this.#patienceMs === Infinity ? undefined : setTimeout(() => settle(false), this.#patienceMs);
      this.#come = () => settle(true);
    });
  }
}
