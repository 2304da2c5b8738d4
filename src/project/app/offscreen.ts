/** Hidden pages in a separate engine. The sidecar has them drawn or runs a script in them. None of them shares anything with another. */
import { setTimeout as delay } from 'node:timers/promises';
import type { OpenUnseen, UnseenBrowser, UnseenPage } from '../../platform/index.ts';

export type Size = { width: number; height: number };

/** A page that has not loaded by then is captured as it is: the result shows the error or a partial page. */
const LOAD_MS = 8000;
/** Time for the page to render after loading. */
const SETTLE_MS = 250;
const LINGER_MS = 30_000;

export class Offscreen {
  readonly #start: OpenUnseen;
  #browser: Promise<UnseenBrowser> | null = null;
  #using = 0;
  #rest: NodeJS.Timeout | undefined;

  constructor(start: OpenUnseen) {
    this.#start = start;
  }

  /** Returns a PNG file in Base64. */
  capture(url: string, size: Size): Promise<string> {
    return this.#with(url, size, (page) => page.capture());
  }

  run(url: string, script: string, size: Size, timeoutMs: number): Promise<unknown> {
    return this.#with(url, size, async (page) => {
      const done = new AbortController();
      const tooLong = delay(timeoutMs, null, { signal: done.signal }).then(() => {
        throw new Error(`runInPreview timed out after ${timeoutMs}ms`);
      });
      tooLong.catch(() => {});
      return Promise.race([page.run(script), tooLong]).finally(() => done.abort());
    });
  }

  async end(): Promise<void> {
    clearTimeout(this.#rest);
    const browser = await this.#browser?.catch(() => null);
    this.#browser = null;
    await browser?.stop();
  }

  async #with<Answer>(url: string, size: Size, work: (page: UnseenPage) => Promise<Answer>): Promise<Answer> {
    this.#using++;
    clearTimeout(this.#rest);
    let page: UnseenPage | null = null;
    try {
      const browser = await (this.#browser ??= this.#open());
      page = await browser.open({ ...size, apart: true });
      await Promise.race([page.load(url).catch(() => {}), delay(LOAD_MS, null, { ref: false })]);
      await delay(SETTLE_MS);
      return await work(page);
    } finally {
      page?.close();
      if (--this.#using === 0) this.#rest = setTimeout(() => void this.end(), LINGER_MS).unref();
    }
  }

  async #open(): Promise<UnseenBrowser> {
    try {
      const browser = await this.#start({ proxy: null }); // the captured pages are on this machine
      void browser.ended.then(() => {
        this.#browser = null;
      });
      return browser;
    } catch (error) {
      this.#browser = null;
      throw error;
    }
  }
}
