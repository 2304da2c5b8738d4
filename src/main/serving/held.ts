/** Keeps events in order until someone listens to them. */
type Hear<News> = (news: News) => unknown;

export class Held<News> {
  readonly #readers = new Set<Hear<News>>();
  readonly #unheard: News[] = [];
  #isTelling = false;

  tell(news: News): void {
    this.#unheard.push(news);
    void this.#tellAll();
  }

  /** `hear` returns false if its page was gone. The next listener then gets the same event. */
  follow(hear: Hear<News>): () => void {
    this.#readers.add(hear);
    void this.#tellAll();
    return () => void this.#readers.delete(hear);
  }

  async #tellAll(): Promise<void> {
    if (this.#isTelling) return;
    this.#isTelling = true;
    while (this.#unheard.length > 0 && this.#readers.size > 0) {
      const heard = await Promise.all(
        [...this.#readers].map(
          async (hear) => (await hear(this.#unheard[0]!)) !== false || !this.#readers.delete(hear),
        ),
      );
      if (heard.includes(true)) this.#unheard.shift();
    }
    this.#isTelling = false;
  }
}
