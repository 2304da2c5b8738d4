/** Pages: the chrome page of a window, the guests in it, their popups, small windows and hidden helper pages. */
import type { TypedWord } from '../shared/guest-reports.ts';
import type { AsideQuestions, Sent } from '../shared/guest-wire.ts';
import type { PageScripts } from '../shared/page-scripts.ts';
import type { Source, Unlisten } from './events.ts';
import type { Inspection } from './inspection.ts';
import type { Picture } from './pictures.ts';
import type { Session } from './session.ts';
import type { Point, Rect, Window } from './window.ts';

export type ContentsKind = 'chrome' | 'guest' | 'popup' | 'small' | 'hidden';

/**
 * Numbered script worlds. 0 is the page's own; scripts in different worlds can't see each other. Every page already has the world of our
 * own scripts, `OWN_WORLD`; each additional one costs time and memory.
 */
export const OWN_WORLD = -1;
export const PAGE_WORLD = 0;

export type LoadFailure = { code: number; description: string; url: string; mainFrame: boolean };
export type NavigationStart = {
  url: string;
  mainFrame: boolean;
  sameDocument: boolean;
  byPage: boolean;
  /** The navigation submits a form, for the first time or again. */
  sendsForm?: boolean;
  /** The engine goes back or forward to a page that is still in its history. */
  isStep?: boolean;
};
export type Committed = {
  url: string;
  sameDocument: boolean;
  mainFrame: boolean;
  /** Reloaded for a step in the history, so the page starts at the top. */
  remembered?: boolean;
  /** The type of a new document in the main frame. */
  mimeType?: string;
};
export type ResponseHead = {
  url: string;
  status: number;
  statusText: string;
  mimeType: string;
  /** The name of a PDF file if its server provides one. It may contain any text. */
  fileName?: string;
};
export type ConsoleLine = {
  /** In milliseconds since the epoch. */
  time: number;
  level: 'debug' | 'log' | 'info' | 'warn' | 'error';
  text: string;
  source: string;
  line: number;
  mainFrame: boolean;
};

export type ContextMenu = {
  x: number;
  y: number;
  pageURL: string;
  frameURL: string;
  linkURL: string;
  srcURL: string;
  mediaType: 'none' | 'image' | 'video' | 'audio' | 'canvas' | 'file' | 'plugin';
  editFlags: { canCut: boolean; canCopy: boolean; canPaste: boolean };
  editable: boolean;
  selectionText: string;
  /** The word that the menu was opened on, in editable text. */
  typed: TypedWord | null;
  formControlType: string;
  menuSourceType: 'mouse' | 'keyboard' | 'touch';
};

export type KeyPress = { key: string; meta: boolean; control: boolean; shift: boolean; alt: boolean; repeat: boolean };

/** Something the user did in the page. Includes only events that the engine marks as trusted. */
export type UserInput = {
  type: 'mouseDown' | 'keyDown' | 'touchStart';
  button?: number;
  key?: KeyPress;
  on?: 'link' | 'control' | 'content';
  url?: string;
  newTab?: boolean;
};

export type OpenRequest = {
  url: string;
  disposition: 'foreground-tab' | 'background-tab' | 'new-window' | 'popup';
  width: number;
  height: number;
  /** The request follows a user gesture that only the engine saw: our script may reach a frame without scripts of its own a moment late. */
  pressed?: boolean;
  /** The link is in a document of the site that it leads to. */
  isOwn?: boolean;
};
export type OpenVerdict = 'deny' | 'popup';

