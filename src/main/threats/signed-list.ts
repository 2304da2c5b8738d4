/** The threat list as its publisher signs it. One bad rule rejects the whole list, because whoever signed that can't be trusted. */
import { plainHost, type ThreatCategory, type ThreatRule } from '../../shared/threats.ts';
import { type NotSigned, openSigned } from '../base/signed.ts';

export type ThreatList = { sequence: number; generatedAt: number; expiresAt: number; rules: ThreatRule[] };
export type ReputationError =
  | 'unconfigured'
  | 'network'
  | 'http'
  | 'too-large'
  | NotSigned
  | 'invalid-payload'
  | 'rollback'
  | 'cache-read'
  | 'cache-write';

/**
 * Applied to the download and again in `parseSignedList`, which also covers a file read from the
 * cache.
 */
export const MAX_BYTES = 2 * 1024 * 1024;
const MAX_RULES = 100_000;
const MAX_ID_LENGTH = 160;
const MAX_PATH_LENGTH = 2048;
const MAX_LIFETIME_MS = 90 * 24 * 60 * 60 * 1000;
const CLOCK_SKEW_MS = 5 * 60 * 1000;
/**
 * Typed as `unknown[]` so that `includes` accepts an unchecked value, while `satisfies` still has
 * the compiler check the entries.
 */
const CATEGORIES: unknown[] = ['phishing', 'malware', 'unwanted-software'] satisfies ThreatCategory[];
/**
 * One part of a host name: 1 to 63 characters, with no hyphen at either end.
 */
const LABEL = /^[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?$/;

export class ReputationFailure extends Error {
  readonly code: ReputationError;

  constructor(code: ReputationError) {
    super(code);
    this.code = code;
  }
}

/**
 * The payload is parsed only after `openSigned` has returned its bytes. A string from it is the
 * reason for refusal and becomes the error code.
 */
export function parseSignedList(bytes: Uint8Array, publicKey: string, now: number): ThreatList {
  if (bytes.length > MAX_BYTES) throw new ReputationFailure('too-large');
  const signed = openSigned(readRecord(bytes, 'invalid-envelope'), publicKey);
  if (typeof signed === 'string') throw new ReputationFailure(signed);
  return parsePayload(signed, now);
}

/**
 * Expiry is not compared with `now` here, because a cached list may be used after it has expired.
 * `#update` makes that check for downloads.
 */
export function parsePayload(bytes: Uint8Array, now: number): ThreatList {
  const { version, sequence, generatedAt, expiresAt, rules } = readRecord(bytes, 'invalid-payload');
  // The order matters: the casts to number rely on the integer checks above them. A publisher's
  // clock may run up to five minutes ahead, and a list may span at most 90 days from `generatedAt`
  // to `expiresAt`.
  const isSound =
    version === 1 &&
    isCount(sequence) &&
    Number.isSafeInteger(generatedAt) &&
    Number.isSafeInteger(expiresAt) &&
    (generatedAt as number) <= now + CLOCK_SKEW_MS &&
    (expiresAt as number) > (generatedAt as number) &&
    (expiresAt as number) - (generatedAt as number) <= MAX_LIFETIME_MS &&
    Array.isArray(rules) &&
    rules.length <= MAX_RULES;
  if (!isSound) throw new ReputationFailure('invalid-payload');
  const ids = new Set<string>();
  // Host and path can be joined without a separator, since a path starts with a slash and a host
  // contains none.
  const places = new Set<string>();
  const clean = rules.map((rule: unknown) => {
    const sound = cleanRule(rule);
    const place = sound && sound.host + sound.path;
    // Duplicates are compared after cleaning, so "Example.com" and "example.com." with the same
    // path count as one place and reject the list.
    if (!place || ids.has(sound.id) || places.has(place)) throw new ReputationFailure('invalid-payload');
    ids.add(sound.id);
    places.add(place);
    return sound;
  });
  return { sequence, generatedAt: generatedAt as number, expiresAt: expiresAt as number, rules: clean };
}

function cleanRule(rule: unknown): ThreatRule | null {
  // A null rule becomes an empty object, whose missing fields then fail the checks below instead
  // of throwing a TypeError.
  const { id, category, host, path } = (rule ?? {}) as Record<keyof ThreatRule, unknown>;
  const name = canonicalHost(host);
  if (typeof id !== 'string' || !id || id.length > MAX_ID_LENGTH || !CATEGORIES.includes(category) || !name)
    return null;
  if (typeof path !== 'string' || path.length > MAX_PATH_LENGTH || !/^\/[^?#]*$/.test(path)) return null;
  return { id, category: category as ThreatCategory, host: name, path };
}

/** The host as it appears in addresses. Null if `value` differs by more than capitalization and a trailing dot. */
export function canonicalHost(value: unknown): string | null {
  if (typeof value !== 'string' || !value || value.length > 253) return null;
  const host = plainHost(value);
  // An empty part fails the pattern too, so "a..b" is refused.
  const isPlain = host.split('.').every((label) => LABEL.test(label));
  return isPlain && URL.parse(`https://${host}`)?.hostname === host ? host : null; // the parser rewrites some numbers as other addresses
}

function readRecord(bytes: Uint8Array, code: ReputationError): Record<string, unknown> {
  try {
    // With `fatal`, invalid UTF-8 throws. Otherwise it would be replaced by substitute characters
    // and the text could still parse.
    const value: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
    // Arrays pass this test as well. In a payload they fail later, because they have no `version`.
    if (typeof value === 'object' && value !== null) return value as Record<string, unknown>;
  } catch {
    /* a text that cannot be read is refused for the same reason */
  }
  throw new ReputationFailure(code);
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
