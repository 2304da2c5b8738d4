/**
 * Windows that a page opens at its own site. Such a window keeps the global object of its blank document, and while it loads, the engine
 * gives it none of our scripts (seen in 156). So it starts blank, and goes to its address once it has them.
 */
import type { PageHost } from '../shared/quib-host.ts';
import { standIn } from './stand-in.ts';

const HERE = 'quib-here';
/** A popup in which our scripts have not reported by then goes to its address anyway. */
const PATIENCE_MS = 2000;

export function openPrepared(host: PageHost): void {
  dispatchEvent(new Event(HERE));
  standIn(
    window,
    'open',
    (open) =>
      function (...given) {
        const [address = '', name, features = ''] = given;
        const url = URL.parse(String(address), document.baseURI);
        const keepsWindow = address && url?.origin === origin && !/noopener|noreferrer/i.test(String(features));
        if (!keepsWindow) return open.apply(this, given);
        host.send('popup:goes-to', url.href); // needed to judge the popup, or to open a tab instead
        const popup = open.call(this, '', name, features);
        if (!popup) return popup;
        if (!isBlank(popup) || 'QuibNative' in popup) {
          host.send('popup:goes-to', null);
          popup.location.href = url.href; // the window already existed
          return popup;
        }
        const go = () => {
          clearTimeout(timer);
          popup.removeEventListener(HERE, go);
          if (!popup.closed && isBlank(popup)) popup.location.replace(url.href);
        };
        const timer = setTimeout(go, PATIENCE_MS);
        popup.addEventListener(HERE, go);
        return popup;
      },
  );
  addEventListener(
    'click',
    (event) => {
      const link = openingLink(event);
      if (!link) return;
      // Runs after all other listeners, since the page may handle the click itself.
      const follow = (last: Event) => {
        if (last !== event || last.defaultPrevented) return;
        last.preventDefault();
        window.open(link.href, link.target);
      };
      addEventListener('click', follow, { once: true });
    },
    { capture: true },
  );
}

/** The link, if a plain click on it opens a window that can access this one. */
function openingLink(event: MouseEvent): HTMLAnchorElement | null {
  const link = event.composedPath().find((one) => one instanceof HTMLAnchorElement && one.href !== '');
  if (!(link instanceof HTMLAnchorElement) || link.origin !== origin || link.hasAttribute('download')) return null;
  const isPlain = event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey && !event.altKey;
  const keeps = link.target.toLowerCase() === '_blank' ? link.relList.contains('opener') : /^[^_]/.test(link.target);
  const isAlone = link.relList.contains('noopener') || link.relList.contains('noreferrer');
  return isPlain && keeps && !isAlone ? link : null;
}

function isBlank(popup: Window): boolean {
  try {
    return popup.location.href === 'about:blank';
  } catch {
    return false; // another site's
  }
}
