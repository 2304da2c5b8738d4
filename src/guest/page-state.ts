/** Title, icons and full screen of the page, as they change. */
import { report } from './report.ts';
import { whenRewritten } from './rewritten.ts';
import { hearSent } from './sent.ts';

/** Titles and icons are stored in the tab's record on disk, and a page's can be megabytes long. */
const LONGEST_TITLE = 500;
const LONGEST_ICON = 20_000;
const MOST_ICONS = 20;
/** A page that changes its title or icons in a loop would block the window. */
const PAUSE_MS = 100;

/** `service` is the host name of the Quibnet service. */
export function reportPageState(service: string): void {
  let title: string | null = null;
  let icons = '';
  let isPausing = false;
  const look = () => {
    if (isPausing) return;
    const found = iconAddresses();
    const [isRenamed, hasOtherIcons] = [pageTitle() !== title, found.join() !== icons];
    if (isRenamed) report('quib:title', (title = pageTitle()));
    if (hasOtherIcons) report('quib:favicons', found);
    icons = found.join();
    if (!isRenamed && !hasOtherIcons) return;
    isPausing = true;
    setTimeout(() => {
      isPausing = false;
      look();
    }, PAUSE_MS);
  };
  const start = () => {
    look();
    if (document.head)
      new MutationObserver(look).observe(document.head, {
        subtree: true,
        childList: true,
        characterData: true,
        attributes: true,
        attributeFilter: ['href', 'rel'],
      });
  };
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', start, { once: true });
  else start();
  whenRewritten(start);
  // A tab should get its title before a long page has finished loading.
  const early = new MutationObserver(() => {
    if (!document.title) return;
    early.disconnect();
    if (pageTitle() !== title) report('quib:title', (title = pageTitle()));
  });
  early.observe(document, { childList: true, subtree: true });
  document.addEventListener('DOMContentLoaded', () => early.disconnect(), { once: true });

  if (location.hostname === service || location.hostname.endsWith(`.${service}`)) reportRequests();
  document.addEventListener(
    'fullscreenchange',
    ({ isTrusted }) => isTrusted && report('quib:fullscreen', document.fullscreenElement !== null),
  );
}

/** A page also waits for the print dialog of a frame, as when it prints from an editor. */
export function reportPrinting(): void {
  addEventListener('beforeprint', ({ isTrusted }) => isTrusted && report('quib:printing', true));
  addEventListener('afterprint', ({ isTrusted }) => isTrusted && report('quib:printing', false));
}

/** The only sign that a script on the page has signed the user in or out. */
function reportRequests(): void {
  let waiting = false;
  hearSent(() => {
    if (waiting) return;
    waiting = true;
    setTimeout(() => {
      waiting = false;
      report('quib:requests-done');
    }, 50);
  });
}

const pageTitle = () => document.title.slice(0, LONGEST_TITLE);

function iconAddresses(): string[] {
  const links = [...document.querySelectorAll<HTMLLinkElement>('head link[rel~="icon" i][href]')]
    .map((link) => link.href)
    .filter((address) => address.length <= LONGEST_ICON)
    .slice(0, MOST_ICONS);
  if (links.length || !/^https?:$/.test(location.protocol)) return links;
  return [new URL('/favicon.ico', location.href).href];
}
