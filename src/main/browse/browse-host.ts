/** The unseen pages by their ids, and the engine, which runs for as long as one of them is open. */
import { setTimeout as delay } from 'node:timers/promises';
import type { Cookies, OpenUnseen, UnseenBrowser, UnseenPage } from '../../platform/index.ts';
import type { BrowseSession, ExtractedPage, ExtractFormat } from '../../shared/calls/apps/browse.ts';
import type { PageLink, UnseenOrder } from '../../shared/page-scripts.ts';
import { type FarProxy, startFarProxy } from './far-proxy.ts';
import { SharedCookies } from './shared-cookies.ts';

export type BrowseOpenOptions = { waitForSelector?: string | undefined; waitMs?: number | undefined };
type Running = { browser: UnseenBrowser; proxy: FarProxy; cookies: SharedCookies };
/**
 * A page keeps the engine that opened it, so its cookies are synced with that one even if
 * `#engine` has since been cleared or replaced.
 */
type Open = { page: UnseenPage; engine: Running };

/**
 * Counted in characters, not bytes.
 */
const MAX_CONTENT = 5_000_000;
const NAV_TIMEOUT_MS = 30_000;
const SETTLE_MS = 350;
const ELEMENT_MS = 10_000;
const LOOK_MS = 100;
const SUBMIT_MS = 400;
/** The limit for hidden pages of all apps together. */
const MOST_PAGES = 32;
/** How long the engine keeps running after its last page, since another usually follows soon. */
const LINGER_MS = 5000;

export class BrowseHost {
  readonly #start: OpenUnseen;
  readonly #users: Cookies;
  readonly #pages = new Map<string, Open>();
  #last = 0;
  /**
   * Holds the promise, not the result, so pages opened at the same time share one start.
   */
  #engine: Promise<Running> | null = null;
  /**
   * Counts pages from before they are opened until they are gone, including those of `extract`,
   * which are never in `#pages`.
   */
  #using = 0;
  #rest: NodeJS.Timeout | undefined;

  constructor(start: OpenUnseen, users: Cookies) {
    this.#start = start;
    this.#users = users;
  }

  /** Aborting `signal` closes the page, whatever it is doing. */
  async open(url: string, options: BrowseOpenOptions, signal: AbortSignal): Promise<BrowseSession> {
    // The page gets its id only once it has loaded. Until then no other call can reach it, and a
    // failure leaves no entry behind.
    const open = await this.#newPage(signal);
    try {
      await this.#load(open, url, options);
      const id = `b${++this.#last}`;
      const session = { id, ...(await answered(open.page.address())) };
      this.#pages.set(id, open);
      return session;
    } catch (error) {
      open.page.close();
      throw error;
    }
  }

  async extract(
    url: string,
    { format, ...options }: BrowseOpenOptions & { format?: ExtractFormat | undefined },
    signal: AbortSignal,
  ): Promise<ExtractedPage> {
    const open = await this.#newPage(signal);
    try {
      await this.#load(open, url, options);
      return await read(open.page, format);
    } finally {
      open.page.close();
    }
  }

  async navigate(id: string, url: string, options: BrowseOpenOptions): Promise<BrowseSession> {
    await this.#load(this.#find(id), url, options);
    return this.info(id);
  }

