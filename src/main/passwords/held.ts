/** Logins that wait in memory for the next request of the same window: one lot for each window, for a few minutes at most. */
import { randomUUID } from 'node:crypto';
import type { VaultAccess } from './access.ts';
import { wipe } from './credential.ts';

const HELD_MS = 5 * 60_000;

export class Held<Lot extends { access: VaultAccess; credentials: { password: string }[] }> {
  readonly #lots = new Map<string, { lot: Lot; timer: NodeJS.Timeout }>();

  /** Holds logins for the window and returns their id. Replaces any the window already held here. */
  keep(lot: Lot): string {
    this.dropOf(lot.access.context);
    const id = randomUUID();
    this.#lots.set(id, { lot, timer: setTimeout(() => this.drop(id), HELD_MS).unref() });
    return id;
  }

  /** Null if the logins are gone or belong to another window. */
  find(id: unknown, { context }: VaultAccess): Lot | null {
    const lot = this.#lots.get(String(id))?.lot;
    return lot?.access.context === context && lot.access.holds() ? lot : null;
  }

  /** Returns the held logins and forgets them. The caller must wipe them afterwards. */
  take(id: unknown, access: VaultAccess): Lot | null {
    const lot = this.find(id, access);
    if (lot) this.#forget(String(id));
    return lot;
  }

  drop(id: unknown): void {
    const held = this.#forget(String(id));
    if (held) wipe(held.lot.credentials);
  }

  dropOf(context: VaultAccess['context']): void {
    for (const [id, { lot }] of this.#lots) if (lot.access.context === context) this.drop(id);
  }

  #forget(id: string) {
    const held = this.#lots.get(id);
    clearTimeout(held?.timer);
    this.#lots.delete(id);
    return held;
  }
}
