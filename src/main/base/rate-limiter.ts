/** How often one caller may ask for the same within a minute. */
import type { RateLimited } from '../../shared/bridge/declared.ts';

const MINUTE_MS = 60_000;

export class CommandRateLimiter {
  readonly #now: () => number;
  readonly #accepted = new Map<string, number[]>();

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  /** Returns null if the call is allowed, and counts it. Refused calls do not extend the wait. */
  refuse(command: string, perMinute: number | undefined): RateLimited | null {
    if (perMinute === undefined) return null;
    const now = this.#now();
    // The clock may have been set back in the meantime.
    const recent = (this.#accepted.get(command) ?? []).filter((time) => Math.abs(now - time) < MINUTE_MS);
    this.#accepted.set(command, recent);
    if (recent.length >= perMinute) return { ok: false, reason: 'rate-limited', limit: perMinute, windowMs: MINUTE_MS };
    recent.push(now);
    return null;
  }
}
