/**
 * "This is a mistake": which blocked pages can be reported, and the tokens with which a form may send that, once. What is sent
 * names host and rule, never the address.
 */
import { randomUUID } from 'node:crypto';
import type { ThreatReportMetadata, ThreatReputationStatus } from '../../shared/bridge/threats.ts';
import { isThreatTestRoute, plainHost, type ThreatVerdict } from '../../shared/threats.ts';

type Blocked = { guestId: number; ownerShellId: number; metadata: ThreatReportMetadata };
type Prepared = Blocked & { targetShellId: number; expiresAt: number };

const MAX_BLOCKED_REPORTS = 256;
const MAX_PREPARED_REPORTS = 64;
const REPORT_LIFETIME_MS = 10 * 60 * 1000;

/** What a report says about the rule. Null if the rule's name might contain more than a name. */
export function threatReportMetadata(
  { ruleId, category, host }: ThreatVerdict,
  { source, state }: Pick<ThreatReputationStatus, 'source' | 'state'>,
): ThreatReportMetadata | null {
  if (!/^[\w.:-]{1,160}$/.test(ruleId) || host.length > 253) return null;
  if (URL.parse(`https://${host}`)?.hostname !== plainHost(host)) return null;
  const isBuiltIn = isThreatTestRoute({ ruleId });
  return {
    host,
    category,
    ruleId,
    source: isBuiltIn ? 'built-in' : source,
    status: isBuiltIn ? 'current' : state,
  };
}

export class ThreatReportRegistry {
  /** Blocked pages by id, and prepared reports by token; oldest first. */
  readonly #blocked = new Map<number, Blocked>();
  readonly #prepared = new Map<string, Prepared>();
  readonly #now: () => number;

  constructor({ now = Date.now } = {}) {
    this.#now = now;
  }

  record(
    guestId: number,
    ownerShellId: number,
    verdict: ThreatVerdict,
    status: Pick<ThreatReputationStatus, 'source' | 'state'>,
  ): void {
    const metadata = threatReportMetadata(verdict, status);
    this.#blocked.delete(guestId);
    if (metadata) keepNewest(this.#blocked, guestId, { guestId, ownerShellId, metadata }, MAX_BLOCKED_REPORTS);
  }

  /** Forgets a blocked page. A window can only do this for its own pages. */
  dismiss(guestId: number, ownerShellId?: number): void {
    const blocked = this.#blocked.get(guestId);
    if (!blocked || (ownerShellId !== undefined && ownerShellId !== blocked.ownerShellId)) return;
    this.#blocked.delete(guestId);
    for (const [token, prepared] of this.#prepared) if (prepared.guestId === guestId) this.#prepared.delete(token);
  }

  /** `targetShellId`: the window whose form may use the token. */
  prepare(
    guestId: number,
    ownerShellId: number,
    targetShellId: number,
  ): { token: string; metadata: ThreatReportMetadata } | null {
    this.#prune();
    const blocked = this.#blocked.get(guestId);
    if (blocked?.ownerShellId !== ownerShellId) return null;
    const token = randomUUID();
    const prepared = { ...blocked, targetShellId, expiresAt: this.#now() + REPORT_LIFETIME_MS };
    keepNewest(this.#prepared, token, prepared, MAX_PREPARED_REPORTS);
    return { token, metadata: blocked.metadata };
  }

  /** Uses up a token. It works only once, unless it is restored. */
  consume(token: unknown, targetShellId: number): Prepared | null {
    this.#prune();
    const prepared = this.#prepared.get(token as string);
    if (prepared?.targetShellId !== targetShellId || !this.#isStillBlocked(prepared)) return null;
    this.#prepared.delete(token as string);
    return prepared;
  }

  /** Makes a token valid again if the report wasn't delivered. It still expires at the same time. */
  restore(token: string, prepared: Prepared): void {
    if (prepared.expiresAt > this.#now() && this.#isStillBlocked(prepared)) this.#prepared.set(token, prepared);
  }

  #isStillBlocked({ guestId, ownerShellId, metadata }: Prepared): boolean {
    const blocked = this.#blocked.get(guestId);
    return blocked?.ownerShellId === ownerShellId && blocked.metadata.ruleId === metadata.ruleId;
  }

  #prune(): void {
    for (const [token, { expiresAt }] of this.#prepared) if (expiresAt <= this.#now()) this.#prepared.delete(token);
  }
}

function keepNewest<Key, Value>(map: Map<Key, Value>, key: Key, value: Value, limit: number): void {
  map.set(key, value);
  if (map.size > limit) map.delete(map.keys().next().value!);
}
