/** Messages from pages to the main process. Who sent one is known from the engine, never from the message. */
import type { Contents } from './contents.ts';
import type { Unlisten } from './events.ts';

export type Sender = {
  contents: Contents;
  frame: { url: string; origin: string; top: boolean };
};

/** Who may call: the chrome page of a shell window, our script in guests and popups, or whoever a test lets pass. */
export type Access = 'chrome' | 'guest' | 'any' | ((sender: Sender) => boolean);

export interface Channels {
  /** Answers requests; a second handler for the same channel throws. A refused or unknown caller's request is rejected. */
  handle(channel: string, access: Access, answer: (sender: Sender, ...args: unknown[]) => unknown): Unlisten;
  /** Hears one-way messages; any number of listeners. */
  listen(channel: string, access: Access, listener: (sender: Sender, ...args: unknown[]) => void): Unlisten;
}
