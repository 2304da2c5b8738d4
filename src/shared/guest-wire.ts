/**
 * What a guest element in the chrome page and the main process tell each other, over a port that only they share. The
 * token is the element's name; the engine hands it to the new page, which pairs the two.
 */

import type { TimedKey } from './page-key.ts';
import type { LockedInput } from './page-questions.ts';
import type { Past, Stacks } from './past.ts';

export const GUEST_PORT = 'quib:guests';
export const GUEST_NAME = 'quib-guest:';
/** Begins the name of a popup that pages of other tabs must not find. */
export const AWAY = 'quib-away:';
/** The state of the window around the chrome page may have changed. */
export const WINDOW_CHANNEL = 'quib:window';
/** Where the page of a window lets the user drag the window. */
export const DRAG_PLACES = 'quib:drag-places';
/** Whether it can be dragged there; then x, y, width and height in pixels of the screen, from the window's corner. */
export type DragPlace = [isDragged: boolean, x: number, y: number, width: number, height: number];
/** The event in the window's document that signals that the frame can receive keys. */
export const HEARS_KEYS = 'quib:hears-keys';
/** The event that answers it: brings the keys that reached the window before. */
export const EARLY_KEYS = 'quib:early-keys';
/** `command`: what the key does as a shortcut. */
export type EarlyKey = TimedKey & { command: string | null };
/** Asked by a page that has received a key late: presses or releases it again once older clicks have arrived. */
export const LATE_KEY = 'quib:late-key';
/** Tells the chrome page whether a dialog blocks its window. The page sends it back if the user clicks or types there anyway. */
export const WINDOW_HELD = 'quib:window-held';
/** The event in the window's document that signals that no dialog blocks it any more. */
export const WINDOW_FREE = 'quib:window-free';
/**
 * The user has pressed the mouse in a window over this one, which may close. With the position on the screen, unless the desktop doesn't tell.
 * Also the event in the window's document.
 */
export const PRESSED_ABOVE = 'quib:pressed-above';
/** Event of a floating film in the window's own page: the user wants to see it in its page again. */
export const FILM_BACK = 'quib:film-back';

/**
 * `touched`: the user has clicked or typed in the current document; `written`: has typed text there. `posted`: it is the response to a
 * submitted form. `isFile`: it is a file of its own, such as a picture, and no web page.
 */
export type GuestState = {
  url: string;
  canGoBack: boolean;
  canGoForward: boolean;
  loading: boolean;
  touched: boolean;
  written: boolean;
  posted: boolean;
  isFile: boolean;
  /** The page's history. Left out if it has not changed since the last message. */
  stacks?: Stacks;
};

export type PageRoom = { width: number; height: number };

/** A page to be placed over part of another one; `place` is in fractions of that page's width and height. */
export type PageToLay = { token: string; partition: string; url: string; place: PagePlace };
export type PagePlace = { x: number; y: number; width: number; height: number };

/** Functions of our script in pages, and the events that ask them while the engine's tools can't reach the page. */
export type LeaveQuestion = 'quibMinds' | 'quibWouldMiss';

/**
 * A request from a page that a server has answered. `at`: when it was sent, by the clock that all documents share. `text`: what it contained;
 * null if that is long or not text. `size`: in bytes; null for a file.
 * `isBeacon`: the page does not wait for the answer. Most beacons count visitors, but some save a draft. `isForm`: a form that was submitted into a
 * frame, so that its page stays. `storedAt`: its address, if it was sent to be stored there, with PUT or PATCH.
 */
export type Sent = {
  at: number;
  isRefused: boolean;
  text: string | null;
  size: number | null;
  hasFile: boolean;
  isBeacon?: true;
  isForm?: true;
  storedAt?: string;
};
/** Tells our world in the page whether it is uploading files. */
export const UPLOADS_EVENT = 'quibUploads';
/** From this status on, the server has refused the request. */
export const REFUSED = 400;

