/** Pages: the chrome page of a window, the guests in it, their popups, small windows and hidden helper pages. */
import type { TypedWord } from '../shared/guest-reports.ts';
import type { PageScripts } from '../shared/page-scripts.ts';
import type { Source, Unlisten } from './events.ts';
import type { Inspection } from './inspection.ts';
import type { Picture } from './pictures.ts';
import type { Session } from './session.ts';
import type { Point, Rect, Window } from './window.ts';

export type ContentsKind = 'chrome' | 'guest' | 'popup' | 'small' | 'hidden';

/**
 * Numbered script worlds. The page's own is 0; scripts of different numbers do not see each other. Every page has the world of
 * our own scripts, `OWN_WORLD`, already; each further one costs it time and memory.
 */
export const OWN_WORLD = -1;
export const PAGE_WORLD = 0;

export type LoadFailure = { code: number; description: string; url: string; mainFrame: boolean };
export type NavigationStart = {
  url: string;
  mainFrame: boolean;
  sameDocument: boolean;
  byPage: boolean;
  /** The navigation sends a form, for the first time or again. */
  sendsForm?: boolean;
  /** The engine goes back or forward to a page that it still has in its history. */
  isStep?: boolean;
};
export type Committed = {
  url: string;
  sameDocument: boolean;
  mainFrame: boolean;
  /** Loaded anew for a step in the history, so that it stands at its top. */
  remembered?: boolean;
  /** The type of a new document in the main frame. */
  mimeType?: string;
};
export type ResponseHead = {
  url: string;
  status: number;
  statusText: string;
  mimeType: string;
  /** The name of a PDF file, when its server gives one: any text at all. */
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
  /** The word that the menu is called for, in a text that is being written. */
  typed: TypedWord | null;
  formControlType: string;
  menuSourceType: 'mouse' | 'keyboard' | 'touch';
};

export type KeyPress = { key: string; meta: boolean; control: boolean; shift: boolean; alt: boolean; repeat: boolean };

/** Something the user did in the page. Only events that the engine vouches for are reported. */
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
  /** The report follows a press that only the engine has seen: our script comes a moment late to a frame that may run none of its own. */
  pressed?: boolean;
};
export type OpenVerdict = 'deny' | 'popup';

export type ContentsEvents = {
  'start-loading': [];
  'stop-loading': [];
  'navigation-start': [NavigationStart];
  redirect: [{ url: string; mainFrame: boolean }];
  committed: [Committed];
  /** What the server answered for the main document. Comes after "committed", and late from a busy page. */
  response: [ResponseHead];
  /** A document has come, in the page or in a frame of it, and has these worlds apart (see `ApartWorld`). */
  'worlds-apart': [{ url: string; worlds: string[] }];
  'dom-ready': [];
  'finished-load': [];
  'failed-load': [LoadFailure];
  title: [string];
  favicons: [string[]];
  console: [ConsoleLine];
  'context-menu': [ContextMenu];
  input: [UserInput];
  /** Somebody has let go in the page what they dragged, and means it with what they type next. */
  dropped: [];
  /** Somebody has written in the document at hand, or in a frame of it. */
  written: [];
  /** A press of the user led to an address that no page can show, such as a mail. The page stays. */
  outside: [string];
  focus: [];
  /** A search has been through the page and its frames: whether there is a match. Also true when a new document comes. */
  found: [boolean];
  audible: [boolean];
  /** A player in the page, or in a frame of it, has started, or the last one has stopped. */
  playing: [boolean];
  /** So many more of the page's requests were refused or replaced by a filter of its session. */
  filtered: [number];
  /** The page's tab was picked, or another one. */
  shown: [boolean];
  fullscreen: [boolean];
  /** The print dialog has opened or closed. Until it closes the page does not answer. */
  printing: [boolean];
  /** The page has given no sign of life for a while. Told of windows' own pages, and of guests in sight. */
  unresponsive: [];
  /** A page that seemed to hang has answered after all. */
  responsive: [];
  /** Its script has been ended, since it hung, and it is loaded anew. */
  interrupted: [];
  gone: [{ reason: 'crashed' | 'killed' | 'clean-exit' }];
  destroyed: [];
};

export interface Contents extends Source<ContentsEvents> {
  /** Positive, unique for the life of the process, the same number the chrome page knows the guest by. */
  readonly id: number;
  /** The user has clicked or typed in the document at hand, which may have something to lose. Told of guests only. */
  readonly touched: boolean;
  readonly kind: ContentsKind;
  readonly session: Session;
  /** The window that shows this page: a guest's or popup's is the shell window that holds it. */
  readonly window: Window | null;
  /** The page that opened a popup. */
  readonly opener: Contents | null;

