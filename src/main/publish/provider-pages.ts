/** The providers' pages that cover parts of apps' pages. They share a storage that no other page has. */
import { setTimeout as delay } from 'node:timers/promises';
import { type Contents, type ContentsRegistry, PAGE_WORLD, type PageOver, type Session } from '../../platform/index.ts';
import type { ViewPlace } from '../../shared/calls/apps/publish.ts';
import type { PublishStepResult } from '../../shared/publish-steps.ts';
import { log } from '../base/ulog.ts';
import { type PageCaller, Refusal } from '../calls/index.ts';
import { messageOf, runSteps, waitForValue } from './steps.ts';

export const PUBLISH_PARTITION = 'persist:publish';
const BLANK = 'about:blank';
/** The engine's error code for a load that was superseded by another. */
const ABORTED = -3;
/** The fraction of the app's page, in width and height, that must show the provider's page. People overlook anything smaller. */
const LEAST_IN_SIGHT = 0.2;
/** How long calls wait for the app's own menu or dialog to close and for the provider's page to be drawn in its place again. */
const COVERED_MS = 5000;
const LOOK_MS = 100;

type Parts = {
  contents: ContentsRegistry;
  session: Session;
  /** Handles the page's requests and popups. */
  attach(page: Contents, below: Contents): void;
  /** Treats the page's next action as a user gesture, since the user told the app to go ahead. */
  allow(page: Contents): void;
};
/** The page that makes the request, and the origin of its document. */
export type ViewOwner = Pick<PageCaller, 'page' | 'origin'>;
type View = PageOver & { owner: ViewOwner; place: ViewPlace; isSeen: boolean };
export type ViewNews = { id: number; event: 'dom-ready' | 'did-fail-load' | 'close'; reason?: string };

export class ProviderPages {
  readonly #parts: Parts;
  /** The open provider pages, by id. */
  readonly #views = new Map<number, View>();

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  open(
    owner: ViewOwner,
    { url, place }: { url: string; place: ViewPlace },
    tell: (news: ViewNews) => void,
  ): { id: number } {
    const { contents, session, attach } = this.#parts;
    const view: View = {
      ...contents.createOver(owner.page, { session, url: webAddress(url), place: seenPart(place) }),
      owner,
      place,
      isSeen: false,
    };
    const { id } = view.contents;
    this.#views.set(id, view);
    view.contents.on('shown', () => look(view));
    view.contents.once('destroyed', () => {
      this.#views.delete(id);
      tell({ id, event: 'close' });
    });
    view.contents.on('dom-ready', () => tell({ id, event: 'dom-ready' }));
    view.contents.on('failed-load', ({ mainFrame, code, description }) => {
      if (mainFrame && code !== ABORTED) tell({ id, event: 'did-fail-load', reason: description });
    });
    attach(view.contents, owner.page);
    return { id };
  }

  change(
    owner: ViewOwner,
    { id, url, place }: { id: number; url?: string | undefined; place?: ViewPlace | undefined },
  ): void {
    const view = this.#viewOf(owner, id);
    if (!view) return;
    if (place) {
      view.move(seenPart(place));
      view.place = place;
      look(view);
    }
    if (url !== undefined) void view.contents.load(webAddress(url)).catch(() => {}); // the page is gone
  }

  close(owner: ViewOwner, id: number): void {
    this.#viewOf(owner, id)?.contents.close();
  }

  async executeJs(owner: ViewOwner, id: unknown, code: unknown): Promise<unknown> {
    const page = await this.#find(owner, id, 'publish:execute-js');
    if (typeof code !== 'string' || !code) throw new Error('publish:execute-js: empty code');
    this.#parts.allow(page);
    return page.run(code, { world: PAGE_WORLD, gesture: true }).catch((error) => {
      throw new Error(messageOf(error));
    });
  }

  async runClickSequence(owner: ViewOwner, id: unknown, steps: unknown): Promise<PublishStepResult[]> {
    const page = await this.#find(owner, id, 'publish:run-click-sequence');
    if (!Array.isArray(steps)) throw new Error('publish:run-click-sequence: actions must be an array');
    return runSteps(page, steps, { log, allow: () => this.#parts.allow(page) });
  }

  async waitForSelector(
    owner: ViewOwner,
    id: unknown,
    wanted: { selectors?: unknown; timeoutMs: number; valuePattern?: unknown },
  ): Promise<string> {
    const page = await this.#find(owner, id, 'publish:wait-for-selector');
    const { selectors, timeoutMs, valuePattern } = wanted;
    if (!Array.isArray(selectors) || selectors.length === 0)
      throw new Error('publish:wait-for-selector: empty selector list');
    return waitForValue(page, { selectors, timeoutMs, valuePattern }, log);
  }

  async readCookie(owner: ViewOwner, name: unknown): Promise<string> {
    if (typeof name !== 'string' || !name) throw new Error('publish:read-cookie: missing name');
    if (![...this.#views.values()].some((view) => isOf(view, owner) && view.isSeen))
      throw new Refusal('denied', `publish:read-cookie: ${UNSEEN}`);
    const [first] = await this.#parts.session.cookies.get({ name });
    return first?.value ?? '';
  }

  clearSession(): Promise<void> {
    return this.#parts.session.clearStorage();
  }

  async #find(owner: ViewOwner, id: unknown, channel: string): Promise<Contents> {
    const view = typeof id === 'number' ? this.#viewOf(owner, id) : null;
    const until = Date.now() + COVERED_MS;
    const isComing = () => view && !view.isSeen && (view.place.covered || isInSight(view.place));
    while (isComing() && !view?.contents.destroyed && Date.now() < until) await delay(LOOK_MS);
    if (!view || view.contents.destroyed) throw new Error(`${channel}: webview ${String(id)} gone`);
    if (!view.isSeen) throw new Refusal('denied', `${channel}: ${UNSEEN}`);
    return view.contents;
  }

  /** Only the page underneath may move and navigate it. */
  #viewOf(owner: ViewOwner, id: number): View | null {
    const view = this.#views.get(id);
    return view && isOf(view, owner) ? view : null;
  }
}

const UNSEEN = 'the provider’s page is not visible';
const isOf = ({ owner }: View, { page, origin }: ViewOwner): boolean => owner.page === page && owner.origin === origin;

/** The provider's page covers the app's, so it shrinks to nothing while the app shows dialogs or menus there. */
const seenPart = ({ covered, ...place }: ViewPlace) => (covered ? { ...place, width: 0, height: 0 } : place);

/** Records whether the user has seen the provider's page in its place. After that, the app may control it while another tab is shown. */
function look(view: View): void {
  view.isSeen = (view.isSeen || view.contents.shown) && !view.place.covered && isInSight(view.place);
}

function isInSight({ x, y, width, height }: ViewPlace): boolean {
  const shows = (from: number, length: number) => Math.min(1, from + length) - Math.max(0, from) >= LEAST_IN_SIGHT;
  return shows(x, width) && shows(y, height);
}

/** Also allows the blank page, which apps use to start with and to put a page away. */
function webAddress(text: string): string {
  if (text === BLANK) return text;
  const url = URL.parse(text);
  if (!url || !/^https?:$/.test(url.protocol)) throw new Error('A provider’s page must have a web address');
  return url.href;
}
