/**
 * One end of the socket between a document and the main process. Each end says how much it has taken when it is asked, so that whoever
 * has a lot to send can wait for the listener.
 */
export type Said = { text: string; taken(): void };

// Asks the other end how much it has received. No message starts like this.
const ASK = '?';
const TAKEN = '!';
/** Starts a message that says how many parts of a long one follow. */
const IN_PARTS = '+';
/** Larger writes allocate new memory each time, which is slower than everything else. What fits in a pipe's buffer is sent whole. */
const PART = 66_000;
/** An acknowledgment costs as much as a message, so it is requested only after this many characters, or after a short pause. */
const MUCH = 250_000;
const PAUSE_MS = 2;

export class Lane {
  readonly #write: (text: string) => void;
  readonly #take: (text: string) => void;
  #waiting: Said[] = [];
  #unasked = 0;
  #pause: ReturnType<typeof setTimeout> | undefined;
  #taken = 0;
  #parts: string[] = [];
  #missing = 0;

  constructor(write: (text: string) => void, take: (text: string) => void) {
    this.#write = write;
    this.#take = take;
  }

  /** Resolves when the other end has received the text. */
  say(text: string): Promise<void> {
    return new Promise((taken) => {
      this.#waiting.push({ text, taken });
      if (text.length > PART) this.#writeParts(text);
      else this.#write(text);
      this.#unasked += text.length;
      if (this.#unasked > MUCH) this.#ask();
      else this.#pause ??= setTimeout(() => this.#ask(), PAUSE_MS);
    });
  }

  heard(text: string): void {
    if (this.#missing > 0) {
      this.#parts.push(text);
      if (--this.#missing > 0) return;
      return this.#hear(this.#parts.splice(0).join(''));
    }
    if (text.startsWith(IN_PARTS)) {
      this.#missing = Number(text.slice(IN_PARTS.length));
      return;
    }
    if (text === ASK) return queueMicrotask(() => this.#answer()); // the page's own world receives the last one a moment later
    if (text.startsWith(TAKEN)) {
      for (const { taken } of this.#waiting.splice(0, Number(text.slice(TAKEN.length)))) taken();
      return;
    }
    this.#hear(text);
  }

  #hear(text: string): void {
    this.#taken++;
    this.#take(text);
  }

  #writeParts(text: string): void {
    const parts: string[] = [];
    for (let at = 0; at < text.length; ) {
      const end = at + PART;
      // Half a character would be lost in transit.
      const part = text.slice(at, isFirstHalf(text.charCodeAt(end - 1)) ? end - 1 : end);
      parts.push(part);
      at += part.length;
    }
    this.#write(IN_PARTS + parts.length);
    for (const part of parts) this.#write(part);
  }

  /** The socket is gone: returns what the other end has not acknowledged. */
  rest(): Said[] {
    clearTimeout(this.#pause);
    return this.#waiting.splice(0);
  }

  #ask(): void {
    clearTimeout(this.#pause);
    this.#pause = undefined;
    this.#unasked = 0;
    this.#write(ASK);
  }

  #answer(): void {
    this.#write(TAKEN + this.#taken);
    this.#taken = 0;
  }
}

const isFirstHalf = (code: number): boolean => code >= 0xd800 && code < 0xdc00;
