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
import { PageGone } from '../errors.ts';
import type { Connection, Fields } from './connection.ts';
import type { Page } from './page.ts';
import type { PartitionSession } from './session.ts';

/** A page as the engine shows it, whosever it is. */
export type Arrival = {
  connection: Connection;
  sessionId: string;
  targetId: string;
  /** The page that opened this one as a window. */
  openerId: string | undefined;
  /** Whether a window that a page opened has been allowed or refused. */
  isJudged: boolean;
  /** Lets the page ask for its first address, where it has not done so yet. */
  goOn(): void;
  early: [string, Fields][];
  /** The session whose rules the page was told before its first request. */
  preparedFor: PartitionSession | null;
  /** The session whose scripts were laid into the page. */
  scriptsOf: PartitionSession | null;
  /** The page of ours that this became; null when it never became one. */
  settled: PromiseWithResolvers<Page | null>;
  /** The element that shows the page, once that is known. */
  guest: Guest | null;
  /** The size that the page was told to have until the engine knows better. */
  room: PageRoom | null;
  /** The page's first document takes its time. */
  isSlow: boolean;
};

/** An element as its chrome page announces it. Some have their page before the engine shows it. */
export type Announced = { owner: Page; page: Page | null; wanted?: string; room?: PageRoom | null };

export type GuestKeeper = {
  /** Makes the page of an element that has none yet. */
  create(token: string, element: Announced): Page;
  /** From now on the engine's events reach the page, the early ones first. */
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
  #arrival: Arrival | null = null;
  #page: Page | null = null;
  #waiting: GuestRequest[] = [];

  constructor(token: string, host: GuestKeeper) {
    this.token = token;
    this.#host = host;
    this.#paired.promise.catch(() => {}); // not everybody waits for the pairing
  }

  /** The page that the element shows, once the two are paired. */
  get page(): Page | null {
    return this.state === 'paired' ? this.#page : null;
  }

  get owner(): Page | null {
    return this.#element?.owner ?? null;
  }

  /** The size that the page will have, where its element has said so. */
  get room(): PageRoom | null {
    return this.#element?.room ?? null;
  }

  /** Whose storage the page will have; null when that is not known yet. */
  get session(): PartitionSession | null {
    return (this.#element?.page ?? this.#element?.owner)?.session ?? null;
  }

  /**
   * Whether this element's page is still to come, and will ask for this address first. A new window's element is announced before the
   * window has a document, and has no page until then: a page that asks for the same address meanwhile is another window's.
   */
  waitsFor(address: string): boolean {
    const wanted = URL.parse(toEngineAddress(this.#element?.wanted ?? ''));
    return (
      this.state === 'announced' &&
      this.#element?.owner.hasDocument === true &&
      wanted !== null &&
      withoutHash(wanted.href) === withoutHash(address)
    );
  }

  whenPaired(): Promise<Page> {
    return this.#paired.promise;
  }

  announce(element: Announced): void {
    if (this.#element && element.room) this.#element.room = element.room; // the size was guessed until now
    if (this.#element || this.state === 'gone') return;
    this.#element = element;
    this.#watched.defer(element.owner.onceLeft(() => this.end())); // the element goes with its document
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

  /** Only the page that holds the element may ask. */
  ask(owner: Page, request: GuestRequest): void {
    if (owner !== this.#element?.owner) return;
    if (this.page) this.#host.obey(this.page, owner, request);
    else this.#waiting.push(request);
  }

  /** The element went, or the page, or the document that holds them: none stays without the others. */
  end(): void {
    if (this.state === 'gone') return;
    this.state = 'gone';
    this.#waiting = [];
    this.#watched.dispose();
    this.#host.ended(this);
    this.#paired.reject(new PageGone('The element went before its page came.'));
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
