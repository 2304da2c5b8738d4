/** Who calls the main process, and on whose behalf. None of this is taken from what the caller says. */
import type { Contents } from '../../platform/index.ts';
import type { CallerKind, KindsOf } from '../../shared/calls/declared.ts';
import type { Identity } from '../identities/index.ts';

type AnyCaller<Kind extends CallerKind> = {
  readonly kind: Kind;
  readonly identity: Identity;
  /** Scheme, host and port of the site that asks; "" where there is none. */
  readonly origin: string;
  /**
   * Aborted when it is gone: nobody waits for the answer any more. What it has started belongs to its identity and origin and goes
   * on, so that the next page of the site finds it again.
   */
  readonly gone: AbortSignal;
  /** Tells every document of the caller's site in the same page, also one that loads later, but never one of another origin. */
  tell(event: string, data?: unknown): void;
};

export type PageCaller = AnyCaller<'page'> & {
  readonly page: Contents;
  /** The document that the user sees as the page, and not a frame in it. */
  readonly isPageItself: boolean;
  /** The user has clicked or pressed a key in the document that asks, a moment ago. */
  readonly isPressed: boolean;
};
/** `task` and `device` are the ids under which their own folders know them. */
export type TaskCaller = AnyCaller<'task'> & { readonly task: string };
export type DeviceCaller = AnyCaller<'device'> & {
  readonly device: string;
  /** How many bytes fit into an answer; a longer one is refused. */
  readonly longestAnswer: number;
};
export type Caller = PageCaller | TaskCaller | DeviceCaller;

/** Whoever may send this call. */
export type CallerOf<Declared> = Extract<Caller, { kind: KindsOf<Declared> }>;
