/**
 * Which saved passwords are known to have leaked. Each is hashed here; a provider is told five characters of a hash, answers
 * with all hashes that begin so, and never learns which one was meant.
 */
import { createHash } from 'node:crypto';
import type { PasswordBreachSummary } from '../../shared/bridge/passwords.ts';
import { http } from '../base/http.ts';

export const BREACH_MAX_CREDENTIALS = 500;
const PREFIX_LENGTH = 5;
const AT_ONCE = 4;
const MAX_ANSWER_BYTES = 2 * 1024 * 1024;

/** The remaining characters of each leaked hash that starts with these five, and how often it was seen. */
export type RangeLookup = (prefix: string, signal: AbortSignal) => Promise<Map<string, number>>;

/** Null if this address is not allowed. */
export function breachProvider(address: string, { loopback = false } = {}): RangeLookup | null {
  const url = URL.parse(address);
  const isLocal = loopback && url?.protocol === 'http:' && ['127.0.0.1', 'localhost'].includes(url.hostname);
  if (!url || !(url.protocol === 'https:' || isLocal)) return null;
  if (url.username || url.password || url.search || url.hash) return null;
  if (!url.pathname.endsWith('/')) url.pathname += '/';
  return async (prefix, signal) => {
    const reply = await http(new URL(prefix, url).href, {
      headers: { Accept: 'text/plain', 'Cache-Control': 'no-store' },
      maxBytes: MAX_ANSWER_BYTES,
      maxRedirects: 0,
      signal,
    });
    if (!reply.ok) throw new Error(`The breach provider returned ${reply.status}`);
    return readRange(reply.text());
  };
}

export async function checkBreaches(
  logins: readonly { id: string; password: string }[],
  lookup: RangeLookup,
  signal: AbortSignal,
): Promise<PasswordBreachSummary> {
  const checked = logins.slice(0, BREACH_MAX_CREDENTIALS).map(({ id, password }) => ({ id, hash: hashOf(password) }));
  const idsByHash = Map.groupBy(checked, ({ hash }) => hash);
  const byPrefix = Map.groupBy(idsByHash.keys(), (hash) => hash.slice(0, PREFIX_LENGTH));
  const leaked = new Set<string>();
  const waiting = byPrefix.entries();
  await Promise.all(
    Array.from({ length: AT_ONCE }, async () => {
      for (const [prefix, hashes] of waiting) {
        signal.throwIfAborted();
        const range = await lookup(prefix, signal);
        for (const hash of hashes) if (range.get(hash.slice(PREFIX_LENGTH))) leaked.add(hash);
      }
    }),
  );
  const findings = checked
    .map(({ id, hash }) => ({ id, compromised: leaked.has(hash), reused: idsByHash.get(hash)!.length > 1 }))
    .filter(({ compromised, reused }) => compromised || reused);
  const compromised = findings.filter((finding) => finding.compromised).length;
  return {
    checked: checked.length,
    compromised,
    safe: checked.length - compromised,
    reused: checked.length - idsByHash.size,
    truncated: logins.length > BREACH_MAX_CREDENTIALS,
    findings,
  };
}

const hashOf = (password: string) => createHash('sha1').update(password).digest('hex').toUpperCase();

function readRange(text: string): Map<string, number> {
  const lines = text.split('\n').filter((line) => line.trim());
  return new Map(
    lines.map((line) => {
      const [, suffix, count] = /^\s*([0-9A-F]{35})\s*:\s*(\d{1,15})\s*$/i.exec(line) ?? [];
      if (!suffix) throw new Error('The breach provider returned something other than hashes');
      return [suffix.toUpperCase(), Number(count)];
    }),
  );
}
