/** The background pages of the first account's extensions: hidden pages in a storage of their own. */
import { type Contents, isPageGone, type Unlisten } from '../../platform/index.ts';
import { EXTENSION_EVENT, extensionOrigin } from '../../shared/extensions.ts';
import type { Shell } from '../shell/index.ts';
import { answerWith, fileOf } from './files.ts';
import { type Bundle, type ExtensionRegistry, factsOf } from './registry.ts';

/**
 * Shared by the background pages of all extensions, and one of the marks by which ownerOf
 * recognizes them.
 */
export const EXT_PARTITION = 'persist:quib-ext';
const BACKGROUND_PATH = '_background.html';
const AGAIN_MS = 500;
const BACKGROUND_IDLE_MS = 30_000;

/**
 * One run of a background page. Late steps compare this object with the entry in #running to learn
 * whether their run is still the current one, so a restart needs a new object.
 */
type Running = {
  page: Promise<Contents>;
  pending: Map<string, PromiseWithResolvers<unknown>>;
  sent: number;
  idle: NodeJS.Timeout | undefined;
  ends: Unlisten[];
};

export class Background {
  readonly #shell: Shell;
  readonly #registry: ExtensionRegistry;
  readonly #running = new Map<string, Running>();

  constructor(shell: Shell, registry: ExtensionRegistry) {
    this.#shell = shell;
    this.#registry = registry;
  }

  /** The extension that owns this background page; null for any other page. */
  ownerOf(page: Contents, url: string): string | null {
    // The address alone does not prove ownership: the page must also be hidden and in the
    // partition of the background pages. The id is 32 letters from a to p.
    const [, id = ''] = /^quib-ext:\/\/([a-p]{32})\/_background\.html$/.exec(url) ?? [];
    return page.kind === 'hidden' && page.session.partition === EXT_PARTITION && id !== '' ? id : null;
  }

  /** Starts the extension's background page. Does nothing if the extension is disabled or has none. */
  async start(id: string): Promise<void> {
    const bundle = this.#registry.get(id);
    if (!bundle?.entry.enabled || !bundle.manifest.background) return;
    await this.#ensure(bundle).page;
  }

  stop(id: string): void {
    const running = this.#running.get(id);
    if (running) this.#end(id, running);
  }

  /** Sends a message to the background page and returns its reply. Starts the page if necessary. */
  async deliver(id: string, message: unknown, sender: unknown): Promise<unknown> {
    const bundle = this.#registry.get(id);
    if (!bundle?.entry.enabled || !bundle.manifest.background) throw new Error(`${id} has no background page`);
    const running = this.#ensure(bundle);
    // Numbered within one run: the first request is the id followed by `:1`.
    const requestId = `${id}:${++running.sent}`;
    const answer = Promise.withResolvers<unknown>();
    // Stored before the message goes out, so that even a quick reply finds it. Sending waits until
    // the page has loaded, and if it cannot start, the caller gets that error.
    running.pending.set(requestId, answer);
    running.page.then(
      (page) => page.sendToPage(EXTENSION_EVENT, 'runtime.message', { requestId, message, sender }),
      answer.reject,
    );
    this.#armIdle(id, running);
    return answer.promise;
  }

  resolve(id: string, requestId: unknown, response: unknown): void {
    const running = this.#running.get(id);
    const answer = running?.pending.get(String(requestId));
    // A reply to an unknown request, or a second reply to the same one, is ignored and does not
    // extend the idle time.
    if (!running || !answer) return;
    running.pending.delete(String(requestId));
    answer.resolve(response);
    this.#armIdle(id, running);
  }

