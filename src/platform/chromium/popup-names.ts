/**
 * Embedded pages find windows by name in all tabs of their site (seen in 156). What a page opens would then replace the page in another
 * tab's popup, out of sight, instead of getting a popup of its own. So a popup loses its name while another tab of its site is in use.
 */
import { AWAY } from '../../shared/guest-wire.ts';
import { siteName } from '../../shared/site-name.ts';
import { OWN_WORLD } from '../contents.ts';
import type { Page } from './page.ts';
import type { Pages } from './pages.ts';

const HIDE = `if (opener && name && !name.startsWith('${AWAY}')) name = '${AWAY}' + name`;
const GIVE_BACK = `if (name.startsWith('${AWAY}')) name = name.slice(${AWAY.length})`;

export function keepNamesApart(pages: Pages): void {
  let used: Page | null = null;
  const nameless = new WeakSet<Page>();
  const look = () => {
    for (const popup of pages.all()) {
      if (popup.kind !== 'popup' || !used) continue;
      const hides = used.session === popup.session && tabOf(used) !== tabOf(popup) && hasPageOf(used, siteOf(popup));
      if (!hides && !nameless.has(popup)) continue;
      if (hides) nameless.add(popup);
      else nameless.delete(popup);
      void popup.run(hides ? HIDE : GIVE_BACK, { world: OWN_WORLD }).catch(() => {}); // it has just closed
    }
  };
  pages.on('created', (contents) => {
    const page = contents as Page;
    if (page.kind !== 'guest' && page.kind !== 'popup') return;
    page.on('focus', () => {
      used = page;
      look();
    });
    page.on('committed', ({ mainFrame, sameDocument }) => {
      if (mainFrame && !sameDocument && (page === used || page.kind === 'popup')) look();
    });
  });
}

const tabOf = (page: Page): Page => (page.opener ? tabOf(page.opener as Page) : page);

/** A popup without an address of its own belongs to the site that opened it. */
const siteOf = ({ url, opener }: Page): string | undefined =>
  siteName(url)?.domain ?? (opener ? siteOf(opener as Page) : undefined);

const hasPageOf = (page: Page, site: string | undefined): boolean =>
  page.documentUrls().some((url) => siteName(url)?.domain === site);
