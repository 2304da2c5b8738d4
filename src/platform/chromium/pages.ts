/** All live pages by their number, and the engine's events led to the page they belong to. */
import type { Contents, ContentsRegistry } from '../contents.ts';
import { Emitter } from '../events.ts';
import type { Session } from '../session.ts';
import type { PageChannels } from './channels.ts';
import type { Connection, Fields } from './connection.ts';
import { Page, type PageOptions, type Target } from './page.ts';

export class Pages extends Emitter<{ created: [Contents]; attached: [Contents] }> implements ContentsRegistry {
  readonly #channels: PageChannels;
  readonly #pages = new Map<number, Page>();
  readonly #byTarget = new Map<string, Page>();
  /** Goes into every document and frame of a guest. */
  guestScript = '';
  #lastId = 0;

  constructor(channels: PageChannels) {
    super();
    this.#channels = channels;
  }

  byId(id: number): Page | null {
    return this.#pages.get(id) ?? null;
  }

  byTarget(targetId: string): Page | null {
    return this.#byTarget.get(targetId) ?? null;
  }

  all(): Page[] {
    return [...this.#pages.values()];
  }

  create(options: Omit<PageOptions, 'id'>): Page {
    const page = new Page({ ...options, id: ++this.#lastId }, this.#channels);
    this.#pages.set(page.id, page);
    page.session.add(page);
    page.once('destroyed', () => {
      this.#pages.delete(page.id);
      if (page.target) this.#byTarget.delete(page.target.targetId);
    });
    this.emit('created', page);
    return page;
  }

  attach(page: Page, target: Target): void {
    this.#byTarget.set(target.targetId, page);
    page.attach(target);
    this.emit('attached', page);
  }

  /** An event of a page or of one of its cross-site frames, which come as sessions of their own. */
  event(page: Page, connection: Connection, sessionId: string, method: string, params: Fields): void {
    if (method === 'Target.attachedToTarget') return this.#frameArrived(page, connection, params);
    if (method === 'Target.detachedFromTarget') {
      connection.forget(params.sessionId);
      return page.frameLeft(params.sessionId);
    }
    if (method === 'Fetch.requestPaused') {
      const frame = page.frameOf(params.frameId);
      return void page.session.requests.paused(page, frame, (command, fields) => connection.send(command, fields, sessionId), params);
    }
    page.handle(sessionId, method, params);
  }

  #frameArrived(page: Page, connection: Connection, { sessionId }: Fields): void {
    connection.listen(sessionId, (method, params) => this.event(page, connection, sessionId, method, params));
    void connection.send('Page.enable', {}, sessionId);
    void connection.send('Page.addScriptToEvaluateOnNewDocument', { worldName: 'quib', runImmediately: true, source: this.guestScript }, sessionId);
    void connection.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: 'iframe' }] }, sessionId);
    for (const { method, params } of page.session.framePreparations()) void connection.send(method, params, sessionId);
    page.frameArrived(sessionId);
    void connection.send('Runtime.runIfWaitingForDebugger', {}, sessionId);
  }

  createHidden(_options: { session: Session; url?: string }): Promise<Contents> {
    return Promise.reject(new Error('Hidden pages are not there yet.'));
  }
}
