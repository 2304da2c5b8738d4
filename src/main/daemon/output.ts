/** The output of a program, for pages that come and go. Nobody misses the beginning, and a slow reader holds up the program. */
import type { Readable } from 'node:stream';

/** Receives a chunk of output. Resolves once the reader has it, with false if the reader was gone. */
export type Hear = (chunk: string) => unknown;

/** How many characters to buffer for a reader before pausing the program. */
const KEPT_CHARACTERS = 1_000_000;
/** Shorter chunks are joined before sending. Longer ones stay separate, since joining them is slower than sending them. */
const PART_CHARACTERS = 64_000;
/**
 * How long output waits for a reader: a reloading page is back by then. After that, the program continues, and only its last output is
 * kept.
 */
const PATIENCE_MS = 5000;

export type OutputOptions = { encoding?: BufferEncoding; patienceMs?: number };

export class Output {
  readonly #patienceMs: number;
  readonly #readers = new Set<Hear>();
  /** Output not sent to any reader yet. */
  #kept: string[] = [];
  /** Characters in flight. The next chunks are sent while the readers still have some to process. */
  #underway = 0;
  /** How many chunks at the start of `#kept` were returned because they were sent to a page that was gone. */
  #returned = 0;
  /** Set while chunks in flight must be received or returned. Nothing more is sent until then, to keep the output in order. */
  #isSettling = false;
  #heard = Promise.withResolvers<void>();
  #come: (() => void) | null = null;
  /** Set after the output has waited for a reader in vain. */
  #isAlone = false;
  /** Resolves when all output has been read and delivered, or when nobody wanted it. */
  readonly ended: Promise<void>;

  /** With an infinite `patienceMs`, nothing is ever lost, and the writing program waits. */
  constructor(stream: Readable | null, { encoding = 'utf8', patienceMs = PATIENCE_MS }: OutputOptions = {}) {
    this.#patienceMs = patienceMs;
    this.ended = stream ? this.#pump(stream.setEncoding(encoding)) : Promise.resolve();
  }

  /** Starts with output that nobody has received yet. */
  follow(hear: Hear): () => void {
    this.#readers.add(hear);
    this.#isAlone = false;
    this.#isSettling = this.#underway > 0;
    this.#tell();
    this.#come?.();
    return () => void this.#readers.delete(hear);
  }

  async #pump(stream: Readable): Promise<void> {
    try {
      for await (const chunk of stream as AsyncIterable<string>) {
        const last = this.#kept.at(-1);
        if (last !== undefined && last.length + chunk.length < PART_CHARACTERS) this.#kept.splice(-1, 1, last + chunk);
        else this.#kept.push(chunk);
        this.#tell();
        while (this.#isFull()) {
          if (this.#underway > 0) await this.#heard.promise;
          else if (this.#isAlone || !(await this.#waitForReader())) this.#kept.shift();
        }
      }
    } catch {
      /* the program is gone, and what it had to say with it */
    }
    while (this.#underway > 0) await this.#heard.promise;
  }

  #isFull(): boolean {
    return this.#kept.reduce((sum, { length }) => sum + length, this.#underway) >= KEPT_CHARACTERS;
  }

  #tell(): void {
    while (this.#readers.size > 0 && !this.#isSettling && this.#kept.length > 0) {
      const isWorthwhile = this.#underway === 0 || this.#kept.length > 1 || this.#kept[0]!.length > PART_CHARACTERS / 2;
      if (!isWorthwhile) return; // more output arrives while the readers process this chunk
      const part = this.#kept.shift()!;
      this.#underway += part.length;
      void this.#tellAll(part).then((isHeard) => {
        this.#underway -= part.length;
        if (!isHeard) this.#kept.splice(this.#returned++, 0, part); // the page's next document gets this chunk
        this.#isSettling = this.#underway > 0 && (this.#isSettling || !isHeard);
        if (this.#underway === 0) this.#returned = 0;
        this.#tell();
        this.#heard.resolve();
        this.#heard = Promise.withResolvers();
      });
    }
  }

  async #tellAll(part: string): Promise<boolean> {
    const heard = await Promise.all(
      [...this.#readers].map(async (hear) => {
        const isHeard = (await hear(part)) !== false;
        if (!isHeard) this.#readers.delete(hear);
        return isHeard;
      }),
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
