/** Pairs the guest elements of chrome pages with the engine's pages, and carries requests and events between them. */
import { setTimeout as delay } from 'node:timers/promises';
import type { GuestRequest, GuestState } from '../../shared/guest-wire.ts';
import { GUEST_NAME, GUEST_PORT } from '../../shared/guest-wire.ts';
import { OWN_WORLD, PageGone } from '../contents.ts';
import type { PageChannels } from './channels.ts';
import type { Connection, Fields } from './connection.ts';
import type { Page } from './page.ts';
import { findIn, stopFind } from './find.ts';
import { type Pages, WITH_FRAMES } from './pages.ts';
import { Popups } from './popups.ts';
import type { PartitionSession } from './session.ts';
import type { EngineWindow } from './windows.ts';

/** How long an element and its page wait for each other; a busy machine takes its time. */
const ANNOUNCE_MS = 10_000;
/** A page that is on its way nowhere by then stays blank. */
const BLANK_MS = 300;

type Opening = { token: string; owner: Page; opener: Page | null; page: Page | null; arrived: PromiseWithResolvers<Page> };
/** A page of the engine that belongs to no element yet. */
export type Arrival = { connection: Connection; sessionId: string; targetId: string; early: [string, Fields][] };

export class Guests {
  readonly #pages: Pages;
  /** Elements whose page the engine has not shown yet. */
  readonly #openings = new Map<string, Opening>();
  /** Pages of elements that we were not told of yet. */
  readonly #early = new Map<string, (opening?: Opening) => void>();
  readonly #byToken = new Map<string, Page>();
  readonly #questions = new Map<number, PromiseWithResolvers<unknown>>();
  #lastQuestion = 0;
  readonly #popups: Popups;

  readonly #copyImage: (page: Page, x: number, y: number) => Promise<void>;

