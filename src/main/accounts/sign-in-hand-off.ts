/**
 * Sign-ins often run in a popup, which finally tells the page below and closes. Some sites just continue in the popup as if it were the
 * tab. Then the tab takes over the popup's address, unless the user is busy in one of the two.
 */
import { getDomain } from 'tldts';
import type { Contents } from '../../platform/index.ts';
import type { Settings } from '../../shared/settings.ts';
import { isAuthPopup } from '../../shared/web-address.ts';
import { holdsWork } from '../windows/index.ts';

/** Time for the last page of a sign-in to notify its opener and close. */
const HANDOFF_GRACE_MS = 3000;

type Options = { opener: Contents; tab: Contents; settings: Settings };

export function handOffSignIn(popup: Contents, { opener, tab, settings }: Options): void {
  const flow = initHandoff(opener.url, settings);
  let timer: NodeJS.Timeout | undefined;
  popup.on('committed', ({ url, mainFrame }) => {
    if (!mainFrame) return;
    clearTimeout(timer);
    timer = undefined;
    if (!flow.isBack(url)) return;
    const mine = setTimeout(async () => {
      if (popup.touched || tab.destroyed || (await holdsWork(tab))) return;
      if (timer !== mine || popup.touched || popup.destroyed || tab.destroyed) return;
      void tab.load(popup.url || url).catch(() => {});
      popup.close();
    }, HANDOFF_GRACE_MS);
    timer = mine;
  });
  popup.once('destroyed', () => clearTimeout(timer));
}

/** Tracks a popup's navigation. It is back once it has visited a sign-in page on another host and returned to its opener's site. */
export function initHandoff(
  openerUrl: string,
  settings: Pick<Settings, 'identityProviders'>,
): { isBack(url: string): boolean } {
  const home = URL.parse(openerUrl);
  let hasSignedIn = false;
  return {
    isBack(address) {
      const url = URL.parse(address);
      if (!home || !url) return false;
      if (isAuthPopup(address, settings)) hasSignedIn ||= url.host !== home.host;
      else return hasSignedIn && siteOf(url) === siteOf(home);
      return false;
    },
  };
}

const siteOf = ({ protocol, hostname }: URL): string =>
  `${protocol}//${getDomain(hostname, { allowPrivateDomains: true }) ?? hostname}`;
