/**
 * The one way to the main process for everything that acts for the user's own apps: pages, their tasks, and other devices. A call is
 * answered if its declaration allows it for this caller, and refused otherwise.
 */
import type { z } from 'zod';
import type { CallRule, DeclaredCall, DeclaredTopic, Grant } from '../../shared/calls/declared.ts';
import { wrongFields } from '../../shared/wrong-fields.ts';
import { CommandRateLimiter } from '../base/rate-limiter.ts';
import type { Caller } from './caller.ts';
import { Refusal } from './refusal.ts';

export type Answer = (caller: Caller, sent: unknown) => unknown;
/** Sends the current state, then every change. The returned function unsubscribes and is called at the latest when the caller is gone. */
export type Follow = (caller: Caller, key: string, tell: Tell) => void | (() => void);
/** Resolves when the caller has received the event. Await it if you could send more than the caller can handle. */
export type Tell = (news: unknown) => unknown;

export type DispatcherParts = {
  calls: Readonly<Record<string, DeclaredCall>>;
  topics: Readonly<Record<string, DeclaredTopic>>;
  answer(name: string): Answer | undefined;
  follow(topic: string): Follow | undefined;
  /** Whether the user has granted this to the caller's site. */
  isGranted(caller: Caller, grant: Grant): boolean;
};

type Rule = Pick<CallRule<unknown>, 'from' | 'accounts' | 'pageItself' | 'grant'>;

export class Dispatcher {
  readonly #parts: DispatcherParts;
  readonly #limits: CommandRateLimiter;
  readonly #schemas = new Map<DeclaredCall, z.ZodType>();

  constructor(parts: DispatcherParts, { now = Date.now } = {}) {
    this.#parts = parts;
    this.#limits = new CommandRateLimiter(now);
  }

  /** Rejects with a `Refusal`, or with whatever error the handler throws. */
  async call(caller: Caller, name: string, payload?: unknown): Promise<unknown> {
    const declared = own(this.#parts.calls, name);
    const answer = this.#parts.answer(name);
    checkWho(caller, declared);
    if (!declared || !answer) throw unavailable(name);
    if (!declared.from.includes(caller.kind)) {
      if ('others' in declared) return declared.others;
      throw unavailable(name);
    }
    const { identity, origin } = caller;
    const limited = this.#limits.refuse(`${identity.id} ${origin} ${name}`, declared.perMinute);
    if (limited)
      throw new Refusal('rate-limited', `RateLimited: ${name} may be called ${limited.limit} times a minute`);
    if (declared.pressed && caller.kind === 'page' && !caller.isPressed)
      throw new Refusal('not-pressed', `NotAllowedError: ${name} needs a click or key press right before the call`);
    this.#checkGrant(caller, name, declared);
    const { success, data, error } = this.#schemaOf(declared).safeParse(payload ?? {});
    if (!success) throw new Refusal('invalid', `InvalidRequest: ${name}: ${wrongFields(error)}`);
    return answer(caller, data);
  }

  /** Subscribes to `event` until the result is called or the caller is gone. Throws a `Refusal`. */
  follow(caller: Caller, event: string, tell: Tell): () => void {
    const [name = '', ...rest] = event.split(':');
    const declared = own(this.#parts.topics, name);
    const follow = this.#parts.follow(name);
    checkWho(caller, declared);
    if (!declared || !follow || !declared.from.includes(caller.kind)) throw unavailable(name);
    this.#checkGrant(caller, name, declared);
    const { gone } = caller;
    const ends = new DisposableStack();
    if (gone.aborted) return () => {};
    const end = () => ends.dispose();
    gone.addEventListener('abort', end);
    ends.defer(() => gone.removeEventListener('abort', end));
    const stop = follow(caller, rest.join(':'), (news) => {
      if (!ends.disposed) return tell(news);
    });
    if (stop) ends.defer(stop);
    return end;
  }

  /** Whether callers can subscribe to this event; some events are only sent. */
  isTopic(event: string): boolean {
    return own(this.#parts.topics, event.split(':')[0]!) !== undefined;
  }

  #schemaOf(declared: DeclaredCall): z.ZodType {
    let schema = this.#schemas.get(declared);
    if (!schema) this.#schemas.set(declared, (schema = declared.takes()));
    return schema;
  }

  #checkGrant(caller: Caller, name: string, { grant }: Rule): void {
    if (grant !== null && !this.#parts.isGranted(caller, grant))
      throw new Refusal('not-granted', `PermissionDenied: ${name} needs the permission "${grant}"`);
  }
}

/** Checked first, so that callers without access do not learn which calls exist. */
function checkWho(caller: Caller, rule: Rule | undefined): void {
  const { kind, identity, origin } = caller;
  const isLetIn = identity.kind === 'default' || (identity.kind === 'profile' && rule?.accounts === 'every');
  const isHidden = kind === 'page' && rule?.pageItself === true && !caller.isPageItself;
  if (!isLetIn || isHidden || identity.closed.aborted)
    throw new Refusal('identity', 'QuibNative is unavailable for this browser identity');
  if (kind === 'page' && !origin) throw new Refusal('context', 'quibNative is unavailable in this context');
}

/** The table's own entry, not an inherited one: pages can send any name, even "constructor". */
const own = <Value>(table: Readonly<Record<string, Value>>, name: string): Value | undefined =>
  Object.hasOwn(table, name) ? table[name] : undefined;

const unavailable = (name: string): Refusal => new Refusal('unavailable', `NativeUnavailable: ${name}`);
