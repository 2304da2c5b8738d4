/** How commands and routes say what they take and answer, for the compiler at both ends of the bridge. */

type Signature = (argument: never) => unknown;

/** `declared<(argument: …) => answer>()`. There is nothing to it at run time. */
export type Declared<Kind extends Signature> = { readonly signature?: Kind };
export const declared = <Kind extends Signature>(): Declared<Kind> => ({});

type SignatureOf<Entry> = Entry extends Declared<infer Kind> ? Kind : never;
/** What a caller passes after the name: one argument or none. */
export type ArgumentsOf<Entry> = Parameters<SignatureOf<Entry>>;
export type AnswerOf<Entry> = ReturnType<SignatureOf<Entry>>;

/** A record from the chrome page: its members have the declared names, but what they hold is still to be checked. */
export type Received<Entry> = { readonly [Member in MemberOf<ArgumentsOf<Entry>[0]>]?: unknown };
type MemberOf<Argument> = Argument extends object ? keyof Argument : never;

/** An answer instead of the one that was asked for; the reason is a short word. */
export type Refused = { ok: false; reason: string };
