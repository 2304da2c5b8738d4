/**
 * How a capability declares its words of the bridge: what each request takes and answers, who may send it and what comes before
 * it, and what each event carries. The compiler holds both ends to it, and the main process refuses what no rule allows.
 */

type Signature = (argument: never) => unknown;

/** Each kind of window is named, so none is let in by oversight. */
export type Senders = {
  readonly default: boolean;
  /** Windows of other accounts than the first. */
  readonly profile: boolean;
  readonly private: boolean;
  /** A copy of the frame that a web server hosts, in whichever window. */
  readonly hosted: boolean;
};
export const everyWindow = { default: true, profile: true, private: true, hosted: true } as const satisfies Senders;
export const accountWindows = { ...everyWindow, private: false } as const satisfies Senders;
export const defaultWindows = { ...accountWindows, profile: false } as const satisfies Senders;

/** An answer instead of the one that was asked for; the reason is a short word. */
export type Refused = { ok: false; reason: string };
export type RateLimited = { ok: false; reason: 'rate-limited'; limit: number; windowMs: number };

/** A native box that the chrome page cannot answer. Declining answers `declined`. */
export type Confirmation<Answer = unknown> = {
  title: string;
  message: string;
  detail: string;
  button: string;
  declined: Answer;
};

export type Rule<Answer = unknown> = {
  /** How many calls one window has in a minute. */
  perMinute?: RateLimited extends Answer ? number : never;
  /** The answer in a build where nobody answers the request. */
  absent?: Answer | null;
} & (
  | { from: typeof everyWindow }
  /** Without `refused` all other windows get a `Refused` that names their kind; a hosted page always gets null. */
  | ({ from: Senders } & (Refused extends Answer ? { refused?: Answer | null } : { refused: Answer | null }))
);

/** What all rules have in common, as the main process reads them. */
export type AnyRule = { from: Senders; perMinute?: number; refused?: unknown; absent?: unknown };

export type Declared<Kind extends Signature> = { readonly signature?: Kind; readonly rule: AnyRule };
export type Confirmed = { readonly confirm: Confirmation };

/** `request<(argument: …) => answer>({ from: … })` */
export const request = <Kind extends Signature>(rule: Rule<ReturnType<Kind>>): Declared<Kind> => ({
  rule: rule as AnyRule,
});

/** Like `request`, for what cannot be undone. */
export const confirmed = <Kind extends Signature>(
  confirm: Confirmation<ReturnType<Kind>>,
  rule: Rule<ReturnType<Kind>>,
): Declared<Kind> & Confirmed => ({ rule: rule as AnyRule, confirm });

/** Declares a request that nobody answers yet. Whoever brings the capability declares what it takes. */
export const unanswered = (from: Senders, rule: { perMinute?: number } = {}) =>
  request<() => Refused | null>({ from, absent: null, ...rule });

type SignatureOf<Entry> = Entry extends Declared<infer Kind> ? Kind : never;
/** What a caller passes after the name: one argument or none. */
export type ArgumentsOf<Entry> = Parameters<SignatureOf<Entry>>;
export type AnswerOf<Entry> = ReturnType<SignatureOf<Entry>>;

/** A record from the chrome page: its members have the declared names, but what they hold is still to be checked. */
export type Received<Entry> = { readonly [Member in MemberOf<ArgumentsOf<Entry>[0]>]?: unknown };
type MemberOf<Argument> = Argument extends object ? keyof Argument : never;

/** What the first value of an event looks like, to tell a message that lost its way when it arrives. */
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
/** Events are happenings and wait for their first listener; of a state only the newest counts, for every listener. */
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
