/** The output of a program, for pages that come and go. Nobody misses the beginning, and a slow reader holds up the program. */
import type { Readable } from 'node:stream';

/** Gets a part of the output. Resolves when the reader has heard it, with false when the reader had gone. */
export type Hear = (chunk: string) => unknown;

/** So many characters wait in memory for a reader; then the program has to wait too. */
const KEPT_CHARACTERS = 1_000_000;
/** Shorter parts are put together before they are told. Longer ones stay apart, since joining them is slower than telling them. */
const PART_CHARACTERS = 64_000;
/**
 * How long output waits for a reader: a page that is loaded anew is back by then. After that the program goes on, and only its last words
 * are kept.
 */
const PATIENCE_MS = 5000;

export type OutputOptions = { encoding?: BufferEncoding; patienceMs?: number };

export class Output {
  readonly #patienceMs: number;
  readonly #readers = new Set<Hear>();
  /** Output that nobody has been told yet. */
  #kept: string[] = [];
  /** How many parts were told and not heard yet: the next parts are on their way while the readers still have some. */
  #underway = 0;
  /** How many parts at the beginning of `#kept` have come back, since they were told to a page that had gone. */
  #returned = 0;
  /**
   * Set while parts that are under way must be heard or come back. Nothing more is told until then, or a reader would hear the parts in
   * another order.
   */
  #isSettling = false;
  #heard = Promise.withResolvers<void>();
  #come: (() => void) | null = null;
  /** Set when the output has waited for a reader in vain. */
  #isAlone = false;
  /** Resolves when all output was read and told, or when nobody wanted it. */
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
      if (!isWorthwhile) return; // more output comes while the listeners take this part
      const part = this.#kept.shift()!;
      this.#underway += part.length;
      void this.#tellAll(part).then((isHeard) => {
        this.#underway -= part.length;
        if (!isHeard) this.#kept.splice(this.#returned++, 0, part); // the page's next document hears this part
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
