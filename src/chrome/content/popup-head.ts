/** Says which site a popup shows. Otherwise, the address bar, which belongs to the page below, would vouch for it. */
import { leavesNoPage } from '../../shared/load-failure.ts';
import { shownSite } from '../../shared/web-address.ts';
import { isUnsafe } from '../state/unsafe-sites.ts';
import { siteName } from '../ui/site-names.ts';
import type { GuestView } from './guest-view.ts';

/** Creates a popup's header. `wanted` is the address that the popup will open. Until its page has loaded, the header names no site. */
export function popupHead(popup: GuestView, wanted: string): HTMLElement {
  const head = document.createElement('header');
  head.ariaLive = 'polite'; // screen readers don't tell that the keyboard has moved to another page
  head.ariaAtomic = 'true';
  let isComing = /^https?:/.test(wanted);
  let failed = '';
  const show = () => {
    const url = failed || popup.url;
    const site = url.replace(/^blob:/, ''); // a "blob:" address was created by a page of the site that it names
    const found = siteName(site);
    const name = found && shownSite(found);
    head.title = url;
    head.dataset.safe = String(!isUnsafe(site));
    head.replaceChildren(
      ...(name
        ? [part('site-before', name.before), part('site-domain', name.domain + name.after)]
        : [part('site-domain', isComing ? 'Loading…' : url || 'about:blank')]),
    );
  };
  show();
  popup.on('navigate', () => {
    failed = '';
  });
  popup.on('load-failed', (failure) => {
    if (leavesNoPage(failure)) failed = failure.url;
  });
  for (const event of ['navigate', 'stop-loading'] as const)
    popup.on(event, () => {
      isComing = false;
      show();
    });
  return head;
}

function part(className: string, text: string): HTMLElement {
  const element = document.createElement('span');
  element.className = className;
  const words = document.createElement('bdi');
  words.textContent = text;
  element.append(words);
  return element;
}
