/**
 * What the rest of the main process sees of the browser windows: one `Shell` per process, one `ShellWindowContext` per window.
 * `createShell` (unified-shell.ts) creates both; everyone else takes them as an argument.
 */
import type { Contents, Platform, Session, Window } from '../../platform/index.ts';
import type { BridgeEventChannel, EventPayload } from '../../shared/bridge/bridge-port-protocol.ts';
import type { WindowViewState } from '../../shared/records.ts';
import type { Settings } from '../../shared/settings.ts';
import type { Dispatcher } from '../calls/index.ts';
import type { AccountStore, Identities, Identity } from '../identities/index.ts';
import type { Capability } from './capability.ts';
import type { WindowRegistry } from './window-registry.ts';
import type { WinState } from './window-state.ts';

export type ShellOpenOptions = {
  /** Never reuse an open window. */
  forceNew?: boolean;
  privateSessionId?: string;
  /** Whose permission decisions a private session uses; by default, those of the account used last. */
  privateAccountId?: string;
  profileId?: string;
  /** The window takes focus once its page can receive keys. Until then, the previous window forwards what is typed. */
  quiet?: boolean;
  /** A window reopened at startup that never takes the focus from the one in front, where someone may be typing. */
  behind?: boolean;
  /** The user has switched to this account. If its sign-in has expired, they can sign in again there. */
  chosen?: boolean;
  initialUrl?: string;
  /** An address passed on by another application; takes precedence over `initialUrl`. */
  externalUrl?: string;
  restoredWindowState?: WinState;
  /** The tabs to show, two at most (as a split view). */
  restoredVisibleTabIds?: string[];
  /** The user wants to see that tab in this window, even if another one has a call in it. */
  forTab?: boolean;
  privacy?: { private?: boolean; guest?: boolean };
};

/**
 * State shared by all shell windows. A single window's state is in its context, a single capability's is kept by that capability (kept.ts).
 */
export type UnifiedShellState = {
  /** The most recently opened or focused shell window, of any identity. */
  shellWin: Window | null;
  /** Of several windows that opened at startup, the one in front. */
  restoredInFront: Window | null;
  shellLayoutQuitting: boolean;
  /** How many windows each identity had when quitting started. */
  windowsAtQuit: Map<string, number>;
  /** Ids of the accounts whose windows are being restored. */
  readonly restoringLayouts: Set<string>;
  /** Local ids that have windows but no signed-in user yet: to add an account, or because the user of the last window has signed out. */
  readonly pendingAccountWindows: Map<string, 'adding' | 'signed-out'>;
};

export type ShellWindowContext = {
  readonly shell: Shell;
  readonly win: Window;
  /** The same again when the next start restores the window. */
  readonly id: string;
  /** The id of the window's own page, kept across reloads. */
  readonly shellContentsId: number;
  /** `initialUrl` and `externalUrl` only apply to the first "ready", which removes them. */
  readonly opts: ShellOpenOptions;
  /** The identity that the window belongs to. */
  readonly identity: Identity;
  /** The account whose windows it is grouped with: "default" even if private. For the account it goes by, see `identity.accountId`. */
  readonly localId: string;
  readonly isPrivate: boolean;
  /** Whether this was its identity's first window when it was created. */
  readonly isIdentityPrimary: boolean;
  readonly savedView: WindowViewState;
  /** The session of `identity`. */
  readonly contentSession: Session;
  identityLayoutRestoring(): boolean;
  /** The address of the window's current document; "" if the window is gone. */
  shellUrl(): string;
  /** The guest with this id, if it belongs to this window. */
  ownedGuest(rawId: unknown, command: string): Contents | null;
  /** Sends to the window's page, in order, once it has said "ready". */
  send<Channel extends BridgeEventChannel>(channel: Channel, ...payload: EventPayload<Channel>): void;
  /** The page said "ready" and gets the queued messages. */
  pageReady(): void;
  /** Another document replaces the page: messages are queued until it says "ready". */
  pageLeft(): void;
  /** Everything that must end with the window. */
  readonly disposables: DisposableStack;

  // What changes while the window is open. It goes away with this object, so there is nothing to clean up.
  view: WindowViewState;
  visibleTabIds: string[];
  /** The bounds of a window that isn't drawn yet, whose own are meaningless. */
  opening?: WinState;
};

export type Shell = {
  readonly platform: Platform;
  readonly settings: Settings;
  /** The browser's own data folder. */
  readonly userData: string;
  readonly version: string;
  /** Runs from a working tree, not from a package. */
  readonly development: boolean;
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly argv: readonly string[];
  readonly state: UnifiedShellState;
  readonly accounts: AccountStore;
  /** The identities that are currently open. */
  readonly identities: Identities;
  /** Answers the user's own apps, their tasks, and other devices. */
  readonly calls: Dispatcher;
  /** Which windows are open, whose they are, and which one is in front. */
  readonly windows: WindowRegistry;
  readonly capabilities: readonly Capability[];
  /** Calls `run` for every capability. Errors are logged. Returns the capabilities that threw. */
  eachCapability(run: (capability: Capability) => void): Capability[];
  /** Opens a shell window or reuses an open one. */
  openUnifiedShell(options?: ShellOpenOptions): Window;
  /** Brings the identity's first window to the front, or opens one. */
  openAccountWindow(localId: string): void;
  /** Opens the sign-in page without anyone's tabs around it. Set by launch routing. */
  openSignIn: (() => Promise<void>) | null;
  contextOf(window: Window): ShellWindowContext | null;
  /** The session of an account: the default one for "" and "default". */
  sessionForLocalId(localId?: string): Session;
  /** `userData` for "default", otherwise the account's own folder in it. */
  dataRoot(localId?: string): string;
  /** Runs on every "before quit", to save layouts while the windows are still open. */
  beforeQuit(): void;
};