  constructor(pages: Pages, channels: PageChannels, copyImage: (page: Page, x: number, y: number) => Promise<void>) {
    this.#copyImage = copyImage;
    this.#pages = pages;
    this.#popups = new Popups(pages, this);
    channels.listen(GUEST_PORT, 'chrome', ({ contents }, ...message) => this.#request(contents as Page, message as GuestRequest));
  }

  /** For an element that comes at our wish, whose page may be known already. */
  expect(token: string, owner: Page, page: Page | null = null): Promise<Page> {
    return this.#await({ token, owner, opener: null, page }).arrived.promise;
  }

  #await(element: Omit<Opening, 'arrived'>): Opening {
    const arrived = Promise.withResolvers<Page>();
    const opening = { ...element, arrived };
    this.#openings.set(opening.token, opening);
    const stops = [element.owner, element.page].map((one) => one?.once('destroyed', () => this.#giveUp(opening)));
    arrived.promise.catch(() => {}).finally(() => { for (const stop of stops) stop?.(); });
    return opening;
  }

  #giveUp({ token, arrived }: Opening): void {
    this.#openings.delete(token);
    arrived.reject(new PageGone('The element went before its page came.'));
  }

  /** The page of an element wants a window of its own. */
  wished(token: string, ...wish: Parameters<Popups['asked']> extends [Page, Page, ...infer Rest] ? Rest : never): void {
    const opener = this.#byToken.get(token);
    const owner = opener?.window && (opener.window as EngineWindow).frame;
    if (owner) this.#popups.asked(owner, opener, ...wish);
  }

  /** The engine has a new embedded page, still paused before its first script. */
  async arrived(connection: Connection, { sessionId, targetInfo }: Fields): Promise<void> {
    const { targetId, openerId } = targetInfo;
    const arrival: Arrival = { connection, sessionId, targetId, early: [] };
    const send = (method: string, params: Fields = {}) => connection.send(method, params, sessionId);
    connection.listen(sessionId, (method, params) => void arrival.early.push([method, params]));
    void send('Page.enable');
    // Only popups may have their first document already; for others the blank one before it is not worth the time.
    void send('Page.addScriptToEvaluateOnNewDocument', { worldName: 'quib', runImmediately: openerId !== undefined, source: this.#pages.guestScript });
    void send('Target.setAutoAttach', WITH_FRAMES);

    const opener = openerId ? this.#pages.byTarget(openerId) : null;
    if (opener?.target) {
      // Both share a process, which stands still in "window.open" until the opener is told to go on (seen in 156).
      for (const { method, params } of opener.session.preparations()) void send(method, params);
      void send('Runtime.runIfWaitingForDebugger');
      void connection.send('Runtime.runIfWaitingForDebugger', {}, opener.target.sessionId);
      this.#popups.arrived(opener, arrival);
      return;
    }
    const named = takeName(send).then((name) => this.#openings.get(name) ?? this.#announced(name), () => undefined);
    // The name comes too late for what must be said first: a page that stands still in a process with others never answers
    // (seen in 156). Nearly always all windows are of one session; else the oldest element that waits is the likely one.
    const [sure, likely] = this.#sessionOfNext();
    for (const { method, params } of sure?.preparations({ blank: true }) ?? likely?.framePreparations({ blank: true }) ?? []) void send(method, params);
    void send('Runtime.runIfWaitingForDebugger');
    const opening = await named;
    if (!opening) {
      // Its element is gone already, or it is a part of the engine's own print dialog, which must get its requests answered.
      connection.forget(sessionId);
      return void connection.send('Target.detachFromTarget', { sessionId }).catch(() => {});
    }
    this.#openings.delete(opening.token);
    const { owner, opener: from, token } = opening;
    let { page } = opening;
    if (!page) {
      page = this.#pages.create({ kind: from ? 'popup' : 'guest', session: owner.session, window: owner.window, opener: from });
      this.pair(page, owner, token);
    }
    if (!sure) for (const { method, params } of page.session.preparations()) void send(method, params);
    this.connect(page, arrival);
    setTimeout(() => page.startBlank(this.#pages.guestScript), BLANK_MS);
    opening.arrived.resolve(page);
  }

  #sessionOfNext(): [sure: PartitionSession | null, likely: PartitionSession | null] {
    const waiting = [...this.#openings.values()].map(({ owner, page }) => (page ?? owner).session);
    const all = new Set([...this.#pages.all().filter(({ kind }) => kind === 'chrome').map(({ session }) => session), ...waiting]);
    return [all.size === 1 ? [...all][0]! : null, waiting[0] ?? null];
  }

  /** A busy chrome page tells of its element later than the engine shows the page. */
  #announced(token: string): Promise<Opening | undefined> | undefined {
    if (!token.startsWith(GUEST_NAME)) return undefined;
    const { promise, resolve } = Promise.withResolvers<Opening | undefined>();
    const timer = setTimeout(() => resolve(undefined), ANNOUNCE_MS);
    this.#early.set(token, resolve);
    return promise.finally(() => {
      clearTimeout(timer);
      this.#early.delete(token);
    });
  }

  /** Ties a page to its element: what happens goes there, and what only the element can do is asked of it. */
  pair(page: Page, owner: Page, token: string): void {
    this.#byToken.set(token, page);
    page.once('destroyed', () => {
      this.#byToken.delete(token);
      tell('closed');
    });
    const state = (): GuestState => ({ url: page.url, canGoBack: page.canGoBack, canGoForward: page.canGoForward, loading: page.loading, touched: page.touched, posted: page.posted });
    const tell = (event: string, payload: unknown = null) => owner.send(GUEST_PORT, event, token, payload, state());
    page.on('start-loading', () => tell('start-loading'));
    page.on('committed', ({ url, sameDocument, mainFrame }) => {
      if (mainFrame && !sameDocument) page.touched = false;
      tell('navigate', { url, inPage: sameDocument, mainFrame });
    });
    page.on('input', () => {
      if (page.touched) return;
      page.touched = true;
      tell('touched');
    });
    page.on('dom-ready', () => tell('dom-ready'));
    page.on('title', (title) => tell('title', title));
    page.on('favicons', (icons) => tell('favicons', icons));
    page.on('failed-load', ({ code, url, mainFrame }) => tell('load-failed', { code, url, mainFrame }));
    page.on('stop-loading', () => tell('stop-loading'));
    page.on('gone', () => tell('crashed'));
    page.on('fullscreen', (on) => tell('fullscreen', on));
    page.on('printing', (on) => tell('printing', on));
    page.on('focus', () => tell('focus'));
    const order = (id: number, name: string, args: unknown[]) => owner.send(GUEST_PORT, 'command', token, [id, name, ...args]);
    page.element = {
      attached: () => tell('attached', page.id),
      tell: (name, ...args) => order(0, name, args),
      ask: (name, ...args) => {
        const answer = Promise.withResolvers<unknown>();
        const id = ++this.#lastQuestion;
        this.#questions.set(id, answer);
        const off = page.once('destroyed', () => answer.reject(new PageGone('The page is gone.')));
        answer.promise.catch(() => {}).finally(() => {
          off();
          this.#questions.delete(id);
        });
        order(id, name, args);
        return answer.promise;
      },
    };
  }

  /** From now on the engine's events reach the page, those first that came before it was known. */
  connect(page: Page, { connection, sessionId, targetId, early }: Arrival): void {
    this.#pages.attach(page, { connection, sessionId, targetId });
    page.element?.attached();
    for (const [method, params] of early) this.#pages.event(page, connection, sessionId, method, params);
    connection.listen(sessionId, (method, params) => this.#pages.event(page, connection, sessionId, method, params));
  }

  #request(owner: Page, message: GuestRequest): void {
    const [verb, token] = message;
    if (verb === 'open') {
      const opener = message[2] ? this.#byToken.get(message[2]) ?? null : null;
      const opening = this.#await({ token, owner, opener, page: null });
      this.#early.get(token)?.(opening);
      return;
    }
    const page = this.#byToken.get(token);
    if (verb === 'closed') {
      const opening = this.#openings.get(token);
      if (opening) this.#giveUp(opening);
      this.#early.get(token)?.();
      page?.destroy();
      return;
    }
    // What the element asks while its page is still being paired must be answered all the same: a first address that is a
    // file waits for its permission, and a refused one for its failure.
    if (!page) return void this.#openings.get(token)?.arrived.promise.then(() => this.#request(owner, message), () => {});
    if (page.window !== owner.window) return;
    switch (verb) {
      case 'load': return void page.load(message[2]).catch(() => {});
      case 'back': return page.back();
      case 'forward': return page.forward();
      case 'reload': return page.reload();
      case 'stop': return page.stop();
      case 'interrupt': return page.interrupt();
      case 'halt': return void page.halt();
      case 'redirect': return page.redirected(message[2]);
      case 'abort': return page.aborted(message[2]);
      case 'answer': return this.#questions.get(message[2])?.resolve(message[3]);
      case 'new-window': return this.#popups.asked(owner, page, message[2], message[3]);
      case 'permission': {
        const [, , id, wish] = message;
        return void page.session.permissions.asked(page, wish).then((allow) => page.element?.tell('permission', { id, allow }));
      }
      case 'audible': return page.told('audible', message[2]);
      case 'find': return findIn(page, message[2], message[3]);
      case 'stop-find': return stopFind(page);
      case 'leave-fullscreen': return void page.run('document.exitFullscreen()').catch(() => {});
      case 'key': return page.press(message[2]);
      case 'keep-keys': return page.send('quib:keep-keys', message[2]);
      case 'edit': return void page.edit(message[2]).catch(() => {});
      case 'download': return page.download(message[2]);
      case 'copy-image': return void this.#copyImage(page, message[2], message[3]).catch(() => {}); // nothing there, or gone meanwhile
      case 'replace-misspelling': return void page.insertText(message[2]).catch(() => {});
      case 'run': {
        const [, , id, script, inPage] = message;
        const answer = (ok: boolean, value: unknown) => owner.send(GUEST_PORT, 'answer', token, [id, ok, value]);
        return void page.run(script, { world: inPage ? 0 : OWN_WORLD }).then((value) => answer(true, value), (error: Error) => answer(false, error.message));
      }
    }
  }
}

/**
 * The page must not find the name that pairs it with its element. One whose first address fails has no document for a moment.
 * Chromium 156 does not tell the name with "Page.getFrameTree".
 */
async function takeName(send: (method: string, params?: Fields) => Promise<Fields>): Promise<string> {
  for (const until = Date.now() + ANNOUNCE_MS; ;) {
    try {
      const { result } = await send('Runtime.evaluate', { expression: '((name) => { globalThis.name = ""; return name; })(name)', returnByValue: true });
      return result.value;
    } catch (error) {
      if (Date.now() > until) throw error;
      await delay(25);
    }
  }
}
