/**
 * Windows that pages open. The engine shows the new page before the element reports the request. The open policy decides, and the chrome
 * page then floats the page over its opener.
 */
import { GUEST_NAME } from '../../shared/guest-wire.ts';
import { reachedFrom } from '../../shared/own-address.ts';
import type { Sender } from '../channels.ts';
import type { Contents, OpenRequest } from '../contents.ts';
import { linkElement } from './element-link.ts';
import type { Guests } from './guests.ts';
import type { Page } from './page.ts';
import type { Pages } from './pages.ts';

export type Wish = { url: string; disposition: string; width: number; height: number };

const DISPOSITIONS: Record<string, OpenRequest['disposition']> = {
  new_foreground_tab: 'foreground-tab',
  new_background_tab: 'background-tab',
  new_window: 'new-window',
  new_popup: 'popup',
};

/** The address of the next window that a page opens, as reported by the page. The window itself starts blank. */
const plans = new WeakMap<Contents, string>();

export function planPopup({ contents, frame }: Sender, address: unknown): void {
  const url = URL.parse(String(address));
  if (url && /^https?:$/.test(url.protocol) && url.origin === frame.origin) plans.set(contents, url.href);
  else plans.delete(contents);
}

/** The page of an element wants to open a window. `wish` is the element's number for the request. */
export function openPopup(
  { pages, guests }: { pages: Pages; guests: Guests },
  owner: Page,
  opener: Page,
  wish: number,
  { url: address, disposition, width, height }: Wish,
): void {
  const arrival = guests.nextOpenedBy(opener);
  const planned = /^(about:blank)?$/.test(address) ? plans.get(opener) : undefined;
  plans.delete(opener);
  const url = reachedFrom(opener.url, planned ?? address);
  const pressed = opener.presses.takeUnheard(address);
  const request: OpenRequest = {
    url: url ?? '',
    disposition: DISPOSITIONS[disposition] ?? 'popup',
    width,
    height,
    pressed,
    isOwn: !pressed && URL.parse(address)?.origin === opener.presses.origin,
  };
  if (url === null || opener.openPolicy?.judge(request) === 'deny') {
    arrival?.settled.resolve(null);
    return opener.element?.tell('refuse', wish);
  }
  const page = pages.create({ kind: 'popup', session: opener.session, window: opener.window, opener, wanted: url });
  const token = GUEST_NAME + crypto.randomUUID();
  linkElement(page, owner, token);
  const guest = guests.announce(token, { owner, page });
  if (arrival) {
    guest.show(arrival);
    void page.catchUp().catch(() => {});
  }
  opener.openPolicy?.opened?.(page);
  const order = { wish, token, url, joined: arrival !== null }; // a popup whose page never arrived is loaded again
  // A small window does not report when it has the popup. For all others we wait, since the popup's element then checks its requests.
  const placed = owner.kind === 'chrome' ? opener.element?.ask('popup', order) : opener.element?.tell('popup', order);
  void Promise.resolve(placed)
    .catch(() => {}) // the opener is gone, and the popup with it
    .then(() => arrival?.goOn());
  if (arrival) page.element?.attached(); // repeated now that an element can receive it
}
