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
  /** Whose permission decisions a private session uses; the account used last when absent. */
  privateAccountId?: string;
  profileId?: string;
  /** The window takes the keyboard once its page hears keys; until then the window before passes on what is typed. */
  quiet?: boolean;
  initialUrl?: string;
  /** An address handed over by another application; takes precedence over `initialUrl`. */
  externalUrl?: string;
  restoredWindowState?: WinState;
  /** The tabs to show, at most two; two open as a split. */
  restoredVisibleTabIds?: string[];
  privacy?: { private?: boolean; guest?: boolean };
};

/** State that all shell windows share. What belongs to one window is in its context, what a capability needs with it (kept.ts). */
export type UnifiedShellState = {
  /** The shell window opened or focused last, of any identity. */
  shellWin: Window | null;
  shellLayoutQuitting: boolean;
  /** How many windows each identity had when the quitting began. */
  windowsAtQuit: Map<string, number>;
  /** Ids of the accounts whose windows are just being brought back. */
  readonly restoringLayouts: Set<string>;
  /** Local ids of accounts that are being added: they have windows, and nobody who signed in yet. */
  readonly pendingAccountWindows: Set<string>;
};

export type ShellWindowContext = {
  readonly shell: Shell;
  readonly win: Window;
  /** Id of the window's own page, kept through reloads. */
  readonly shellContentsId: number;
  /** `initialUrl` and `externalUrl` count for the first "ready" only, which removes them. */
  readonly opts: ShellOpenOptions;
  /** The identity to which the window belongs. */
  readonly identity: Identity;
  /** The account whose windows it stands among: "default" also for a private one. What it goes by is `identity.accountId`. */
  readonly localId: string;
  readonly isPrivate: boolean;
  /** The window was the first of its identity when it was made. */
  readonly isIdentityPrimary: boolean;
  readonly savedView: WindowViewState;
  /** The session of `identity`. */
  readonly contentSession: Session;
  identityLayoutRestoring(): boolean;
  /** Address of the document the window shows now, "" when the window is gone. */
  shellUrl(): string;
  /** The guest with this id if this window holds it. */
  ownedGuest(rawId: unknown, command: string): Contents | null;
  /** Sends to this window's page, in order, once it said "ready". */
  send<Channel extends BridgeEventChannel>(channel: Channel, ...payload: EventPayload<Channel>): void;
  /** The page said "ready" and gets what waited for it. */
  pageReady(): void;
  /** Another document takes the page's place: what is sent waits for its "ready". */
  pageLeft(): void;
  /** Whatever must end with the window. */
  readonly disposables: DisposableStack;

  // What changes while the window is open. It goes with this object, so there is nothing to clean up.
  view: WindowViewState;
  visibleTabIds: string[];
  /** The place of a window that is not drawn yet, whose own bounds say nothing. */
  opening?: WinState;
};

export type Shell = {
  readonly platform: Platform;
  readonly settings: Settings;
  /** Folder of the own files. */
  readonly userData: string;
  readonly version: string;
  /** Runs from a work tree, not from a package. */
  readonly development: boolean;
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly argv: readonly string[];
  readonly state: UnifiedShellState;
  readonly accounts: AccountStore;
  /** The identities that are open now. */
  readonly identities: Identities;
  /** What the user's own apps, their tasks and other devices ask. */
  readonly calls: Dispatcher;
  /** Which windows there are, whose they are, and which is in front. */
  readonly windows: WindowRegistry;
  readonly capabilities: readonly Capability[];
  /** Lets every capability act in turn; one that throws is logged. Answers which did. */
  eachCapability(run: (capability: Capability) => void): Capability[];
  /** Opens a shell window or reuses an open one. */
  openUnifiedShell(options?: ShellOpenOptions): Window;
  /** Brings the identity's first window to the front, or opens one. */
  openAccountWindow(localId: string): void;
  /** Opens the sign-in page with nobody's tabs around it; launch routing sets it. */
  openSignIn: (() => Promise<void>) | null;
  contextOf(window: Window): ShellWindowContext | null;
  /** The session of an account: the default one for "" and "default". */
  sessionForLocalId(localId?: string): Session;
  /** userData for "default", else the account's own folder below it. */
  dataRoot(localId?: string): string;
  /** Runs at every "before quit"; layouts are saved while the windows are still open. */
  beforeQuit(): void;
};
