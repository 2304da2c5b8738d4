/** Messages from pages to the main process. Who sent one is known from the engine, never from the message. */
import type { Contents } from './contents.ts';
import type { Unlisten } from './events.ts';

export type Sender = {
  contents: Contents;
  frame: { url: string; origin: string; top: boolean };
  /** The very document that spoke: the way back to it alone, which resolves once it has heard, and when it is gone. */
  document: { tell(channel: string, ...args: unknown[]): unknown; gone: AbortSignal };
  /** It comes from a world apart (see `ApartWorld`). `run` runs code there, as if it were a script of its own. */
  apart?: { world: string; run(code: string): Promise<void> } | undefined;
};

/**
 * Who may call: the chrome page of a shell window, our script in guests and popups, or whoever a test lets pass. Code in worlds
 * apart reaches only what is open to "apart", and that is open to nobody else.
 */
export type Access = 'chrome' | 'guest' | 'any' | 'apart' | ((sender: Sender) => boolean);

export interface Channels {
  /**
   * Answers requests; a second handler for the same channel throws. A refused or unknown caller's request is rejected. What a handler
   * throws reaches the page as an error with the same message and, where it has one, the same `code`.
   */
  handle(channel: string, access: Access, answer: (sender: Sender, ...args: unknown[]) => unknown): Unlisten;
  /** Hears one-way messages; any number of listeners. */
  listen(channel: string, access: Access, listener: (sender: Sender, ...args: unknown[]) => void): Unlisten;
}
