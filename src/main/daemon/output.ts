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
  /** Output that nobody has been told yet. */
  #kept: string[] = [];
  /** Told, and not heard yet: the next parts are on their way while the readers still have some. */
  #underway = 0;
  /** So many at the beginning of what is kept were told to a page that had gone. */
  #returned = 0;
  /** Nothing more is told until that is heard or has returned, or somebody would hear it in another order. */
  #isSettling = false;
  #heard = Promise.withResolvers<void>();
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
