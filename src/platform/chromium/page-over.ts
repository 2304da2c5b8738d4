/** Lays a page over a part of another one. The window's own page holds the element, as it does for popups. */
import { GUEST_NAME, type PageToLay } from '../../shared/guest-wire.ts';
import { toEngineAddress } from '../../shared/own-address.ts';
import type { PageOver, PlaceOver } from '../contents.ts';
import { PageGone } from '../errors.ts';
import { linkElement } from './element-link.ts';
import type { EngineWindow } from './engine-window.ts';
import type { Guests } from './guests.ts';
import type { Page } from './page.ts';
import type { Pages } from './pages.ts';
import type { PartitionSession } from './session.ts';

export function layOver(
  { pages, guests }: { pages: Pages; guests: Guests },
  below: Page,
  { session, url, place }: { session: PartitionSession; url: string; place: PlaceOver },
): PageOver {
  const { window, element } = below;
  if (below.destroyed || !element || window?.kind !== 'shell') throw new PageGone('The page underneath is gone.');
  const owner = (window as EngineWindow).frame;
  const page = pages.create({ kind: 'popup', session, window, opener: below, wanted: url });
  const token = GUEST_NAME + crypto.randomUUID();
  linkElement(page, owner, token);
  guests.announce(token, { owner, page, wanted: url });
  const order: PageToLay = { token, partition: session.enginePartition, url: toEngineAddress(url), place };
  element.tell('lay-over', order);
  page.disposables.defer(below.onceLeft(() => page.close()));
  return { contents: page, move: (next) => page.element?.tell('place', next) };
}
