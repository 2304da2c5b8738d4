/** Messages from pages to the main process. Who sent one is known from the engine, never from the message. */
import type { GuardedFeature, Plea } from '../shared/host-wire.ts';
import type { Contents } from './contents.ts';
import type { Unlisten } from './events.ts';

export type Sender = {
  contents: Contents;
  /** `origin` is "null" for documents without one, such as sandboxed frames, whatever their address. */
  frame: { url: string; origin: string; top: boolean };
  /**
   * The document that sent the message. `tell` replies to it alone, in the same world, and resolves once the reply has arrived; `gone`
   * aborts when the document does.
   */
  document: { tell(channel: string, ...args: unknown[]): unknown; gone: AbortSignal };
  /** Set if the message comes from a separate world (see `ApartWorld`). `run` runs code in that world. */
  apart?: { world: string; run(code: string): Promise<void> } | undefined;
  /** Set if the message comes from a page's own world: from one of our scripts there or from the page itself, which can't be told apart. */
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
  /** Which pages may call; "all" means every site and every frame in it. */
  pages: 'all' | ((sender: Sender) => boolean);
  /** Only shortly after a click or key press by the user. */
  pressed?: true;
  /** Only if the surrounding documents allow the page to use this feature. */
  feature?: GuardedFeature;
};

export interface Channels {
  /**
   * Answers requests; a second handler for the same channel throws. Requests from refused or unknown callers are rejected. Errors thrown by
   * the handler reach the page with the same message and, if they have one, the same `code`.
   */
  handle(channel: string, access: Access, answer: (sender: Sender, ...args: unknown[]) => unknown): Unlisten;
  /** Receives one-way messages; any number of listeners. */
  listen(channel: string, access: Access, listener: (sender: Sender, ...args: unknown[]) => void): Unlisten;
}