/** A server or proxy wants a name and a password, for the page itself or for a frame in it. */
export type WantedLogin = { origin: string; realm: string; proxy: boolean; forPage: boolean };
export type ServerLogin = { name: string; secret: string };
/** What the user is asked then. `again`: the last answer was wrong. */
export type LoginQuestion = { message: string; detail: string; again: boolean };
/** Whether a link may open another program. Without a button, the user is only told something. */
export type ProgramQuestion = { message: string; detail?: string; button?: string };
/** Questions over a page that does not wait for the answer. */
export type AsideQuestions = {
  login: { question: LoginQuestion; answer: ServerLogin };
  program: { question: ProgramQuestion; answer: true };
};

/** The mouse where the page doesn't hear of it, in the words of the engine's tools. */
export type DragOutside = {
  type: 'mousePressed' | 'mouseMoved' | 'mouseReleased';
  x: number;
  y: number;
  button: 'left' | 'middle' | 'right' | 'back' | 'forward' | undefined;
  buttons: number;
  modifiers: number;
};

/** An element's request: verb, token, and the verb's arguments. */
export type GuestRequest =
  /**
   * With the address that it shows first and, for a tab, its future size. `back`: the tab has had a page before, and this one waits until it can
   * find what that had stored.
   */
  | ['open', string, string, PageRoom | null, back?: string]
  /** The page belongs to this tab; empty if it is no tab's own page. */
  | ['tab', string, tabId: string]
  | ['closed', string]
  | ['load' | 'undo', string, string]
  /** The history of an earlier page of the same tab. */
  | ['remember', string, Past]
  | ['back' | 'forward' | 'reload' | 'hard-reload', string]
  | ['leave-fullscreen' | 'stop-find' | 'interrupt' | 'halt' | 'end-log' | 'end-scripts', string]
  | ['run', string, number, string, boolean]
  | ['answer', string, number, unknown]
  /** Whether the page has received all keys that were sent to it. */
  | ['heard', string, number]
  /** Whether the developer tools have paused the page. */
  | ['paused', string, number]
  /** Whether a document from another site in the page objects to the page's end. */
  | ['frames-mind', string, number]
  /** Whether the page itself asks the user this, or a frame that may not. */
  | ['asker', string, number, text: string]
  | ['edit', string, 'cut' | 'copy' | 'paste']
  /** A key that the frame received, but that was meant for the page. */
  | ['key', string, TimedKey]
  /** Sent while the page has locked the pointer. */
  | ['locked-input', string, LockedInput]
  /** A drag that began in the page goes on outside, or the page was pressed beside an open popover. */
  | ['drag-outside', string, DragOutside]
  /** The user has typed an answer to a question that the page asked. */
  | ['written', string]
  /** From then on, what the user types is meant for the page, not for the address field. */
  | ['keep-keys', string, time: number]
  /** The opposite: it is meant for a part of the frame. */
  | ['send-keys', string, time: number]
  | ['copy-image', string, number, number]
  | ['replace-misspelling', string, string]
  | ['download', string, string]
  | ['find', string, string, { forward: boolean; findNext: boolean }]
  | ['abort', string, { code: number; description: string; url: string; mainFrame: boolean }]
  | ['redirect', string, string]
  | ['audible', string, boolean]
  /** How many more requests were blocked or replaced by a filter. */
  | ['filtered', string, number]
  | ['sent', string, Sent]
  /** Whether the window shows the element, which it does not for a background tab. */
  | ['shown', string, boolean]
  /** Whether the page has stopped responding. */
  | ['hanging', string, boolean]
  /** Whether its tab was closed but may come back. */
  | ['rest', string, boolean]
  /** The number identifies the request until "login" answers it. */
  | ['login', string, number, WantedLogin]
  | ['permission', string, number, { permission: string; url: string }]
  /** The page wants to open a window; the number identifies it until "popup" or "refuse" answers the request. */
  | ['new-window', string, number, { url: string; disposition: string; width: number; height: number }];

/** A message to an element: the event, its token, details, and the page's state at that moment. */
export type GuestNews = [event: string, token: string, payload: unknown, state?: GuestState];