  async info(id: string): Promise<BrowseSession> {
    return { id, ...(await answered(this.#find(id).page.address())) };
  }

  async click(id: string, selector: string): Promise<void> {
    if (!(await this.#act(id, { do: 'click', selector }))) throw new Error(`click: no element for ${selector}`);
  }

  async type(
    id: string,
    selector: string,
    text: string,
    { clear = false, submit = false }: { clear?: boolean | undefined; submit?: boolean | undefined } = {},
  ): Promise<void> {
    if (!(await this.#act(id, { do: 'type', selector, text, clear, submit })))
      throw new Error(`type: no element for ${selector}`);
    if (submit) await delay(SUBMIT_MS);
  }

  /**
   * Resolves to false if the element never shows up, but rejects if the page is gone or doesn't
   * answer.
   */
  waitForSelector(id: string, selector: string, timeoutMs = ELEMENT_MS): Promise<boolean> {
    return waitFor(this.#find(id).page, selector, timeoutMs);
  }

  content(id: string, format?: ExtractFormat): Promise<ExtractedPage> {
    return read(this.#find(id).page, format);
  }

  async links(id: string): Promise<PageLink[]> {
    return (await order(this.#find(id).page, { do: 'links' })) as PageLink[];
  }

  async eval(id: string, expression: string): Promise<unknown> {
    const { page, engine } = this.#find(id);
    // An expression can change cookies, so they are taken back afterwards. The caller gets the
    // value without waiting for that.
    const value = await answered(page.run(expression));
    void engine.cookies.takeBack().catch(() => {});
    return value;
  }

  async screenshot(id: string): Promise<string> {
    return `data:image/png;base64,${await answered(this.#find(id).page.capture())}`;
  }

  close(id: string): void {
    this.#pages.get(id)?.page.close();
    this.#pages.delete(id);
  }

  async end(): Promise<void> {
    clearTimeout(this.#rest);
    const engine = this.#engine;
    // Cleared before the first await, so a page opened while this engine stops starts a new one
    // instead of joining it.
    this.#engine = null;
    const running = await engine?.catch(() => null);
    await running?.browser.stop();
  }

  #find(id: string): Open {
    const open = this.#pages.get(id);
    // A page that went away by itself still has its entry, so finding the id is not enough.
    if (!open || open.page.gone.aborted) throw new Error(`browse session ${id} is gone`);
    return open;
  }

  async #act(id: string, what: UnseenOrder): Promise<unknown> {
    const { page, engine } = this.#find(id);
    const value = await order(page, what);
    void engine.cookies.takeBack().catch(() => {}); // the engine has exited
    return value;
  }

  async #newPage(signal: AbortSignal): Promise<Open> {
    if (this.#using >= MOST_PAGES) throw new Error(`browse: ${MOST_PAGES} pages are open already`);
    // The place is taken before the first await. Otherwise, many calls at once could pass the
    // check above together.
    this.#using++;
    clearTimeout(this.#rest);
    let page: UnseenPage | null = null;
    try {
      this.#engine ??= this.#startEngine();
      const engine = await this.#engine;
      page = await engine.browser.open();
      // The listener goes away with the page, so a signal that outlives it doesn't hold on to it.
      signal.addEventListener('abort', page.close.bind(page), { signal: page.gone });
      // If the signal was aborted while the engine started, its event has already passed and the
      // listener above will not hear it.
      if (signal.aborted) page.close();
      page.gone.throwIfAborted();
      // Added only after the last step that can throw. A failed opening is released in the catch
      // block and an opened page here, so neither is counted down twice.
      page.gone.addEventListener('abort', () => this.#release(engine));
      return { page, engine };
    } catch (error) {
      page?.close();
      this.#release(null);
      throw error;
    }
  }

  #release(engine: Running | null): void {
    // With two pages open, closing the first brings the count to 1 and nothing else happens.
    // Closing the second brings it to 0 and starts the timer, which `#newPage` clears if another
    // page comes in time.
    if (--this.#using > 0) return;
    this.#rest = setTimeout(async () => {
      await engine?.cookies.takeBack().catch(() => {});
      // A page may have been opened while the cookies were copied, too late to clear the timer, so
      // the count is checked again.
      if (this.#using === 0) await this.end();
    }, LINGER_MS).unref();
  }

  async #startEngine(): Promise<Running> {
    const proxy = await startFarProxy();
    try {
      const browser = await this.#start({ proxy: proxy.port });
      // Read after an await, because `#newPage` can store the promise only once this method has
      // returned it. The comparison below keeps the end of this engine from clearing a later one.
      const engine = this.#engine;
      void browser.ended.then(() => {
        proxy.close();
        if (this.#engine === engine) this.#engine = null;
      });
      return { browser, proxy, cookies: new SharedCookies(this.#users, browser) };
    } catch (error) {
      proxy.close();
      // Otherwise `??=` in `#newPage` would keep the rejected promise, and later pages would fail
      // with the same error.
      this.#engine = null;
      throw error;
    }
  }

  /**
   * Cookies are brought before loading, so that the first request can already carry them, and
   * taken back afterwards without delaying the caller.
   */
  async #load({ page, engine }: Open, url: string, { waitForSelector, waitMs }: BrowseOpenOptions): Promise<void> {
    await engine.cookies.bring();
    const tooLong = () => {
      page.stopLoading();
      return new Error(`browse: navigation to ${url} timed out after ${NAV_TIMEOUT_MS}ms`);
    };
    try {
      await within(page.load(url), NAV_TIMEOUT_MS, tooLong);
    } catch (error) {
      const host = URL.parse((error as { address?: string }).address ?? '')?.hostname.replace(/^\[|\]$/g, '');
      // The proxy knows why a host was unreachable, so its error is preferred. A timeout has no
      // `address`, which leaves `host` undefined, and is thrown as it is.
      throw (host && engine.proxy.failureOf(host)) || error;
    }
    // An element that never appears is no error here: after 10 seconds the page counts as loaded.
    // `waitMs` matters only without a selector, and 0 is respected.
    if (waitForSelector) await waitFor(page, waitForSelector, ELEMENT_MS);
    else await delay(waitMs ?? SETTLE_MS);
    void engine.cookies.takeBack().catch(() => {});
  }
}

/** Times out, since a page that hangs never answers. */
const answered = <Answer>(answer: Promise<Answer>): Promise<Answer> =>
  within(answer, NAV_TIMEOUT_MS, () => new Error(`browse: the page did not answer within ${NAV_TIMEOUT_MS}ms`));

/**
 * Stops waiting but doesn't cancel the work, whose later result or error is ignored. `tooLong`
 * runs only when the limit has passed, so it can also act, as in `#load`, where it stops the
 * loading.
 */
async function within<Answer>(work: Promise<Answer>, limit: number, tooLong: () => Error): Promise<Answer> {
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => late.reject(tooLong()), limit);
  try {
    return await Promise.race([work, late.promise]);
  } finally {
    clearTimeout(timer);
  }
}

const order = (page: UnseenPage, what: UnseenOrder): Promise<unknown> => answered(page.call('unseen-page', what));

/**
 * Only the pauses count towards the limit, not the time the page takes to answer. A limit of 250
 * gives looks at 0, 100 and 200, then false. A limit of 0 gives false without a look.
 */
async function waitFor(page: UnseenPage, selector: string, limit: number): Promise<boolean> {
  for (let waited = 0; waited < limit; waited += LOOK_MS) {
    if (await order(page, { do: 'has', selector })) return true;
    await delay(LOOK_MS);
  }
  return false;
}

/**
 * For "readability", the article is extracted first and its markup turned into plain text. If
 * there is no article, the text of the page is read instead, while `format` stays as requested.
 * `length` is measured after the cut, so it never exceeds MAX_CONTENT.
 */
async function read(page: UnseenPage, format: ExtractFormat = 'readability'): Promise<ExtractedPage> {
  const { url, title } = await answered(page.address());
  const article = format === 'readability' ? await answered(page.call('article')) : null;
  const content = String(
    await order(
      page,
      article?.ok ? { do: 'plain', markup: article.content } : { do: 'read', as: format === 'html' ? 'html' : 'text' },
    ),
  ).slice(0, MAX_CONTENT);
  return {
    url,
    title: (article?.ok && article.title) || title,
    format,
    content,
    ...(article?.ok && article.excerpt && { excerpt: article.excerpt }),
    ...(article?.ok && article.byline && { byline: article.byline }),
    length: content.length,
  };
}
