/**
 * Each account has one key, and the service knows its name. A device without that key, or with a different one, encrypts nothing and has
 * to be given the key. Whatever the service says, the file of a key that is here stays.
 */
import { setTimeout as later } from 'node:timers/promises';
import type { KeyAnchor } from '../../shared/sync-wire.ts';
import type { SyncEngine, SyncKey } from './engine.ts';
import { generateMSK, keyIdFor } from './envelope.ts';
import type { KeyStore } from './key-store.ts';

const NEXT_KEY_MS = 5000;

type Found = { key: SyncKey } | { key: null; anchor: KeyAnchor };

export async function provisionKey(engine: Pick<SyncEngine, 'req'>, keys: KeyStore, userId: string): Promise<Found> {
  let held = keys.load(userId);
  let { anchor, destroyed } = await engine.req('keyAnchorGet', { keyId: held?.keyId ?? '' });
  if (destroyed) {
    held = null;
    // If the user has destroyed the key on another device, that device is creating the next one.
    if (!anchor) {
      await later(NEXT_KEY_MS);
      ({ anchor } = await engine.req('keyAnchorGet', { keyId: '' }));
    }
  }
  if (anchor) return held?.keyId === anchor.keyId ? { key: held } : { key: null, anchor };

  const key = held ?? make();
  // The key is saved before it is claimed. Otherwise, a crash in between would leave the account with a key that nobody has.
  const undo = held ? null : keys.save(userId, key.msk);
  const claim = await engine.req('keyAnchorClaim', { keyId: key.keyId });
  if (claim.ok || claim.anchor.keyId === key.keyId) return { key };
  undo?.();
  return { key: null, anchor: claim.anchor };
}

function make(): SyncKey {
  const msk = generateMSK();
  return { msk, keyId: keyIdFor(msk) };
}

/** Limits how often refusals of this device's key can make it look for the right one. */
export class ReenrollBackoff {
  readonly #now: () => number;
  readonly #maxAttempts: number;
  readonly #baseDelayMs: number;
  readonly #maxDelayMs: number;
  #attempts = 0;
  #nextAllowedAt = 0;
  #gaveUp = false;

  constructor({ maxAttempts = 5, baseDelayMs = 2000, maxDelayMs = 300_000, now = Date.now } = {}) {
    this.#maxAttempts = maxAttempts;
    this.#baseDelayMs = baseDelayMs;
    this.#maxDelayMs = maxDelayMs;
    this.#now = now;
  }

  get hasGivenUp(): boolean {
    return this.#gaveUp;
  }

  /** What to do when the service refuses the key. Returns "give-up" only once. */
  onRejected(): 'reenroll' | 'ignore' | 'give-up' {
    if (this.#gaveUp || this.#now() < this.#nextAllowedAt) return 'ignore';
    if (this.#attempts >= this.#maxAttempts) {
      this.#gaveUp = true;
      return 'give-up';
    }
    this.#nextAllowedAt = this.#now() + Math.min(this.#maxDelayMs, this.#baseDelayMs * 2 ** this.#attempts++);
    return 'reenroll';
  }

  reset(): void {
    this.#attempts = 0;
    this.#nextAllowedAt = 0;
    this.#gaveUp = false;
  }
}
