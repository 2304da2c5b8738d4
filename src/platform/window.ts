import type { TimedKey } from '../shared/page-key.ts';
import type { FirstPage, WindowIdentity } from '../shared/records.ts';
import type { Contents } from './contents.ts';
import type { Source } from './events.ts';
import type { Session } from './session.ts';

export type Point = { x: number; y: number };
export type Rect = { x: number; y: number; width: number; height: number };

export type WindowEvents = {
  /** Before the window goes: bounds, state and page can still be read. */
  close: [];
  /** The window is gone and no longer listed. Always after "close", never inside the call that closes it. */
  closed: [];
  /** The desktop window with everything in it; moving the focus between its page and its guests is no blur. */
  focus: [];
  blur: [];
  move: [];
  resize: [];
  minimize: [];
  restore: [];
  maximize: [];
  unmaximize: [];
  show: [];
  hide: [];
  'enter-full-screen': [];
  'leave-full-screen': [];
  /** A command of the chrome page, from a shortcut pressed while one of the window's guests has the focus. */
  'app-command': [command: string, from: Contents, time?: number];
  /** A key for the address field that a guest still got, or one for another window that a question got. */
  typed: [TimedKey];
  /** The guest that was left has lost the keyboard, and told every such key. */
  'typed-all': [];
  /** The desktop was told to close the window, whose page objects: it stays until somebody closes it. */
  'close-refused': [];
  /** An address that the engine would have opened in a window of its own: a link of the chrome page, or one dropped on it. */
  'open-url': [string];
};

/** All reads answer from a mirror and keep answering with the last values after the window is gone. */
export interface Window extends Source<WindowEvents> {
  readonly id: number;
  readonly kind: 'shell' | 'small';
  readonly contents: Contents;
  readonly destroyed: boolean;
  readonly visible: boolean;
  readonly focused: boolean;
  readonly minimized: boolean;
  readonly maximized: boolean;
  readonly fullscreen: boolean;
  readonly bounds: Rect;
  /** The bounds that a maximised, minimised or full-screen window comes back to. */
  readonly normalBounds: Rect;
  readonly contentBounds: Rect;

  show(options?: { activate?: boolean }): void;
  hide(): void;
  focus(): void;
  minimize(): void;
  restore(): void;
  maximize(): void;
  unmaximize(): void;
  setFullscreen(on: boolean): void;
  setBounds(bounds: Partial<Rect>): void;
  close(): void;
}

export type ShellWindowOptions = {
  session: Session;
  identity: WindowIdentity;
  /** Position and size; without a position the system chooses one. */
  bounds: { width: number; height: number; x?: number; y?: number };
  /**
   * The colour of the window before the chrome page is shown. Asked for when that page starts, since the theme may be known only by then.
   */
  background: () => string;
  maxLive: string;
  /** Leaves the keyboard where it is, so that nothing typed is lost before there is a page to hear it. `focus` takes it. */
  quiet?: boolean;
  /** What the window will show first. Asked for when the chrome page starts. */
  first?: () => FirstPage | undefined;
};

/** A small trusted window that neither the chrome page nor a guest can draw, script or cover. */
export type SmallWindowOptions = {
  title: string;
  width: number;
  height: number;
  /** Markup of the body, made by our own code. Text from outside goes in escaped. */
  body: string;
  style?: string;
  /** Runs in the page. `send(channel, ...args)` and `on(channel, listener)` reach the code that opened the window. */
  script?: string;
  parent?: Window | null;
  /**
   * What happens to the parent meanwhile. It waits for the answer ("holds"), or goes on: then the question comes once nobody types, and
   * lies beside what the user does. A "quiet" question was not asked for, so it leaves the keyboard where it is.
   */
  manner?: 'holds' | 'beside' | 'quiet';
  /** A page that shows nothing until the answer. What is typed right after it was asked for is meant for the question. */
  awaitedBy?: Contents | null | undefined;
  /** A window whose signal is aborted before it has opened never opens. */
  signal?: AbortSignal | undefined;
  resizable?: boolean;
};

export interface SmallWindow extends Window {
  onMessage(listener: (channel: string, ...args: unknown[]) => void): () => void;
  send(channel: string, ...args: unknown[]): void;
}

export interface Windows extends Source<{ opened: [Window]; 'focus-changed': [Window | null]; 'all-closed': [] }> {
  /**
   * Opens a shell window, hidden until `show`. The object is there at once, so listeners can be added before the chrome
   * page loads; `contents` reports its loads like any page. A window closed while it is still opening ends with "closed".
   */
  openShell(options: ShellWindowOptions): Window;
  openSmall(options: SmallWindowOptions): Promise<SmallWindow>;
  /** A plain web page in a window of its own, without bridge or guests: the sign-in gate. */
  openPage(options: { title: string; url: string; width: number; height: number; session: Session }): Promise<Window>;
  all(): Window[];
  focused(): Window | null;
  /** Waits before something takes the keyboard from somebody who types: null when nobody does, else until the next pause. */
  untilPause(): Promise<void> | null;
  /** The window whose own page, guest or popup has this number. */
  ofContents(id: number): Window | null;
  /** The pointer in screen coordinates, or null where the desktop keeps it secret. */
  cursor(): Promise<Point | null>;
}
