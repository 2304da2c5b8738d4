/**
 * Windows that pages open. The element tells of the wish, the engine shows the new page at about the same time; the open
 * policy judges, and the chrome page then floats the page over its opener.
 */
import { GUEST_NAME } from '../../shared/guest-wire.ts';
import type { OpenRequest } from '../contents.ts';
import type { Arrival, Guests } from './guests.ts';
import type { Page } from './page.ts';
import type { Pages } from './pages.ts';

type Wish = { url: string; disposition: string; width: number; height: number };

const DISPOSITIONS: Record<string, OpenRequest['disposition']> = {
  new_foreground_tab: 'foreground-tab', new_background_tab: 'background-tab', new_window: 'new-window', new_popup: 'popup',
};

export class Popups {
  readonly #pages: Pages;
  readonly #guests: Guests;
  /** New pages by their opener, in the order they came. */
  readonly #arrivals = new Map<Page, Arrival[]>();

  constructor(pages: Pages, guests: Guests) {
    this.#pages = pages;
    this.#guests = guests;
  }

  arrived(opener: Page, arrival: Arrival): void {
    const arrivals = this.#arrivals.get(opener);
    if (arrivals) return void arrivals.push(arrival);
    this.#arrivals.set(opener, [arrival]);
    opener.once('destroyed', () => this.#arrivals.delete(opener));
  }

  /** An element's page wants a window. `wish` is the element's number for the request. */
  asked(owner: Page, opener: Page, wish: number, { url, disposition, width, height }: Wish): void {
    const arrival = this.#arrivals.get(opener)?.shift();
    const request = { url, disposition: DISPOSITIONS[disposition] ?? 'popup', width, height };
    if (opener.openPolicy?.judge(request) === 'deny') return opener.element?.tell('refuse', wish);
    const page = this.#pages.create({ kind: 'popup', session: opener.session, window: opener.window, opener });
    const token = GUEST_NAME + crypto.randomUUID();
    this.#guests.pair(page, owner, token);
    if (arrival) {
      this.#guests.connect(page, arrival);
      void page.catchUp().catch(() => {});
    }
    if (!arrival) void this.#guests.expect(token, owner, page); // opened without a tie to its opener: the element loads it anew
    opener.openPolicy?.opened?.(page);
    opener.element?.tell('popup', { wish, token, url, joined: arrival !== undefined });
  }
}
