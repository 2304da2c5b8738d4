/**
 * How a capability declares its words of the bridge: what each request takes and answers, who may send it and what comes before
 * it, and what each event carries. The compiler holds both ends to it, and the main process refuses what no rule allows.
 */

type Signature = (argument: never) => unknown;

/** Every kind of window must be listed, so none is allowed by oversight. */
export type Senders = {
  readonly default: boolean;
  /** Windows of accounts other than the first. */
  readonly profile: boolean;
  readonly private: boolean;
  /** A copy of the frame hosted by a web server, in any window. */
  readonly hosted: boolean;
};
export const everyWindow = { default: true, profile: true, private: true, hosted: true } as const satisfies Senders;
export const accountWindows = { ...everyWindow, private: false } as const satisfies Senders;
export const defaultWindows = { ...accountWindows, profile: false } as const satisfies Senders;

/** Returned instead of the requested answer; the reason is a short word. */
export type Refused = { ok: false; reason: string };
export type RateLimited = { ok: false; reason: 'rate-limited'; limit: number; windowMs: number };

/** A native dialog that the chrome page can't answer. Declining returns `declined`. */
export type Confirmation<Answer = unknown> = {
  title: string;
  message: string;
  detail: string;
  button: string;
  declined: Answer;
};

export type Rule<Answer = unknown> = {
  /** How many calls per minute one window may make. */
  perMinute?: RateLimited extends Answer ? number : never;
  /** The answer in a build where nothing handles the request. */
  absent?: Answer | null;
} & (
  | { from: typeof everyWindow }
  /** Without `refused`, all other windows get a `Refused` that names their kind; a hosted page always gets null. */
  | ({ from: Senders } & (Refused extends Answer ? { refused?: Answer | null } : { refused: Answer | null }))
);

/** The common part of all rules, as read by the main process. */
export type AnyRule = { from: Senders; perMinute?: number; refused?: unknown; absent?: unknown };

export type Declared<Kind extends Signature> = { readonly signature?: Kind; readonly rule: AnyRule };
export type Confirmed = { readonly confirm: Confirmation };

/** `request<(argument: …) => answer>({ from: … })` */
export const request = <Kind extends Signature>(rule: Rule<ReturnType<Kind>>): Declared<Kind> => ({
  rule: rule as AnyRule,
});

/** Like `request`, for actions that can't be undone. */
export const confirmed = <Kind extends Signature>(
  confirm: Confirmation<ReturnType<Kind>>,
  rule: Rule<ReturnType<Kind>>,
): Declared<Kind> & Confirmed => ({ rule: rule as AnyRule, confirm });

/** Declares a request that nothing handles yet. Its argument is declared together with the implementation. */
export const unanswered = (from: Senders, rule: { perMinute?: number } = {}) =>
  request<() => Refused | null>({ from, absent: null, ...rule });

type SignatureOf<Entry> = Entry extends Declared<infer Kind> ? Kind : never;
/** What a caller passes after the name: one argument or none. */
export type ArgumentsOf<Entry> = Parameters<SignatureOf<Entry>>;
export type AnswerOf<Entry> = ReturnType<SignatureOf<Entry>>;

/** A record from the chrome page: it has the declared members, but their values are unchecked. */
export type Received<Entry> = { readonly [Member in MemberOf<ArgumentsOf<Entry>[0]>]?: unknown };
type MemberOf<Argument> = Argument extends object ? keyof Argument : never;

/** The shape of an event's first value, used to detect misrouted messages on arrival. */
export type Shape = 'record' | 'list' | 'text' | 'number' | 'boolean' | 'nothing';
type ShapeOf<Value> = Value extends readonly unknown[]
  ? 'list'
  : Value extends string
    ? 'text'
    : Value extends number
      ? 'number'
      : Value extends boolean
        ? 'boolean'
        : Value extends object
          ? 'record'
          : 'nothing';

export type DeclaredEvent<Payload extends readonly unknown[] = readonly unknown[]> = {
  readonly payload?: Payload;
  readonly shape: Shape;
  readonly replay: ReplayMode;
};
/** Events wait for their first listener; for a state, every listener gets only the latest value. */
export type ReplayMode = 'event' | 'state';

/** `event<[first: …, second: …]>('record')` */
export const event = <Payload extends readonly unknown[]>(shape: ShapeOf<Payload[0]>): DeclaredEvent<Payload> => ({
  shape,
  replay: 'event',
});
export const state = <Payload extends readonly unknown[]>(shape: ShapeOf<Payload[0]>): DeclaredEvent<Payload> => ({
  shape,
  replay: 'state',
});