export type ContentsEvents = {
  'start-loading': [];
  'stop-loading': [];
  'navigation-start': [NavigationStart];
  redirect: [{ url: string; mainFrame: boolean }];
  committed: [Committed];
  /** The server's response for the main document. Emitted after "committed", and late if the page is busy. */
  response: [ResponseHead];
  /** The page or one of its frames has a new document, with these separate worlds (see `ApartWorld`). */
  'worlds-apart': [{ url: string; worlds: string[] }];
  'dom-ready': [];
  'finished-load': [];
  'failed-load': [LoadFailure];
  title: [string];
  favicons: [string[]];
  console: [ConsoleLine];
  'context-menu': [ContextMenu];
  /** The user has pressed where the page's menu is about to appear. The page does not hear of it. */
  'menu-press': [Point];
  input: [UserInput];
  /** The user has told the browser to save something from the page. */
  'save-wanted': [];
  /** The user has saved what the page shows in a place of their choice, without a download. */
  saved: [path: string];
  /**
   * The user has clicked in the page, dropped something there, or moved there with the Tab key, so what they type next is meant for it.
   * `at`: when, by `sharedTime`.
   */
  chosen: [at: number];
  /** The user has typed in the current document or one of its frames. */
  written: [];
  /** The server has answered to what a script sent at this time (see `sharedTime`). The document may be gone by now. */
  answered: [Sent];
  /** The user clicked something that led to an address no page can show, such as an email address. The page stays. */
  outside: [string];
  /** `at`: when the page said so, by `sharedTime`. */
  focus: [at: number];
  /** Whether a search of the page and its frames found a match. Emitted again with true when a new document loads. */
  found: [boolean];
  audible: [boolean];
  /** The first player in the page or its frames has started, or the last one has stopped. */
  playing: [boolean];
  /** How many more of the page's requests were blocked or replaced by a filter of its session. */
  filtered: [number];
  /** The page's tab was selected or deselected. */
  shown: [boolean];
  fullscreen: [boolean];
  /** The print dialog has opened or closed. While it is open, the page does not respond. */
  printing: [boolean];
  /** The page has not responded for a while. Emitted for windows' own pages and visible guests. */
  unresponsive: [];
  /** A page that seemed hung has responded after all. */
  responsive: [];
  /** The browser is reloading the page on its own, for example because it hung. */
  interrupted: [];
  gone: [{ reason: 'crashed' | 'killed' | 'clean-exit' }];
  destroyed: [];
};

export interface Contents extends Source<ContentsEvents> {
  /** Positive and unique for the life of the process; the chrome page uses the same number for the guest. */
  readonly id: number;
  /** The user has clicked or typed in the current document, which may have something to lose. Guests only. */
  readonly touched: boolean;
  /** The same, except that text restored by the browser does not count. */
  readonly pressed: boolean;
  readonly kind: ContentsKind;
  readonly session: Session;
  /** The window that shows this page; for a guest or popup, the shell window that contains it. */
  readonly window: Window | null;
  /** The page that opened a popup. */
  readonly opener: Contents | null;

  /** The tab that the page belongs to. Null until its window has said so; empty for a guest that is no tab's own page. */
  readonly tabId: string | null;
  readonly url: string;
  /** The address that the user or we requested last, never one that the page itself navigated to. */
  readonly wanted: string;
  readonly title: string;
  /** The page is the response to a form, which may have the same address for everything that is sent there. */
  readonly posted: boolean;
  readonly loading: boolean;
  readonly audible: boolean;
  readonly focused: boolean;
  /** The page is visible in its window, so the user can see what a prompt is about. */
  readonly shown: boolean;
  /** The page's tab was closed but may come back. Until then the page is frozen. */
  readonly resting: boolean;
  /** Aborts when the page's tab closes, even if it may come back. After that, there is a new signal. */
  readonly closed: AbortSignal;
  readonly destroyed: boolean;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;

  /**
   * Limits prompts that a page could otherwise repeat endlessly: true once per user gesture, if the page is visible. The channel has to
   * check that there was a gesture at all.
   */
  takePress(): boolean;

  /** Has the page kept as one with typed text is: the user has made something in it, such as a recording. */
  noteWork(): void;

  /** The addresses of all documents in the page: its own and those of its frames. */
  documentUrls(): string[];

  /** The main frame's address as reported by the page itself, for checks before and after a wait. */
  currentUrl(): Promise<string>;
  load(url: string): Promise<void>;
  /** `isOwn`: the browser does it on its own, so the tab offers what was typed in the page. */
  reload(options?: { ignoreCache?: boolean; isOwn?: boolean }): void;
  /** Terminates the script that blocks the page, and reloads it. */
  interrupt(): void;
  /** Terminates the script that blocks the page or that the developer tools have paused. */
  halt(): Promise<unknown>;
  /** Whether the developer tools have paused the page. Its keys then go to the engine. */
  isPaused(): Promise<boolean>;
  /** Whether a document from another site in the page objects to the page's end, such as an editor. */
  framesMind(): Promise<boolean>;
  back(): void;
  forward(): void;
  /** Goes to `url` as if the tab had never been to its current page. */
  undo(url: string): void;
  close(): void;
  /** Brings the page's tab to the front of its window. */
  show(): void;

