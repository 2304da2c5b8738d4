/**
 * The one global that our scripts find in a page. They run in their own world: the page sees neither this object nor the channels behind
 * it, and the main process knows from the engine which page a message comes from.
 */
export interface PageHost {
  /** Sends a request to the main process. Rejects with the handler's message, or if the channel refuses this page. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** One-way; messages arrive in the order of the calls. */
  send(channel: string, ...args: unknown[]): void;
  /** Listens to what the main process sends to this page with `contents.send`. Returns an unsubscribe function. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
}

declare global {
  var quibHost: PageHost;
}
