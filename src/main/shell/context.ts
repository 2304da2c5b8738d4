/**
 * What the rest of the main process sees of the shell windows: one `Shell` per process, one `ShellWindowContext` per
 * window. Both are made by `createShell` (unified-shell.ts); everybody else takes them as an argument.
 */
import type { Contents, ContextMenu, OpenRequest, Platform, Session, Window } from '../../platform/index.ts';
import type { BridgeEventChannel } from '../../shared/bridge/bridge-port-protocol.ts';
import type { LeaveWord } from '../../shared/bridge/windows.ts';
import type {
  AccountMenu,
  ChromeConfig,
  Passkey,
  PasswordSuggestion,
  WindowIdentity,
  WindowViewState,
} from '../../shared/records.ts';
import type { Settings } from '../../shared/settings.ts';
import type { AccountStore } from '../identities/account-store.ts';
import type { SearchEnginePreference } from '../accounts/search-engine.ts';
import type { CommandRateLimiter, DestructiveAction } from './gate.ts';
import type { DockScope } from '../dock/dock-scope.ts';
import type { RecentlyClosedWindowStore } from '../windows/closed-windows.ts';
import type { Prompts } from '../permissions/prompts.ts';
import type { SitePermissions } from '../permissions/site-permissions.ts';
import type { ToastClicks } from '../notices/toasts.ts';
import type { WindowRegistry } from './window-registry.ts';
import type { WinState } from './window-state.ts';

export type ShellOpenOptions = {
  /** Never reuse an open window. */
  forceNew?: boolean;
  privateSessionId?: string;
  /** Whose permission decisions a private session uses; the account used last when absent. */
  privateAccountId?: string;
  profileId?: string;
  initialUrl?: string;
  /** An address handed over by another application; takes precedence over `initialUrl`. */
  externalUrl?: string;
  restoredWindowState?: WinState;
  /** At most two; two open as a split. */
  restoredVisibleTabIds?: string[];
  privacy?: { private?: boolean; guest?: boolean };
};

/** One per profile with a window. */
export type ProfileShellSession = {
  readonly id: string;
  userId: string;
  name: string;
  readonly root: string;
  readonly partition: string;
  /** Ids of the pages of the profile's open shell windows. */
  readonly windows: Set<number>;
};

/** One per private session, in memory only. */
export type PrivateShellSession = {
  readonly id: string;
  readonly partition: string;
  readonly windows: Set<number>;
  readonly accountId?: string;
};

/** State that all shell windows and their command blocks share. What belongs to one window is in its context. */
export type UnifiedShellState = {
  /** The shell window opened or focused last, of any identity. */
  shellWin: Window | null;
  /** What pages that are asked before their window closes have to say, by the number of the question. */
  readonly leaveQuestions: Map<number, (word: LeaveWord) => void>;
  shellLayoutQuitting: boolean;
  restoringShellLayout: boolean;
  readonly restoringProfileLayouts: Set<string>;
  readonly privateShellSessions: Map<string, PrivateShellSession>;
  readonly profileShellSessions: Map<string, ProfileShellSession>;
  /** "default" or a profile's local id. */
  readonly dockScopes: Map<string, DockScope>;
  readonly pendingAccountWindows: Set<string>;
  readonly lastAccountFetch: Map<string, number>;
  readonly lastAccountValue: Map<string, AccountMenu | null>;
  dockRecoveryNotified: boolean;
  /** What the desktop said last. */
  isDefaultBrowser: boolean;
  /** Whole steps from -6 to 8 of the one zoom level that all guests share. */
  zoomStep: number;
};

