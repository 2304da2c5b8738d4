/**
 * The signed list of threats that is in use. Only a newer list replaces it: after any failure, the last good one stays, even if it has
 * expired.
 */
import { join } from 'node:path';
import type { ThreatReputationStatus } from '../../shared/bridge/threats.ts';
import type { ThreatRule } from '../../shared/threats.ts';
import { isDamaged, readBytes, replaceFile } from '../base/files.ts';
import { http, type HttpReply, type HttpRequest, TooLarge } from '../base/http.ts';
import { MAX_BYTES, parseSignedList, type ReputationError, ReputationFailure, type ThreatList } from './signed-list.ts';

const TIMEOUT_MS = 10_000;

type Options = {
  endpoint: string;
  publicKey: string;
  /**
   * `read` returns null when nothing is stored yet, which `start` takes as no list rather than as
   * a failure.
   */
  storage: { read(): Uint8Array | null; write(bytes: Uint8Array): Promise<void> };
  onChange?(rules: readonly ThreatRule[], status: ThreatReputationStatus): void;
  now?(): number;
  fetch?(address: string, options: HttpRequest): Promise<HttpReply>;
};

/**
 * `start` and `refresh` both end in `#publish` or `#fail`, the two places that call `onChange`.
 * The sequence of the published list stays in `#status` and is the lower limit for the next
 * download, so `start` has to run before the first `refresh` for a cached list to count.
 */
export class ThreatReputationProvider {
  readonly #options: Required<Options>;
  readonly #isConfigured: boolean;
  #rules: readonly ThreatRule[] = [];
  #status: ThreatReputationStatus;
  #updating: Promise<ThreatReputationStatus> | null = null;

  constructor(options: Options) {
    this.#options = { now: Date.now, fetch: http, onChange() {}, ...options };
    // `URL.parse` gives null for a malformed address instead of throwing, so that case ends up
    // unconfigured like a missing key or a plain http address. `start` and `refresh` then touch
    // neither storage nor network.
    this.#isConfigured = !!options.publicKey && URL.parse(options.endpoint)?.protocol === 'https:';
    this.#status = {
      state: this.#isConfigured ? 'error' : 'unconfigured',
      source: 'built-in',
      sequence: null,
      generatedAt: null,
      expiresAt: null,
      ruleCount: 0,
      lastAttemptAt: null,
      lastSuccessAt: null,
      lastError: this.#isConfigured ? null : 'unconfigured',
    };
  }

  /**
   * Age is worked out at each call, since a list expires without any event that could update
   * `#status`. A list counts as stale from the very millisecond of `expiresAt`. The result is a
   * copy, so callers can't alter the provider's own status.
   */
  status(): ThreatReputationStatus {
    const { expiresAt } = this.#status;
    const isOld = expiresAt !== null && expiresAt <= this.#options.now();
    return { ...this.#status, ...(isOld && { state: 'stale' }) };
  }

  /** Applies the list from the last run before anything is downloaded. */
  start(): ThreatReputationStatus {
    if (!this.#isConfigured) return this.status();
    const { storage, publicKey, now } = this.#options;
    try {
      const bytes = storage.read();
      // An expired list is accepted here, unlike in `#update`: old rules still apply, and `status`
      // reports them as stale.
      if (bytes) this.#publish(parseSignedList(bytes, publicKey, now()), 'cache');
    } catch (error) {
      this.#fail(codeOf(error, 'cache-read'));
    }
    return this.status();
  }

  /** Calls during an update share its result. */
  refresh(): Promise<ThreatReputationStatus> {
    if (!this.#isConfigured) return Promise.resolve(this.status());
    // The failure is turned into a status before `then`, so callers get the error in `lastError`
    // and not as a rejection. Clearing the field last lets the next call start a new download.
    this.#updating ??= this.#update()
      .catch((error) => this.#fail(codeOf(error, 'invalid-envelope')))
      .then(() => this.status())
      .finally(() => {
        this.#updating = null;
      });
    return this.#updating;
  }

  async #update(): Promise<void> {
    const { endpoint, publicKey, storage, now, fetch } = this.#options;
    this.#status.lastAttemptAt = now();
    // This catch covers the request alone. Errors from the later steps keep their own codes.
    const reply = await fetch(endpoint, { timeoutMs: TIMEOUT_MS, maxBytes: MAX_BYTES }).catch((error) => {
      throw new ReputationFailure(error instanceof TooLarge ? 'too-large' : 'network');
    });
    if (!reply.ok) throw new ReputationFailure('http');
    const list = parseSignedList(reply.body, publicKey, now());
    if (list.expiresAt <= now()) throw new ReputationFailure('invalid-payload');
    const { sequence } = this.#status;
    // With sequence 7 in use, a list numbered 6 is refused, 7 merely clears the last error without
    // a write or a call to `onChange`, and 8 is saved and published.
    if (sequence !== null && list.sequence < sequence) throw new ReputationFailure('rollback');
    if (list.sequence === sequence) {
      this.#status.lastError = null;
      return;
    }
    // The list is saved before it is used, so that a later start can't be given an older one.
    await storage.write(reply.body).catch(() => {
      // A failed write ends the update before `#publish`, so the earlier rules stay in use and the
      // next refresh tries the newer list again.
      throw new ReputationFailure('cache-write');
    });
    this.#publish(list, 'network');
  }

  #publish({ rules, sequence, generatedAt, expiresAt }: ThreatList, source: ThreatReputationStatus['source']): void {
    this.#rules = rules;
    this.#status = {
      ...this.#status,
      state: 'current',
      source,
      sequence,
      generatedAt,
      expiresAt,
      ruleCount: rules.length,
      lastSuccessAt: this.#options.now(),
      lastError: null,
    };
    this.#options.onChange(this.#rules, this.status());
  }

  /**
   * The rules are left alone. With rules in use the state stays as it was and just `lastError`
   * tells of the failure; without any, the state becomes an error.
   */
  #fail(code: ReputationError): void {
    this.#status.lastError = code;
    if (this.#rules.length === 0) this.#status.state = 'error';
    this.#options.onChange(this.#rules, this.status());
  }
}

/** Stores the list as received. It is verified again on each start. */
export function fileStorage(userData: string): Options['storage'] {
  const file = join(userData, 'threat-reputation-v1.json');
  return {
    read() {
      const bytes = readBytes(file, (content) => content);
      if (!bytes && isDamaged(file)) throw new ReputationFailure('cache-read');
      return bytes;
    },
    write: (bytes) => replaceFile(file, bytes, { secret: true }),
  };
}

const codeOf = (error: unknown, otherwise: ReputationError): ReputationError =>
  error instanceof ReputationFailure ? error.code : otherwise;
