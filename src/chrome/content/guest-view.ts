/**
 * A visited page as the chrome page holds it: an element in the document, with a copy of the page's state next to it, so that everything
 * can be read during an event. `createGuestView` (guest-element.ts) builds one on the engine's own element.
 */
import type { LeaveQuestion } from '../../shared/guest-wire.ts';
import type { TimedKey } from '../../shared/page-key.ts';
import type { Past, Stacks } from '../../shared/past.ts';

export type GuestViewEvents = {
  /** The main process is ready to give the page what its tab had stored. Only sent if there is something. */
  expected: [];
  /** The main process now knows the guest; `id` is set. */
  attached: [];
  'start-loading': [];
  /** The page is navigating to another document. Also sent while the previous one is still loading. */
  'sets-out': [];
  /**
   * A new document or an in-place address change. Never the engine's own error page. `remembered`: reloaded for a history step, so it is
   * scrolled to the top.
   */
  navigate: [{ url: string; inPage: boolean; mainFrame: boolean; remembered?: boolean; isPdf?: boolean }];
  /** The tab's history became available or changed without a navigation. */
  past: [];
  'dom-ready': [];
  title: [string];
  favicons: [string[]];
  /** Sent before "stop-loading". The failed address gets no "navigate". */
  'load-failed': [{ code: number; url: string; mainFrame: boolean }];
  'stop-loading': [];
  /** The page crashed. Sent once per crash. */
  crashed: [];
  fullscreen: [boolean];
  /** The page doesn't respond until the print dialog closes. */
  printing: [boolean];
  focus: [];
  /** Whether the page contains the search text. */
  found: [boolean];
  /** The main process or, if true, the page itself wants to close it. The owner of the element decides. */
  'close-wish': [byPage: boolean];
  /** The page's tab should become active. */
  'show-wish': [];
  /** The page wants to go back or forward to where its tab was before it slept or was restored. */
  'step-wish': [way: 1 | -1];
  /** A key is waiting for the page to get focus. */
  'keyboard-wish': [];
  /** The page is gone; the element no longer shows anything. */
  closed: [];
};

export interface GuestView {
  /** Insert it into the document once and never move it: the engine reloads a moved guest. */
  readonly element: HTMLElement;
  /** The main process's ID for the guest; -1 until "attached". */
  readonly id: number;
  readonly url: string;
  /** The document's title; "" until it has one. */
  readonly title: string;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  /** The addresses before and after this one. */
  readonly stacks: Stacks;
  readonly loading: boolean;
  /** The user has clicked or typed in this document, or a key is on its way there. It may have something to lose. */
  touched: boolean;
  /** The user has typed text in this document or one of its frames. It would be lost with the document. */
  readonly written: boolean;
  /** When the page last got focus or was opened. Chromium 156 doesn't update `document.activeElement` for every focus change. */
  readonly usedAt: number;
  /** The document is the response to a form, which `reload` submits again. */
  readonly posted: boolean;
  /** The document is a file of its own, such as a picture, and no web page. */
  readonly isFile: boolean;

  on<Name extends keyof GuestViewEvents>(name: Name, listener: (...args: GuestViewEvents[Name]) => void): () => void;

  /** Each load adds a history entry. Failures are reported as events. */
  load(url: string): void;
  /** Returns to the page at this address as if the tab had never navigated further. */
  undo(url: string): void;
  back(): void;
  forward(): void;
  reload(options?: { ignoreCache?: boolean }): void;
  stop(): void;
  /**
   * Runs a script in our own world, which the page can't reach, or in the page's own world with `page`. Rejects when the page goes away.
   */
  run(script: string, options?: { page?: boolean }): Promise<unknown>;
  /**
   * Settles when the current page responds, or if only the developer tools have paused it. Also works while the next page is pending, when
   * `run` gets no response.
   */
  answers(): Promise<void>;
  /** Asks the current page whether it objects to `way`. Also works while the next page is pending. */
  objects(question: LeaveQuestion, way: string | number | null): Promise<boolean>;
  /** Asks the documents of other sites in the page whether they object to its end. */
  framesMind(): Promise<boolean>;
  /** Tells the main process whether the page is unresponsive. */
  setHanging(hanging: boolean): void;
  setMuted(muted: boolean): void;
  /** Pauses a page whose tab was closed but may come back: it can't open or ask for anything. */
  rest(rests: boolean): void;
  /** Sends the page a key that was meant for it but went to the frame. */
  press(key: TimedKey): void;
  /** Settles when the page has received all such keys, and we have everything it sent so far. */
  heard(): Promise<void>;
  /** What was typed after `closed`, when the address field closed, stays in the page, unless the field was opened again. */
  keepKeys(closed: number): void;
  /** What was typed after `since` is meant for the frame, which receives it through the main process. */
  sendKeys(since: number): void;
  edit(command: 'cut' | 'copy' | 'paste'): void;
  copyImageAt(x: number, y: number): void;
  replaceMisspelling(word: string): void;
  download(url: string): void;
  find(text: string, options: { forward: boolean; findNext: boolean }): void;
  stopFind(): void;
  leaveFullscreen(): void;
  /** Ends the script that keeps the page from responding, and reloads the page. */
  interrupt(): void;
  /** Ends the script that keeps the page from responding, and anything it asks, before the page is closed. */
  halt(): Promise<void>;
  dispose(): void;
}

/** `past` ends with the address that the view opens, or continues after it. `isBack`: the tab has had a page before. */
export type CreateGuestView = (options: { url: string; tabId: string; past?: Past; isBack?: boolean }) => GuestView;
