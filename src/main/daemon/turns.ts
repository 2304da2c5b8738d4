/**
 * Does the work for one key at a time, in the order of the calls, as when an app asks several questions. If one fails, so do those that are
 * waiting for it: one "no" counts for all.
 */
export class Turns {
  readonly #last = new Map<string, Promise<unknown>>();

  async take<Outcome>(key: string, work: () => Promise<Outcome>): Promise<Outcome> {
    const before = this.#last.get(key);
    const mine = (async () => {
      await before;
      return work();
    })();
    this.#last.set(key, mine);
    try {
      return await mine;
    } finally {
      if (this.#last.get(key) === mine) this.#last.delete(key);
    }
  }
}
