/**
 * A visited page as the chrome page holds it: an element in the document, with a copy of the page's state next to it, so that everything
 * can be read during an event. `createGuestView` (guest-element.ts) builds one on the engine's own element.
 */
import type { TimedKey } from '../../shared/page-key.ts';
import type { Past, Stacks } from '../../shared/past.ts';

export type GuestViewEvents = {
  /** The main process knows the guest from now on; `id` is set. */
  attached: [];
  'start-loading': [];
  /** The page is on its way to another document; also told while the one before still loads. */
  'sets-out': [];
  /**
   * A new document or an address changed in place. Never the engine's own error page. `remembered`: loaded anew for a step in
   * the history, so that it stands at its top.
   */
  navigate: [{ url: string; inPage: boolean; mainFrame: boolean; remembered?: boolean }];
  /** The addresses where the tab has been have come or changed, without a navigation. */
  past: [];
  'dom-ready': [];
  title: [string];
  favicons: [string[]];
  /** Comes before "stop-loading"; the failed address has no "navigate". */
  'load-failed': [{ code: number; url: string; mainFrame: boolean }];
  'stop-loading': [];
  /** The page has crashed; told once for each time. */
  crashed: [];
  fullscreen: [boolean];
  /** Until the print dialog closes the page does not answer. */
  printing: [boolean];
  focus: [];
  /** Whether the page has the words that were searched for. */
  found: [boolean];
  /** The main process or, with true, the page itself wants it closed, which is up to whoever holds the element. */
  'close-wish': [byPage: boolean];
  /** The page's tab should come to the front. */
  'show-wish': [];
  /** A key waits for the page to get the keyboard. */
  'keyboard-wish': [];
  /** The page has gone; the element shows nothing any more. */
  closed: [];
};

export interface GuestView {
  /** Put it into the document once and never move it: the engine loads a moved guest anew. */
  readonly element: HTMLElement;
  /** The number the main process knows the guest by; -1 until "attached". */
  readonly id: number;
  readonly url: string;
  /** The title of the document; "" as long as it has none. */
  readonly title: string;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  /** The addresses around the one at hand. */
  readonly stacks: Stacks;
  readonly loading: boolean;
  /** The user has clicked or typed in this document, or a key is on its way there. So it may have something to lose. */
  touched: boolean;
  /** Somebody has written in this document, or in a frame of it. The words would be lost with the document. */
  readonly written: boolean;
  /** When the page got the keyboard last, or was opened. Chromium 156 does not tell `document.activeElement` of each move. */
  readonly usedAt: number;
  /** The document answers a form that was sent, which `reload` sends again. */
  readonly posted: boolean;

  on<Name extends keyof GuestViewEvents>(name: Name, listener: (...args: GuestViewEvents[Name]) => void): () => void;

  /** Each load makes an entry in the page's history. Failures are told by events. */
  load(url: string): void;
  /** Goes back to the page at this address, as if the tab had never gone on from there. */
  undo(url: string): void;
  back(): void;
  forward(): void;
  reload(options?: { ignoreCache?: boolean }): void;
  stop(): void;
  /**
   * Runs a script in our own world, which the page cannot reach, or with `page` in the page's own world. Rejects when the page goes
   * away.
   */
  run(script: string, options?: { page?: boolean }): Promise<unknown>;
  /** Settles when the page at hand gives a sign of life. Also works while the next page is waited for, when `run` is silent. */
  answers(): Promise<void>;
  /** Tells the main process whether the page owes a sign of life. */
  setHanging(hanging: boolean): void;
  setMuted(muted: boolean): void;
  /** A page whose tab was closed, but may come back, stands still: it opens nothing and asks nothing. */
  rest(rests: boolean): void;
  /** Hands the page a key that the user pressed for it, but that came to the frame. */
  press(key: TimedKey): void;
  /** Settles when the page has heard all such keys, and we all that it has told so far. */
  heard(): Promise<void>;
  /**
   * What was typed after the moment `closed`, when the address field was closed, stays in the page, unless the field was opened again.
   */
  keepKeys(closed: number): void;
  /** What was typed after the moment `since` is for the frame, which hears it by way of the main process. */
  sendKeys(since: number): void;
  edit(command: 'cut' | 'copy' | 'paste'): void;
  copyImageAt(x: number, y: number): void;
  replaceMisspelling(word: string): void;
  download(url: string): void;
  find(text: string, options: { forward: boolean; findNext: boolean }): void;
  stopFind(): void;
  leaveFullscreen(): void;
  /** Ends the script that keeps the page from answering, and loads the page anew. */
  interrupt(): void;
  /** Ends the script that keeps the page from answering, and whatever the page asks, before the page is closed. */
  halt(): Promise<void>;
  dispose(): void;
}

/** `past` ends at the address that the view opens, or goes on behind it. */
export type CreateGuestView = (options: { url: string; tabId: string; past?: Past }) => GuestView;
