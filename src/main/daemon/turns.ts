/** Lets each app ask one question at a time. If a question fails, so do those that are waiting for it: one "no" counts for all. */
export class Turns {
  readonly #last = new Map<string, Promise<unknown>>();

  async take<Outcome>(origin: string, work: () => Promise<Outcome>): Promise<Outcome> {
    const before = this.#last.get(origin);
    const mine = (async () => {
      await before;
      return work();
    })();
    this.#last.set(origin, mine);
    try {
      return await mine;
    } finally {
      if (this.#last.get(origin) === mine) this.#last.delete(origin);
    }
  }
}
