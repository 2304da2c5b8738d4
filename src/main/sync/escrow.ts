/**
 * The account's key, encrypted with the user's recovery passphrase, in case they lose all their devices. The service gives it to a new
 * device. Each device keeps a copy, so that a service that starts from scratch gets it again. Nobody can read it without the passphrase.
 */
import type { EscrowBlob } from '../../shared/sync-wire.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { ulog } from '../base/ulog.ts';
import type { SyncEngine } from './engine.ts';

/** `storage`: the name of the service's storage when both sides had the same key. Empty for a passphrase that was just set. */
type Copy = { storage: string; blob: EscrowBlob | null };

export class Escrow {
  readonly #engine: Pick<SyncEngine, 'req'>;
  readonly #file: string;

  constructor(engine: Pick<SyncEngine, 'req'>, file: string) {
    this.#engine = engine;
    this.#file = file;
  }

  async set(wrapped: EscrowBlob): Promise<void> {
    const blob = { ...wrapped, setAt: Date.now() };
    await this.#engine.req('escrowSet', blob);
    this.#keep({ storage: '', blob });
  }

  /**
   * Compares both copies each time the service can be written to. The one that was set last wins, and copies of a different key are
   * ignored.
   */
  async compare(storage: string, keyId: string): Promise<void> {
    try {
      const copy = readJson(this.#file, (value) => value as Copy);
      const own = copy?.blob?.keyId === keyId && copy.storage !== storage ? copy.blob : null;
      const { escrow } = await this.#engine.req('escrowGet', {});
      const theirs = escrow?.keyId === keyId ? escrow : null;
      const isOurs = own !== null && (own.setAt ?? 0) > (theirs?.setAt ?? -1);
      if (isOurs) await this.#engine.req('escrowSet', own);
      const blob = isOurs ? own : theirs;
      if (blob || copy) this.#keep({ storage, blob });
    } catch (error) {
      ulog('sync', 'could not compare the recovery key', { reason: (error as Error).message }, 'warn'); // the next connection tries again
    }
  }

  #keep(copy: Copy): void {
    writeJsonAtomic(this.#file, copy, { secret: true });
  }
}
