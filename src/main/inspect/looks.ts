/**
 * One inspection for each page that someone looks at. It slows down the page, so it ends with the last watcher, or when nobody asks any
 * more.
 */
import type { Contents, Inspection, Unlisten } from '../../platform/index.ts';

const IDLE_MS = 30_000;

type Look = { inspection: Promise<Inspection>; watches: number; timer?: NodeJS.Timeout };

export class Looks {
  readonly #looks = new Map<Contents, Look>();

  /** Attaches to the page for the duration of one request. */
  async ask<T>(page: Contents, question: (inspection: Inspection) => T | Promise<T>): Promise<T> {
    const look = this.#of(page);
    clearTimeout(look.timer);
    try {
      return await question(await look.inspection);
    } finally {
      clearTimeout(look.timer);
      if (look.watches === 0) look.timer = setTimeout(() => this.#end(page, look), IDLE_MS).unref();
    }
  }

  /** Stays attached to the page until the returned function is called. `listen` runs once attached and returns its own cleanup. */
  watch(page: Contents, listen: (inspection: Inspection) => Unlisten): Unlisten {
    const look = this.#of(page);
    clearTimeout(look.timer);
    look.watches++;
    let isOver = false;
    let stop = () => {};
    look.inspection.then(
      (inspection) => {
        if (!isOver) stop = listen(inspection);
      },
      () => {}, // the page closed
    );
    return () => {
      if (isOver) return;
      isOver = true;
      stop();
      if (--look.watches === 0) this.#end(page, look);
    };
  }

  endAll(): void {
    for (const [page, look] of this.#looks) this.#end(page, look);
  }

  #of(page: Contents): Look {
    const known = this.#looks.get(page);
    if (known) return known;
    const look: Look = { inspection: page.inspect(), watches: 0 };
    this.#looks.set(page, look);
    const forget = () => {
      clearTimeout(look.timer);
      if (this.#looks.get(page) === look) this.#looks.delete(page);
    };
    look.inspection.then((inspection) => (inspection.ended ? forget() : inspection.on('ended', forget)), forget);
    return look;
  }

  #end(page: Contents, look: Look): void {
    clearTimeout(look.timer);
    if (this.#looks.get(page) === look) this.#looks.delete(page);
    look.inspection.then(
      (inspection) => inspection.end(),
      () => {}, // the page closed
    );
  }
}
