/**
 * One end of the socket between a document and the main process. Each text is answered once the other end has taken it, so that
 * whoever has much to say can wait for its listener.
 */
export type Said = { text: string; taken(): void };

const TAKEN = '';

export class Lane {
  readonly #write: (text: string) => void;
  readonly #take: (text: string) => void;
  #waiting: Said[] = [];

  constructor(write: (text: string) => void, take: (text: string) => void) {
    this.#write = write;
    this.#take = take;
  }

  /** Resolves when it has been taken. */
  say(text: string): Promise<void> {
    return new Promise((taken) => {
      this.#waiting.push({ text, taken });
      this.#write(text);
    });
  }

  heard(text: string): void {
    if (text === TAKEN) return this.#waiting.shift()?.taken();
    try {
      this.#take(text);
    } finally {
      queueMicrotask(() => this.#write(TAKEN)); // the page's own world hears it a moment later
    }
  }

  /** The socket is gone: what nobody has taken. */
  rest(): Said[] {
    return this.#waiting.splice(0);
  }
}
