/** Messages from pages to the main process. Who sent one is known from the engine, never from the message. */
import type { GuardedFeature, Plea } from '../shared/host-wire.ts';
import type { Contents } from './contents.ts';
import type { Unlisten } from './events.ts';

export type Sender = {
  contents: Contents;
  /** `origin` is "null" for documents without one, such as sandboxed frames, whatever their address. */
  frame: { url: string; origin: string; top: boolean };
  /**
   * The very document that spoke: the way back to it alone, into the world that spoke, which resolves once it has heard, and when it is
   * gone.
   */
  document: { tell(channel: string, ...args: unknown[]): unknown; gone: AbortSignal };
  /** The message comes from a world apart (see `ApartWorld`). `run` runs code in that world. */
  apart?: { world: string; run(code: string): Promise<void> } | undefined;
  /** The message comes from a page's own world: from a script of ours there or from the page itself, which nobody can tell apart. */
  plea?: Plea | undefined;
};

/**
 * Who may call. Each word is a kind of caller of its own, and whoever is not named is refused:
 * - "chrome": the page of a shell window
 * - "guest": our own world in visited pages, which no page reaches
 * - "any": our own world wherever it is; with a function those that a test lets pass
 * - "apart": code in worlds apart
 * - an object: visited pages themselves, which may say what they like and are held to what stands in it
 */
export type Access = 'chrome' | 'guest' | 'any' | 'apart' | ((sender: Sender) => boolean) | PageAccess;

export type PageAccess = {
  /** Whose pages; "all" for every site and every frame in it. */
  pages: 'all' | ((sender: Sender) => boolean);
  /** Only while a click or a key press of the user is fresh. */
  pressed?: true;
  /** Only where the documents around the page let it use this feature. */
  feature?: GuardedFeature;
};

export interface Channels {
  /**
   * Answers requests; a second handler for the same channel throws. A refused or unknown caller's request is rejected. What a handler
   * throws reaches the page as an error with the same message and, where it has one, the same `code`.
   */
  handle(channel: string, access: Access, answer: (sender: Sender, ...args: unknown[]) => unknown): Unlisten;
  /** Hears one-way messages; any number of listeners. */
  listen(channel: string, access: Access, listener: (sender: Sender, ...args: unknown[]) => void): Unlisten;
}
