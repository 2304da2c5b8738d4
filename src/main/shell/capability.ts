/** What a capability of the main process is. Each exports one record from the index.ts of its folder; app/capabilities.ts names them all. */
import type { Contents, ContextMenu, OpenRequest, Session } from '../../platform/index.ts';
import type { ToldState } from '../../shared/bridge/shell.ts';
import type { Grant } from '../../shared/calls/declared.ts';
import type { FirstPage, PasswordSuggestion } from '../../shared/records.ts';
import type { Caller } from '../calls/index.ts';
import type { Identity } from '../identities/index.ts';
import type { Commands, Routes } from './answers.ts';
import type { AppCalls, AppTopics } from './app-calls.ts';
import type { Shell, ShellWindowContext } from './context.ts';

/** How a capability can control the program itself. */
export type Program = {
  open(): void;
  /** Quits. If typed text would be lost, asks the user first. */
  quit(): void;
  /** Quits without asking and starts again, with the same windows or none. Only for installed copies. */
  restart(options: { windows: boolean }): void;
  /** Deletes what the service on this computer keeps for an account. Missing if the service is elsewhere. */
  forgetPerson?: ((userId: string) => Promise<void>) | undefined;
};
/** Stops what the capability has started, when the browser quits. */
export type End = () => void;

/**
 * Everything except the name is optional. Functions for a window get its context. Capabilities are called in list order; if one throws, the
 * error is logged and the others still run.
 */
export type Capability = {
  readonly name: string;
  /** Called once, before the first window. Awaited only if it returns a promise. */
  start?(shell: Shell, program: Program): void | End | Promise<void | End>;

  /** Its answers to the chrome page. Who may call a command is declared with it, in shared/bridge. */
  readonly commands?: Commands;
  readonly routes?: Routes;
  /** Its answers to the user's own apps, and what they can subscribe to. Who may use them is declared with them, in shared/calls. */
  readonly calls?: AppCalls;
  readonly topics?: AppTopics;
  /** Whether the user has granted this to the caller's site. One yes is enough. */
  isGranted?(caller: Caller, grant: Grant, shell: Shell): boolean;

  /** The account or private session is now open, with or without a window. The first account opens after all capabilities have started. */
  identityOpened?(identity: Identity, shell: Shell): void;
  /** The account's pages get a second session with separate storage: handle their prompts and check their requests as in the main one. */
  storageOpened?(storage: { session: Session; identity: Identity }, shell: Shell): void;
  /**
   * The identity's last window has closed and nothing else holds it, or the program is quitting. `identity.ends` cleans up what belongs to
   * it alone.
   */
  identityClosed?(identity: Identity, shell: Shell): void;

  /** Called once per window, before it has any page: the first visited page loads in parallel with the chrome page. */
  windowOpened?(context: ShellWindowContext): void;
  /** The capability's part of the page that the window will most likely show first. Must not have side effects. */
  firstPage?(context: ShellWindowContext): Partial<FirstPage>;
  /** Called once per window, after its chrome page first loads. */
  firstLoad?(context: ShellWindowContext): void;
  /** The capability's part of the state sent to a newly loaded chrome page; `state` contains the parts of earlier capabilities. */
  state?(context: ShellWindowContext, state: ToldState): ToldState;
  /** The chrome page has its state. Called after each reload too. */
  pageReady?(context: ShellWindowContext): void;
  focusChanged?(context: ShellWindowContext, focused: boolean): void;
  /** The user is closing the window, which can still be read. Not called when the program quits or the window crashed. */
  windowClosing?(context: ShellWindowContext): void;
  windowClosed?(context: ShellWindowContext): void;
  /**
   * What goes on without a window, in words. On a desktop without a tray icon it would end with the last window, so the user is asked.
   * `identity` is who asks: name nothing to them that belongs to someone else.
   */
  worksUnseen?(shell: Shell, identity: Identity | null): string[];

  /** A page was attached as a guest of the window. Its first real document is not shown yet. */
  guestAttached?(context: ShellWindowContext, guest: Contents): void;
  /** For a capability that checks where pages may go. If it failed to start, pages can't navigate on their own. */
  readonly isGuard?: boolean;
  /**
   * Returning true or throwing blocks the navigation. Only called when a page or popup navigates on its own, not when the user enters an
   * address.
   */
  refusesNavigation?(context: ShellWindowContext, page: Contents, url: string): boolean;
  /** Returning true or throwing stops a page or popup from opening this window. */
  refusesWindow?(context: ShellWindowContext, opener: Contents, request: OpenRequest): boolean;
  /** `tab` is the page at the start of the chain, which may be `opener` itself. */
  popupOpened?(context: ShellWindowContext, popup: Contents, opener: Contents, tab: Contents): void;
  /** A password to offer in the context menu of a password field. Only the first capability that has this is asked. */
  suggestPassword?(context: ShellWindowContext, guest: Contents, menu: ContextMenu): Promise<PasswordSuggestion | null>;

  /** The user turned ad blocking on or off, for all windows of the process. */
  adblockChosen?(on: boolean, shell: Shell): void;
  /** The user signed out of an account: its windows close, and the next person at this computer must find nothing of it open. */
  accountSignedOut?(account: { userId: string; localId: string }, shell: Shell): void;
  /** An account's data has been deleted for good. Also delete whatever the capability stores elsewhere for the same user. */
  accountDeleted?(account: { userId: string; localId: string }, shell: Shell): void;
  /** A profile's data is about to be deleted: release everything held for it. An error cancels the deletion. */
  releaseProfile?(
    profile: { id: string; root: string; session: Session; tabIds: string[] },
    shell: Shell,
  ): Promise<void> | void;
};
