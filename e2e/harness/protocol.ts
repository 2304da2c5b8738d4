/** Our own line to the engine, beside the main process's pipe, so that a test disturbs nothing. */
// biome-ignore lint/suspicious/noExplicitAny: hundreds of records, of which a test reads a few fields
export type Fields = Record<string, any>;

/** The page was closed before it answered. */
export class PageGone extends Error {}

/** The longest wait for the engine's answer. Nothing we ask for here takes that long, even on a busy machine. */
const TIMEOUT = 60_000;

/**
 * One request that is still unanswered. The method is kept for error messages, and the session so
 * that the end of a page fails its own requests alone.
 */
type Waiting = {
  method: string;
  sessionId?: string;
  resolve: (result: Fields) => void;
  reject: (error: Error) => void;
  timer: NodeJS.Timeout;
};

/**
 * Answers are matched to requests by id, since they may come in another order. Answers, timeouts
 * and lost pages all end in #settle, so a request has one outcome.
 */
export class Protocol {
  readonly #socket: WebSocket;
  readonly #waiting = new Map<number, Waiting>();
  readonly #listeners = new Set<(method: string, params: Fields, sessionId?: string) => void>();
  #lastId = 0;

  static async connect(address: string): Promise<Protocol> {
    const socket = new WebSocket(address);
    await new Promise((resolve, reject) => {
      socket.onopen = resolve;
      socket.onerror = () => reject(new Error(`The engine does not answer at ${address}.`));
    });
    return new Protocol(socket);
  }

  constructor(socket: WebSocket) {
    this.#socket = socket;
    socket.onmessage = ({ data }) => this.#receive(JSON.parse(String(data)) as Fields);
    socket.onclose = () => {
      // A Map allows deletion during iteration, so #settle can remove each entry here.
      for (const [id, { method }] of this.#waiting) this.#settle(id, new Error(`${method}: the engine is gone`));
    };
  }

  send(method: string, params: Fields = {}, sessionId?: string): Promise<Fields> {
    // A closed WebSocket drops what it is given without an error, so the caller would learn of it
    // only after the full timeout.
    if (this.#socket.readyState !== WebSocket.OPEN) return Promise.reject(new Error(`${method}: the engine is gone`));
    const id = ++this.#lastId;
    this.#socket.send(JSON.stringify({ id, method, params, sessionId }));
    return new Promise((resolve, reject) => {
      const timer = setTimeout(
        () => this.#settle(id, new Error(`${method}: no answer${params.expression ? ` to ${params.expression}` : ''}`)),
        TIMEOUT,
      );
      // Registering after sending is early enough, since messages arrive in a later turn of the
      // event loop.
      this.#waiting.set(id, { method, sessionId, resolve, reject, timer });
    });
  }

  /**
   * Returns the function that ends the listening. The same function added twice is called once.
   */
  listen(listener: (method: string, params: Fields, sessionId?: string) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  close(): void {
    this.#socket.close();
  }

  #receive({ id, method, params, sessionId, result, error }: Fields): void {
    if (id !== undefined) {
      // The method's name is read before #settle removes the entry. Without an error message the
      // pattern does not match.
      const Failure = /^Session with given id not found/.test(error?.message) ? PageGone : Error;
      this.#settle(id, error ? new Failure(`${this.#waiting.get(id)?.method}: ${error.message}`) : result);
      return;
    }
    if (method === 'Target.detachedFromTarget') {
      for (const [asked, waiting] of this.#waiting)
        if (waiting.sessionId === params.sessionId)
          this.#settle(asked, new PageGone(`${waiting.method}: the page is gone`));
    }
    for (const listener of this.#listeners) listener(method, params, sessionId);
  }

  /**
   * The first outcome counts. An answer that comes after the timeout finds no entry and is
   * dropped.
   */
  #settle(id: number, outcome: Fields | Error): void {
    const waiting = this.#waiting.get(id);
    if (!waiting) return;
    this.#waiting.delete(id);
    clearTimeout(waiting.timer);
    if (outcome instanceof Error) waiting.reject(outcome);
    else waiting.resolve(outcome);
  }
}
