/** The pages of providers that lie over parts of apps' pages. They share a storage that no other page has. */
import {
  type Contents,
  type ContentsRegistry,
  PAGE_WORLD,
  type PageOver,
  type PlaceOver,
  type Session,
} from '../../platform/index.ts';
import type { PublishStepResult } from '../../shared/publish-steps.ts';
import { log } from '../base/ulog.ts';
import { messageOf, runSteps, waitForValue } from './steps.ts';

export const PUBLISH_PARTITION = 'persist:publish';
const BLANK = 'about:blank';

type Parts = {
  contents: ContentsRegistry;
  session: Session;
  /** Answers for what the page asks and opens. */
  attach(page: Contents, below: Contents): void;
  /** What the page does next counts as wished by the user, who has told the app to go ahead. */
  allow(page: Contents): void;
};
export type ViewNews = { id: number; event: 'dom-ready' | 'close' };

export class ProviderPages {
  readonly #parts: Parts;
  /** By the numbers of their pages. */
  readonly #views = new Map<number, PageOver & { below: Contents }>();

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  open(
    below: Contents,
    { url, place }: { url: string; place: PlaceOver },
    tell: (news: ViewNews) => void,
  ): { id: number } {
    const { contents, session, attach } = this.#parts;
    const view = contents.createOver(below, { session, url: webAddress(url), place });
    const { id } = view.contents;
    this.#views.set(id, { ...view, below });
    view.contents.once('destroyed', () => {
      this.#views.delete(id);
      tell({ id, event: 'close' });
    });
    view.contents.on('dom-ready', () => tell({ id, event: 'dom-ready' }));
    attach(view.contents, below);
    return { id };
  }

  change(
    below: Contents,
    { id, url, place }: { id: number; url?: string | undefined; place?: PlaceOver | undefined },
  ): void {
    const view = this.#viewOf(below, id);
    if (place) view?.move(place);
    if (url !== undefined) void view?.contents.load(webAddress(url)).catch(() => {}); // it has gone
  }

  close(below: Contents, id: number): void {
    this.#viewOf(below, id)?.contents.close();
  }

  async executeJs(id: unknown, code: unknown): Promise<unknown> {
    const page = this.#find(id, 'publish:execute-js');
    if (typeof code !== 'string' || !code) throw new Error('publish:execute-js: empty code');
    this.#parts.allow(page);
    return page.run(code, { world: PAGE_WORLD, gesture: true }).catch((error) => {
      throw new Error(messageOf(error));
    });
  }

  async runClickSequence(id: unknown, steps: unknown): Promise<PublishStepResult[]> {
    const page = this.#find(id, 'publish:run-click-sequence');
    if (!Array.isArray(steps)) throw new Error('publish:run-click-sequence: actions must be an array');
    return runSteps(page, steps, { log, allow: () => this.#parts.allow(page) });
  }

  async waitForSelector(
    id: unknown,
    wanted: { selectors?: unknown; timeoutMs: number; valuePattern?: unknown },
  ): Promise<string> {
    const page = this.#find(id, 'publish:wait-for-selector');
    const { selectors, timeoutMs, valuePattern } = wanted;
    if (!Array.isArray(selectors) || selectors.length === 0)
      throw new Error('publish:wait-for-selector: empty selector list');
    return waitForValue(page, { selectors, timeoutMs, valuePattern }, log);
  }

  async readCookie(name: unknown): Promise<string> {
    if (typeof name !== 'string' || !name) throw new Error('publish:read-cookie: missing name');
    const [first] = await this.#parts.session.cookies.get({ name });
    return first?.value ?? '';
  }

  clearSession(): Promise<void> {
    return this.#parts.session.clearStorage();
  }

  #find(id: unknown, channel: string): Contents {
    const page = typeof id === 'number' ? this.#parts.contents.byId(id) : null;
    if (!page || page.destroyed || page.session !== this.#parts.session)
      throw new Error(`${channel}: webview ${String(id)} gone`);
    return page;
  }

  /** Only the page over which it lies may move it. */
  #viewOf(below: Contents, id: number): PageOver | null {
    const view = this.#views.get(id);
    return view?.below === below ? view : null;
  }
}

/** Or none, with which apps begin and put a page away. */
function webAddress(text: string): string {
  if (text === BLANK) return text;
  const url = URL.parse(text);
  if (!url || !/^https?:$/.test(url.protocol)) throw new Error('A provider’s page has a web address');
  return url.href;
}
