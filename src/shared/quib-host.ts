/**
 * The one global that our scripts find in a page. They run in their own world: the page sees neither this object nor the channels behind
 * it, and the main process knows from the engine which page a message comes from.
 */
export interface PageHost {
  /** Asks the main process. Rejects with the handler's message, or when the channel refuses this page. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** One way; messages arrive in the order of the calls. */
  send(channel: string, ...args: unknown[]): void;
  /** Hears what the main process sends to this page with `contents.send`. Returns the way to stop. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
}

declare global {
  var quibHost: PageHost;
}
