/**
 * How a call to the main process is declared that does not come from the frame: what it takes and answers, who may send it, how
 * often, and what the user must have granted before. Callers are held to it by one dispatcher (`src/main/calls`), which refuses
 * whatever no rule allows. The frame has a table of its own in `shared/bridge`.
 */
import type { z } from 'zod';
import type { OriginGrant } from '../grants.ts';

/** A page of one of the user's own apps, a background task of one, or another device of the user. */
export type CallerKind = 'page' | 'task' | 'device';
export const everyKind = ['page', 'task', 'device'] as const;

/** A permission that the user can grant a site beyond those of the web. */
export type Grant = keyof OriginGrant;

/** Why a call was refused. The accompanying text is for people. */
export type RefusalCode =
  /** There is no such call, or nothing handles it. */
  | 'unavailable'
  /** Not available for this account, or not for private windows. */
  | 'identity'
  /** The caller has no address of its own. */
  | 'context'
  | 'not-granted'
  /** The user has not just clicked or pressed a key in the page. */
  | 'not-pressed'
  /** The user was asked and declined. */
  | 'denied'
  /** A path outside what the site may use. */
  | 'outside'
  | 'rate-limited'
  /** The arguments are invalid. */
  | 'invalid'
  /** What the call refers to does not exist, or no longer does. */
  | 'gone';

export type CallRule<Answer, Kind extends CallerKind = CallerKind> = {
  from: readonly Kind[];
  /** The answer for callers of the other kinds. Without it, the call does not exist for them. */
  others?: Answer;
  /** Only the page itself may call, not a frame in it, which could ask under a name that the user does not see. */
  pageItself?: boolean;
  /** Pages may only call shortly after a click or key press by the user. Tasks and devices have no one who could press. */
  pressed?: boolean;
  /** How many calls per minute a site may make. */
  perMinute?: number;
} & Reach;

/**
 * "first": pages of other accounts are refused. Private windows always are. What the first account grants to a site must not
 * serve whoever opens the same site in another one, so a call with a grant is never for "every".
 *
 * The grant is looked up at each call, so that taking it back works at once. What exactly it allows is for who answers to check.
 */
type Reach = { accounts: 'first'; grant: Grant | null } | { accounts: 'every'; grant: null };

export type DeclaredCall<
  Takes extends z.ZodType = z.ZodType,
  Answer = unknown,
  Kind extends CallerKind = CallerKind,
> = CallRule<Answer, Kind> & {
  /** Created on the first call: creating all of them would delay startup by 30 ms. */
  takes: () => Takes;
  readonly answer?: Answer;
};

/** `call<Answer>()({ takes: () => z.object({ … }), from: ['page'], accounts: 'first', grant: null })` */
export const call =
  <Answer = void>() =>
  <Takes extends z.ZodType, const Kind extends CallerKind>(
    declared: CallRule<Answer, Kind> & { takes: () => Takes },
  ): DeclaredCall<Takes, Answer, Kind> =>
    declared;

/**
 * Something that callers can subscribe to: subscribers first get the current state, then updates until they unsubscribe. Topics of one kind
 * share a declaration: subscribing to "process.output:p1" follows "process.output" with the key "p1".
 */
export type DeclaredTopic<News = unknown, Kind extends CallerKind = CallerKind> = Omit<
  CallRule<never, Kind>,
  'others' | 'perMinute' | 'pressed' | keyof Reach
> &
  Reach & { readonly news?: News };

/** `topic<News>()({ from: ['page'], accounts: 'first', grant: 'process' })` */
export const topic =
  <News>() =>
  <const Kind extends CallerKind>(declared: DeclaredTopic<News, Kind>): DeclaredTopic<News, Kind> =>
    declared;

export type AnswerOf<Call> = Call extends DeclaredCall<z.ZodType, infer Answer> ? Answer : never;
export type TakenBy<Call> = Call extends { takes: () => infer Takes extends z.ZodType } ? z.output<Takes> : never;
export type NewsOf<Topic> = Topic extends DeclaredTopic<infer News> ? News : never;
export type KindsOf<Declared> = Declared extends { from: readonly (infer Kind)[] } ? Kind : never;
