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

/** What a capability can do with the program around the windows. */
export type Program = {
  open(): void;
  /** Quits. Where there is typed text to lose, the user is asked first. */
  quit(): void;
  /** Quits without a question and starts again, with the same windows or without one. For an installed copy alone. */
  restart(options: { windows: boolean }): void;
};
/** Ends what the capability has started, as the browser quits. */
export type End = () => void;

/**
 * Everything but the name is optional. Functions for a window get its context. The capabilities are called in the order of the list; one
 * that throws is logged and does not stop the others.
 */
export type Capability = {
  readonly name: string;
  /** Called once, before the first window. Only a returned promise is waited for. */
  start?(shell: Shell, program: Program): void | End | Promise<void | End>;

  /** What it answers the chrome page. Who may ask stands where the command is declared, in shared/bridge. */
  readonly commands?: Commands;
  readonly routes?: Routes;
  /** What it answers the user's own apps, and what they can follow. Who may ask stands where it is declared, in shared/calls. */
  readonly calls?: AppCalls;
  readonly topics?: AppTopics;
  /** Whether the user has granted this to the caller's site. One who says so is enough. */
  isGranted?(caller: Caller, grant: Grant, shell: Shell): boolean;

  /**
   * The account or private session is open from now on, with a window or without one. The first account opens when all capabilities have
   * started.
   */
  identityOpened?(identity: Identity, shell: Shell): void;
  /** Pages of the account get a second storage, apart from its own: answer what they ask and judge what they fetch, as in the first one. */
  storageOpened?(storage: { session: Session; identity: Identity }, shell: Shell): void;
  /** The identity's last window has closed and nobody else holds it, or the program ends. `identity.ends` ends what belongs to it alone. */
  identityClosed?(identity: Identity, shell: Shell): void;

  /** Called once per window, before it has any page: the first visited page loads beside the chrome page. */
  windowOpened?(context: ShellWindowContext): void;
  /** The capability's part of the page that the window will most likely show first. Being asked must change nothing. */
  firstPage?(context: ShellWindowContext): Partial<FirstPage>;
  /** Once per window, after its chrome page loaded for the first time. */
  firstLoad?(context: ShellWindowContext): void;
  /** The capability's part of the state that a freshly loaded chrome page gets; `state` holds the parts of those before it. */
  state?(context: ShellWindowContext, state: ToldState): ToldState;
  /** The chrome page has its state, also after each reload. */
  pageReady?(context: ShellWindowContext): void;
  focusChanged?(context: ShellWindowContext, focused: boolean): void;
  /** The user closes the window, which can still be read. Not called when the program ends or the window crashed. */
  windowClosing?(context: ShellWindowContext): void;
  windowClosed?(context: ShellWindowContext): void;

  /** A page attached as a guest of the window, before its first document of ours is shown. */
  guestAttached?(context: ShellWindowContext, guest: Contents): void;
  /** For a capability that judges where pages may go. When it did not start, pages go nowhere by themselves. */
  readonly isGuard?: boolean;
  /**
   * True keeps a page or popup where it is, and so does an exception. Not asked when the user names the address, only when the page goes by
   * itself.
   */
  refusesNavigation?(context: ShellWindowContext, page: Contents, url: string): boolean;
  /** True keeps a page or popup from opening this window, and so does an exception. */
  refusesWindow?(context: ShellWindowContext, opener: Contents, request: OpenRequest): boolean;
  /** `tab` is the page at the start of the chain, which may be the opener itself. */
  popupOpened?(context: ShellWindowContext, popup: Contents, opener: Contents, tab: Contents): void;
  /** A password to offer in the context menu of a password field. Only the first one that has this is asked. */
  suggestPassword?(context: ShellWindowContext, guest: Contents, menu: ContextMenu): Promise<PasswordSuggestion | null>;

  /** The user switched ad blocking on or off, for all windows of the process. */
  adblockChosen?(on: boolean, shell: Shell): void;
  /** An account's data is gone for good. Whatever the capability keeps elsewhere for the same person must go now as well. */
  accountDeleted?(account: { userId: string; localId: string }, shell: Shell): void;
  /** A profile's data is about to be deleted: let go of everything held for it. A failure stops the deletion. */
  releaseProfile?(
    profile: { id: string; root: string; session: Session; tabIds: string[] },
    shell: Shell,
  ): Promise<void> | void;
};