  /** Sends an event to the background page if it is running. */
  post(id: string, event: string, payload: unknown): void {
    // A failed start is handled in #ensure, so the error is dropped here. The idle timer is not
    // touched: events do not keep the page awake.
    void this.#running.get(id)?.page.then(
      (page) => page.sendToPage(EXTENSION_EVENT, event, payload),
      () => {},
    );
  }

  #ensure(bundle: Bundle): Running {
    const { id } = bundle.entry;
    const known = this.#running.get(id);
    if (known) return known;
    // The rejected promise only fills the field until #open returns the real one, and is caught at
    // once so that it is not reported as unhandled. The entry must be in #running first, because
    // #open checks there whether it is still wanted.
    const running: Running = { page: Promise.reject(), pending: new Map(), sent: 0, idle: undefined, ends: [] };
    running.page.catch(() => {});
    this.#running.set(id, running);
    running.page = this.#open(bundle, running);
    running.page.then(
      () => this.#armIdle(id, running),
      (error) => {
        // Whoever removed the entry has already cleaned up, and the `destroyed` handler has
        // planned a restart if one is due. Going on here could plan a second one.
        if (this.#running.get(id) !== running) return; // the background page was stopped
        this.#end(id, running);
        if (isPageGone(error)) return this.#startAgain(id);
        console.error(`[ext] ${id}: background failed to start:`, error);
      },
    );
    return running;
  }

  async #open(bundle: Bundle, running: Running): Promise<Contents> {
    const { id } = bundle.entry;
    const { platform } = this.#shell;
    const session = platform.sessions.of(EXT_PARTITION);
    const origin = extensionOrigin(id);
    // Script and files are registered before the page exists, so that its first load finds both.
    running.ends.push(
      session.addScript('extension-page', [factsOf(bundle)], { world: 'page', match: [`${origin}/*`] }),
      session.serve(`${origin}/`, ({ url, headers, frameUrl: from }) => {
        // This document is made up here and is not a file of the bundle. Other addresses are
        // looked up in the folder without a requesting page, so web_accessible_resources does not
        // limit them.
        if (url === `${origin}/${BACKGROUND_PATH}`) return documentOf(bundle);
        return answerWith({ url, headers, from }, fileOf(bundle, url));
      }),
    );
    // Start blank: with an address, the engine could load the document before we know whose page it is.
    const page = await platform.contents.createHidden({ session });
    running.ends.push(() => page.close());
    if (bundle.entry.origin === 'dev')
      page.on('console', ({ text }) => console.log(`[ext] ${bundle.entry.name}: ${text}`)); // nothing else shows the developer this output
    // The run may have been stopped while the page was being created. That stop could not close
    // the page, whose closer was added only just now, so the list is released again.
    if (this.#running.get(id) !== running) {
      this.#release(running);
      throw new Error(`${id} background stopped`);
    }
    // The listeners are attached before load(), so no event is missed. Losing the page rejects
    // `loaded`, or the start would wait forever.
    const loaded = Promise.withResolvers<void>();
    const lost = () => {
      loaded.reject(new Error(`${id} background stopped`));
      this.#end(id, running);
    };
    page.on('finished-load', loaded.resolve);
    page.on('gone', lost);
    page.on('destroyed', () => {
      // Must be read before lost(), which removes the entry. After a deliberate stop the entry is
      // already gone, so the page is not started again.
      const isWanted = this.#running.get(id) === running;
      lost();
      if (isWanted) this.#startAgain(id);
    });
    await page.load(`${origin}/${BACKGROUND_PATH}`);
    await loaded.promise;
    return page;
  }

  /** The window that held the page has closed or is reloading its own page. Another one can hold it. */
  #startAgain(id: string): void {
    // After the wait, start() looks the extension up again, so one disabled in the meantime stays
    // closed. With no window open nothing is started.
    setTimeout(() => {
      if (this.#shell.windows.all().length > 0) void this.start(id).catch(() => {}); // already logged
    }, AGAIN_MS).unref();
  }

  #end(id: string, running: Running): void {
    // Makes a second call for the same run harmless, and keeps a late event of an old run from
    // ending its successor.
    if (this.#running.get(id) !== running) return;
    // Comes before the page is closed in #release, so that its `destroyed` handler finds the run
    // no longer wanted.
    this.#running.delete(id);
    clearTimeout(running.idle);
    for (const { reject } of running.pending.values()) reject(new Error(`${id} background stopped before replying`));
    running.pending.clear();
    this.#release(running);
  }

  #release({ ends }: Running): void {
    // splice empties the list first, so nothing is undone twice when #release runs again for the
    // same run.
    for (const end of ends.splice(0)) end();
  }

  #armIdle(id: string, running: Running): void {
    // Outside strict mode no timer is set, and the page stays until it is stopped or lost.
    if (this.#shell.env.QUIB_EXT_STRICT !== '1') return;
    clearTimeout(running.idle);
    running.idle = setTimeout(() => {
      console.log(
        `[ext] ${id}: terminating the background after ${BACKGROUND_IDLE_MS}ms idle (strict mode — Chrome does this too)`,
      );
      this.#end(id, running);
    }, BACKGROUND_IDLE_MS).unref();
  }
}

function documentOf({ entry, manifest }: Bundle) {
  // encodeURI leaves `?`, `#` and `&` as they are, so they are escaped here: `a?b.js` becomes
  // `a%3Fb.js`, which would otherwise be cut off at the query.
  const worker = encodeURI(manifest.background?.service_worker ?? '').replace(/[?#"&<]/g, encodeURIComponent);
  return {
    status: 200,
    headers: {
      'content-type': 'text/html',
      'content-security-policy': "default-src 'none'; script-src 'self'; connect-src https:",
    },
    body: `<!doctype html><meta charset="utf-8"><title>${entry.id} background</title><body><script src="/${worker}"></script>`,
  };
}