export type ShellWindowContext = {
  readonly shell: Shell;
  readonly win: Window;
  /** Id of the window's own page, kept through reloads. */
  readonly shellContentsId: number;
  /** `initialUrl` and `externalUrl` count for the first "ready" only, which removes them. */
  readonly opts: ShellOpenOptions;
  readonly identity: WindowIdentity;
  /** "default" for default and private windows, else the profile's id. */
  readonly localId: string;
  readonly isPrivate: boolean;
  readonly isProfile: boolean;
  readonly isRestrictedIdentity: boolean;
  readonly privateState: PrivateShellSession | null;
  readonly profileState: ProfileShellSession | null;
  readonly isolatedState: PrivateShellSession | ProfileShellSession | null;
  /** The window was the first of its identity when it was made. */
  readonly isIdentityPrimary: boolean;
  readonly identityClosedWindows: RecentlyClosedWindowStore;
  /** Path of the site-permission file, or null for the default one. */
  readonly permissionScope: string | null;
  readonly savedView: WindowViewState;
  readonly contentSession: Session;
  readonly commandLimits: CommandRateLimiter;
  identityLayoutRestoring(): boolean;
  /** Address of the document the window shows now, "" when the window is gone. */
  shellUrl(): string;
  /** The guest with this id if this window holds it. */
  ownedGuest(rawId: unknown, command: string): Contents | null;
  /** A native box in front of the window, which the chrome page cannot answer. */
  confirmHere(action: DestructiveAction, subject?: string): Promise<boolean>;
  sendToPrimaryShell(channel: BridgeEventChannel, payload: unknown): boolean;
  /** Sends to this window's page, in order, once it said "ready". */
  send(channel: BridgeEventChannel, ...details: unknown[]): void;
  /** The page said "ready" and gets what waited for it. */
  pageReady(): void;
  /** Another document takes the page's place: what is sent waits for its "ready". */
  pageLeft(): void;
  /** Whatever must end with the window. */
  readonly disposables: DisposableStack;

  // What changes while the window is open. It goes with this object, so there is nothing to clean up.
  view: WindowViewState;
  visibleTabIds: string[];
  /** What its page saved last of the browsing history; the engine writes it to the disk up to a minute later. */
  visits: { at: number }[];
  /** The window's own copy, read on first use (`configForShell`). */
  config?: ChromeConfig;
  /** The place of a window that is not drawn yet, whose own bounds say nothing. */
  opening?: WinState;
};

/**
 * A capability that takes part in the life of shell windows: guest protection, downloads, permissions, extensions and the
 * like. Parts are called in the order in which they were added; one that throws is logged and does not stop the others.
 */
export type ShellPart = {
  readonly name: string;
  /** A page attached as a guest of the window, before its first document of ours is shown. */
  guestAttached?(context: ShellWindowContext, guest: Contents): void;
  /** True keeps a page or popup from opening this window. */
  refusesWindow?(context: ShellWindowContext, opener: Contents, request: OpenRequest): boolean;
  popupOpened?(context: ShellWindowContext, popup: Contents, opener: Contents): void;
  /** A password to offer in the context menu of a password field. Only the first part that has this is asked. */
  suggestPassword?(guest: Contents, window: Window, menu: ContextMenu): Promise<PasswordSuggestion | null>;
  /** Once per window, before it has any page: its first one loads beside the chrome page. */
  windowOpened?(context: ShellWindowContext): void;
  /** Once per window, after its chrome page loaded for the first time. */
  firstLoad?(context: ShellWindowContext): void;
  focusChanged?(context: ShellWindowContext, focused: boolean): void;
  /** The user switched ad blocking on or off, for all windows of the process. */
  adblockChosen?(on: boolean): void;
  windowClosed?(context: ShellWindowContext): void;
  /** The last window of a profile or private session closed. */
  identityClosed?(context: ShellWindowContext): void;
  /** A profile's data is about to be deleted: let go of everything held for it. A failure stops the deletion. */
  releaseProfile?(profile: { id: string; root: string; session: Session; tabIds: string[] }): Promise<void> | void;
};

export type ProfilePasskeys = {
  list(profileId: string): Promise<Passkey[]>;
  remove(profileId: string, credentialId: string): Promise<boolean>;
};

/** Lets developers' tools look into tabs. */
export type InspectHost = {
  /** What a window of the default identity shows now; null when it has closed. */
  setSource(pageId: number, snapshot: Record<string, unknown> | null): void;
  dispatch(channel: string, payload: unknown): unknown;
  watch(targetId: string, emit: (event: string, data: unknown) => void): () => void;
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
  /** Which windows there are, whose they are, and which is in front. */
  readonly windows: WindowRegistry;
  readonly searchEngine: SearchEnginePreference;
  readonly toastClicks: ToastClicks;
  /** Passkeys that profiles keep on this device; the passkey store sets it. */
  passkeys: ProfilePasskeys | null;
  inspect: InspectHost | null;
  /** The identity's own list, read from its file at each call. */
  closedWindows(localId?: string): RecentlyClosedWindowStore;

  readonly sitePermissions: SitePermissions;
  readonly prompts: Prompts;

  /** Before the first window opens. */
  addPart(part: ShellPart): void;
  readonly parts: readonly ShellPart[];
  /** Lets every part act in turn; one that throws is logged. */
  eachPart(run: (part: ShellPart) => void): void;
  /** Opens a shell window or reuses an open one. */
  openUnifiedShell(options?: ShellOpenOptions): Window;
  /** Brings the identity's first window to the front, or opens one. */
  openAccountWindow(localId: string): void;
  contextOf(window: Window): ShellWindowContext | null;
  /** The session of an account: the default one for "" and "default". */
  sessionForLocalId(localId?: string): Session;
  /** userData for "default", else the account's own folder below it. */
  dataRoot(localId?: string): string;
  /** Runs at every "before quit"; layouts are saved while the windows are still open. */
  beforeQuit(): void;
};