  readonly url: string;
  /** The address that the user or we have asked for last. An address to which the page itself leads never stands here. */
  readonly wanted: string;
  readonly title: string;
  readonly loading: boolean;
  readonly audible: boolean;
  readonly focused: boolean;
  /** The page has a place in its window now, where the user can see what a question is about. */
  readonly shown: boolean;
  /** The page's tab was closed and may come back. Until then the page stands still. */
  readonly resting: boolean;
  readonly destroyed: boolean;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;

  /**
   * For questions that a page must not be able to ask without end: true for a page in sight, once for each press of the user. The channel
   * has to see that there was a press at all.
   */
  takePress(): boolean;

  /** The addresses of all documents that the page shows now: its own, and those of frames in it. */
  documentUrls(): string[];

  /** The main frame's address asked of the page itself, for checks before and after a wait. */
  currentUrl(): Promise<string>;
  load(url: string): Promise<void>;
  reload(options?: { ignoreCache?: boolean }): void;
  /** Ends the script that keeps it from answering, and loads it anew. */
  interrupt(): void;
  back(): void;
  forward(): void;
  close(): void;
  /** Brings the page's tab to the front of its window. */
  show(): void;

  /**
   * Runs a script in the main frame and resolves with its awaited result. `world` 0 is the page's own; `gesture` makes it
   * count as a click. Rejects, never hangs, when the page navigates or goes away (see `isPageGone`).
   */
  run(script: string, options?: { world?: number; gesture?: boolean }): Promise<unknown>;
  /** Like `run`, for a script of `src/guest/scripts`. */
  call<Name extends keyof PageScripts>(
    name: Name,
    given: Parameters<PageScripts[Name]>,
    options?: { world?: number; gesture?: boolean },
  ): Promise<Awaited<ReturnType<PageScripts[Name]>>>;
  /** For the document at hand, or with `always` for those to come as well. */
  insertStyle(css: string, options?: { always?: boolean }): Promise<Unlisten>;
  /**
   * Reaches listeners that our own script in the page registered, in the order of the calls. Answers true when they have heard it;
   * a document that is leaving or dying may not hear it any more.
   */
  send(channel: string, ...args: unknown[]): Promise<boolean>;

  /**
   * To our scripts in the own world of the main document, where the page can hear it as well. `Sender.document` reaches the one
   * document that has asked, whichever it is.
   */
  sendToPage(channel: string, ...args: unknown[]): Promise<boolean>;

  /** Like `sendToPage`, for all documents of the page that are of this origin now, frames included. */
  sendToOrigin(origin: string, channel: string, ...args: unknown[]): void;

  /** Sends to the documents that have this world apart now (see `ApartWorld`), and to nobody else in them. */
  sendApart(world: string, channel: string, ...args: unknown[]): void;

  setZoom(factor: number): void;
  setMuted(muted: boolean): void;
  edit(command: 'cut' | 'copy' | 'paste' | 'selectAll' | 'undo' | 'redo' | 'delete'): Promise<void>;
  insertText(text: string): Promise<void>;
  /** As if by the user's mouse, at a point of the page as it lies now, in its own pixels. Reaches one out of sight as well. */
  click(point: Point, button?: 'left' | 'right'): Promise<void>;
  capture(options?: { width?: number; rect?: Rect; format?: 'png' | 'jpeg'; quality?: number }): Promise<Picture>;
  /** What the page has loaded from this address. Rejects when it has not, or no longer. */
  loaded(url: string): Promise<Uint8Array>;
  print(): Promise<void>;
  download(url: string): void;
  openDevTools(): Promise<void>;
  /** The operating system's process id, or 0 while there is none. */
  pid(): Promise<number>;
  /** The last lines that the document at hand has written to its console. Nothing has to listen before. */
  consoleLines(): Promise<ConsoleLine[]>;
  /** Looks into the page, for developers; the caller ends the look. Rejects when the page goes before. */
  inspect(): Promise<Inspection>;

  /** Judges each window this page wants to open. Without a judge popups open. The last judge set holds. */
  setOpenPolicy(judge: (request: OpenRequest) => OpenVerdict, opened?: (popup: Contents) => void): void;
  /** Judges each navigation that the page itself starts in its main frame; false keeps the page where it is. */
  setNavigationGuard(judge: ((url: string, redirect: boolean) => boolean) | null): void;
}

export interface ContentsRegistry extends Source<{ created: [Contents]; attached: [Contents] }> {
  byId(id: number): Contents | null;
  all(): Contents[];
  /** A page that nobody sees, for work without a window. It lives until closed. */
  createHidden(options: { session: Session; url?: string }): Promise<Contents>;
  /**
   * A page of any session that lies over a part of another one, which is its opener. It goes with the document that was there, and
   * can be closed before. Like a popup it is the user's to see and to type in.
   */
  createOver(page: Contents, options: { session: Session; url: string; place: PlaceOver }): PageOver;
}

/** In parts of the width and height of the page below, so that it fits at every zoom. */
export type PlaceOver = Rect;
export type PageOver = { contents: Contents; move(place: PlaceOver): void };
