/** Our own line to the engine, beside the main process's pipe, so that a test disturbs nothing. */
// biome-ignore lint/suspicious/noExplicitAny: hundreds of records, of which a test reads a few fields
export type Fields = Record<string, any>;

export class Protocol {
  readonly #socket: WebSocket;
  readonly #waiting = new Map<number, { method: string; resolve: (result: Fields) => void; reject: (error: Error) => void }>();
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
      for (const { method, reject } of this.#waiting.values()) reject(new Error(`${method}: the engine is gone`));
      this.#waiting.clear();
    };
  }

  send(method: string, params: Fields = {}, sessionId?: string): Promise<Fields> {
    if (this.#socket.readyState !== WebSocket.OPEN) return Promise.reject(new Error(`${method}: the engine is gone`));
    const id = ++this.#lastId;
    this.#socket.send(JSON.stringify({ id, method, params, sessionId }));
    return new Promise((resolve, reject) => this.#waiting.set(id, { method, resolve, reject }));
  }

  listen(listener: (method: string, params: Fields, sessionId?: string) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  close(): void {
    this.#socket.close();
  }

  #receive({ id, method, params, sessionId, result, error }: Fields): void {
    if (id === undefined) {
      for (const listener of this.#listeners) listener(method, params, sessionId);
      return;
    }
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error) waiting?.reject(new Error(`${waiting.method}: ${error.message}`));
    else waiting?.resolve(result);
  }
}
