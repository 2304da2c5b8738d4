/**
 * One embedded page and the element that shows it. The chrome page announces the element and the engine shows the page, over
 * roads of their own and in any order; once both are known they are paired. What comes early waits and is then told in its
 * order: first what the engine told, then what the element asked.
 *
 *     announced ─┐
 *                ├─ paired ─ gone
 *         shown ─┘
 */
import type { GuestRequest, PageRoom } from '../../shared/guest-wire.ts';
import { toEngineAddress } from '../../shared/own-address.ts';
import type { StoredSite } from '../../shared/tab-storage.ts';
import { PageGone } from '../errors.ts';
import type { Connection, Fields } from './connection.ts';
import type { Page } from './page.ts';
import type { PartitionSession } from './session.ts';

/** A page as the engine shows it, not yet matched to an element. */
export type Arrival = {
  connection: Connection;
  sessionId: string;
  targetId: string;
  /** The page that opened this one as a window. */
  openerId: string | undefined;
  /** Whether a window opened by a page has been allowed or refused. */
  isJudged: boolean;
  /** Lets the page request its first address, unless it has done so already. */
  goOn(): void;
  early: [string, Fields][];
  /** The session whose rules the page received before its first request. */
  preparedFor: PartitionSession | null;
  /** The session whose scripts were injected into the page. */
  scriptsOf: PartitionSession | null;
  /** Resolves to our page for it, or to null if it never gets one. */
  settled: PromiseWithResolvers<Page | null>;
  /** The element that shows the page, once known. */
  guest: Guest | null;
  /** The size set for the page until the engine knows the real one. */
  room: PageRoom | null;
  /** The page's first document is slow to arrive. */
  isSlow: boolean;
};

/** An element as its chrome page announces it. Some have a `Page` before the engine shows one. */
export type Announced = {
  owner: Page;
  page: Page | null;
  wanted?: string;
  room?: PageRoom | null;
  /** The tab, if it has had a page before. */
  back?: string;
};

export type GuestKeeper = {
  /** Creates the page of an element that has none yet. */
  create(token: string, element: Announced): Page;
  /** Connects the page to the engine's events, starting with the queued ones. */
  connect(page: Page, arrival: Arrival): void;
  obey(page: Page, owner: Page, request: GuestRequest): void;
  ended(guest: Guest): void;
};

export class Guest {
  readonly token: string;
  state: 'new' | 'announced' | 'shown' | 'paired' | 'gone' = 'new';
  readonly #host: GuestKeeper;
  readonly #paired = Promise.withResolvers<Page>();
  readonly #watched = new DisposableStack();
  #element: Announced | null = null;
  #stored: StoredSite[] = [];
  #arrival: Arrival | null = null;
  #page: Page | null = null;
  #waiting: GuestRequest[] = [];

  constructor(token: string, host: GuestKeeper) {
    this.token = token;
    this.#host = host;
    this.#paired.promise.catch(() => {}); // it may be unhandled
  }

  /** The page that the element shows, once the two are paired. */
  get page(): Page | null {
    return this.state === 'paired' ? this.#page : null;
  }

  get owner(): Page | null {
    return this.#element?.owner ?? null;
  }

  /** The size the page will have, if its element has reported it. */
  get room(): PageRoom | null {
    return this.#element?.room ?? null;
  }

  /** What its page has to find in `sessionStorage`, until it has arrived. */
  get stored(): StoredSite[] {
    return this.state === 'announced' ? this.#stored : [];
  }

  /** The address that its page will request first, if it is known and still to come. */
  get awaited(): string | null {
    const wanted = this.state === 'announced' && this.#element?.wanted;
    return wanted ? toEngineAddress(wanted) : null;
  }

  /** The session whose storage the page will use; null if not known yet. */
  get session(): PartitionSession | null {
    return (this.#element?.page ?? this.#element?.owner)?.session ?? null;
  }

  /** Whether its page has not arrived, also if the element is gone by now. */
  get lacksPage(): boolean {
    return this.#element !== null && this.#arrival === null;
  }

  /**
   * Whether this element still waits for its page, which will request this address first. A new window's element is announced before the
   * window has a document, and can't get its page until then: a page that requests the same address meanwhile belongs to another window.
   */
  waitsFor(address: string): boolean {
    const wanted = URL.parse(toEngineAddress(this.#element?.wanted ?? ''));
    return (
      this.lacksPage &&
      this.#element?.owner.hasDocument === true &&
      wanted !== null &&
      withoutHash(wanted.href) === withoutHash(address)
    );
  }

  whenPaired(): Promise<Page> {
    return this.#paired.promise;
  }

  announce(element: Announced): void {
    if (this.#element && element.room) this.#element.room = element.room; // the size was a guess until now
    if (this.#element || this.state === 'gone') return;
    this.#element = element;
    if (element.back) this.#stored = element.owner.session.storedFor(element.back);
    this.#watched.defer(element.owner.onceLeft(() => this.end())); // the element is gone when its document is
    if (element.page) this.#take(element.page);
    if (this.#arrival) this.#pair(element, this.#arrival);
    else this.state = 'announced';
  }

  show(arrival: Arrival): void {
    if (this.#arrival || this.state === 'gone') return;
    this.#arrival = arrival;
    arrival.guest = this;
    if (this.#element) this.#pair(this.#element, arrival);
    else this.state = 'shown';
  }

  /** Only the page that holds the element may send requests. */
  ask(owner: Page, request: GuestRequest): void {
    if (owner !== this.#element?.owner) return;
    if (this.page) this.#host.obey(this.page, owner, request);
    else this.#waiting.push(request);
  }

  /** Called when the element, the page, or the document that holds them is gone: none outlives the others. */
  end(): void {
    if (this.state === 'gone') return;
    this.state = 'gone';
    this.#waiting = [];
    this.#watched.dispose();
    this.#host.ended(this);
    this.#paired.reject(new PageGone('The element was removed before its page opened.'));
    this.#arrival?.settled.resolve(null);
    this.#page?.destroy();
  }

  #take(page: Page): void {
    this.#page = page;
    page.disposables.defer(() => this.end());
  }

  #pair(element: Announced, arrival: Arrival): void {
    this.state = 'paired';
    if (!this.#page) this.#take(this.#host.create(this.token, element));
    const page = this.#page!;
    this.#host.connect(page, arrival);
    arrival.settled.resolve(page);
    this.#paired.resolve(page);
    for (const request of this.#waiting.splice(0)) this.ask(element.owner, request);
  }
}

const withoutHash = (address: string): string => address.split('#')[0]!;