  /**
   * Runs a script in the main frame and resolves with its awaited result. `world` 0 is the page's own; `gesture` makes it count as a click.
   * If the page navigates or closes, it rejects instead of hanging (see `isPageGone`).
   */
  run(script: string, options?: { world?: number; gesture?: boolean }): Promise<unknown>;
  /** Like `run`, for a script of `src/guest/scripts`. */
  call<Name extends keyof PageScripts>(
    name: Name,
    given: Parameters<PageScripts[Name]>,
    options?: { world?: number; gesture?: boolean },
  ): Promise<Awaited<ReturnType<PageScripts[Name]>>>;
  /** Empties the tab's `sessionStorage` for a site, which the engine has even if the page has since gone elsewhere. */
  emptyStorage(origin: string): void;
  /** Applies to the current document, and with `always` to future ones as well. */
  insertStyle(css: string, options?: { always?: boolean }): Promise<Unlisten>;
  /**
   * Sends to listeners of our own script in the page, in the order of the calls. Resolves to whether they received it; a document that is
   * unloading or crashing may not.
   */
  send(channel: string, ...args: unknown[]): Promise<boolean>;

  /**
   * Sends to our scripts in the main document's own world, where the page can listen too. To reach the document that sent a request,
   * whichever it is, use `Sender.document`.
   */
  sendToPage(channel: string, ...args: unknown[]): Promise<boolean>;

  /** Like `sendToPage`, for all current documents of this origin in the page, including frames. */
  sendToOrigin(origin: string, channel: string, ...args: unknown[]): void;

  /** Sends only to this separate world (see `ApartWorld`), in the documents that have it now. */
  sendApart(world: string, channel: string, ...args: unknown[]): void;

  setZoom(factor: number): void;
  setMuted(muted: boolean): void;
  edit(command: 'cut' | 'copy' | 'paste' | 'selectAll' | 'undo' | 'redo' | 'delete'): Promise<void>;
  insertText(text: string): Promise<void>;
  /** Clicks like the user's mouse, at a point in the visible part of the page, in its own pixels. Also works for hidden pages. */
  click(point: Point, button?: 'left' | 'right'): Promise<void>;
  /**
   * Asks for a server's name and password, or whether to open a program, over the page, which hides the question with it. It ends when aborted.
   * Null if the page is in a small window, which has no place for it.
   */
  ask<Kind extends keyof AsideQuestions>(
    kind: Kind,
    question: AsideQuestions[Kind]['question'],
    signal: AbortSignal,
  ): Promise<AsideQuestions[Kind]['answer'] | null> | null;
  capture(options?: { width?: number; rect?: Rect; format?: 'png' | 'jpeg'; quality?: number }): Promise<Picture>;
  /** What the page loaded from this address. Rejects if it did not, or no longer has it. */
  loaded(url: string): Promise<Uint8Array>;
  print(): Promise<void>;
  download(url: string): void;
  /** Saves the file that is open in place of a page, such as a picture, or else the PDF that the page shows in a frame. */
  downloadFile(): void;
  openDevTools(): Promise<void>;
  /** The operating system's process id, or 0 if there is none. */
  pid(): Promise<number>;
  /** The last lines that the current document wrote to its console, even if nothing was listening. */
  consoleLines(): Promise<ConsoleLine[]>;
  /** Inspects the page, for developers; the caller ends the inspection. Rejects if the page closes first. */
  inspect(): Promise<Inspection>;

  /** Approves or refuses each window that the page wants to open. Without a judge, popups open. The last one set applies. */
  setOpenPolicy(judge: (request: OpenRequest) => OpenVerdict, opened?: (popup: Contents) => void): void;
  /** Approves or refuses each navigation that the page itself starts in its main frame; false cancels it. */
  setNavigationGuard(judge: ((url: string, redirect: boolean) => boolean) | null): void;
}

export interface ContentsRegistry extends Source<{ created: [Contents]; attached: [Contents] }> {
  byId(id: number): Contents | null;
  all(): Contents[];
  /** A hidden page, for work without a window. It lives until closed. */
  createHidden(options: { session: Session; url?: string }): Promise<Contents>;
  /**
   * A page of any session, placed over part of another page, which is its opener. It closes with the opener's document, or earlier if
   * requested. Like a popup, the user can see it and type in it.
   */
  createOver(page: Contents, options: { session: Session; url: string; place: PlaceOver }): PageOver;
}

/** In fractions of the width and height of the page below, so that it fits at any zoom. */
export type PlaceOver = Rect;
export type PageOver = { contents: Contents; move(place: PlaceOver): void };
