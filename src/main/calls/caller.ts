/** Who calls the main process, and on whose behalf. None of this is taken from what the caller says. */
import type { Contents } from '../../platform/index.ts';
import type { CallerKind, KindsOf } from '../../shared/calls/declared.ts';
import type { Identity } from '../identities/index.ts';

type AnyCaller<Kind extends CallerKind> = {
  readonly kind: Kind;
  readonly identity: Identity;
  /** Scheme, host, and port of the calling site; "" if there is none. */
  readonly origin: string;
  /**
   * Aborted when the caller is gone and nobody waits for the response. Programs it started belong to its identity and origin and keep
   * running, so that the site's next page finds them.
   */
  readonly gone: AbortSignal;
  /** Notifies every document of the caller's site in the same page, including ones that load later, but never another origin. */
  tell(event: string, data?: unknown): void;
};

export type PageCaller = AnyCaller<'page'> & {
  readonly page: Contents;
  /** The page's main document, not a frame. */
  readonly isPageItself: boolean;
  /** The user has just clicked or pressed a key in the calling document. */
  readonly isPressed: boolean;
};
/** `task` and `device` are the ids used in their own folders. */
export type TaskCaller = AnyCaller<'task'> & { readonly task: string };
export type DeviceCaller = AnyCaller<'device'> & {
  readonly device: string;
  /** The maximum response size in bytes; longer responses are refused. */
  readonly longestAnswer: number;
};
export type Caller = PageCaller | TaskCaller | DeviceCaller;

/** The callers allowed to make this call. */
export type CallerOf<Declared> = Extract<Caller, { kind: KindsOf<Declared> }>;

/** Aborts when a question by the caller must close: its document is gone, or its tab was closed, even if it may come back. */
export const asksUntil = (caller: Caller): AbortSignal =>
  caller.kind === 'page' ? AbortSignal.any([caller.gone, caller.page.closed]) : caller.gone;
