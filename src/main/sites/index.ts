/** Visited sites as web apps, the app store, and what sites have stored. */
import type { Contents } from '../../platform/index.ts';
import { rememberAppColors } from '../dock/index.ts';
import type { Capability, Shell, ShellWindowContext } from '../shell/index.ts';
import { siteCommands } from './commands.ts';
import { readWebManifest } from './web-manifest.ts';

export { cookiesDeleted } from './clear-site-data.ts';
export { readWebManifest };

export const sites: Capability = {
  name: 'sites',
  commands: siteCommands,
  guestAttached(context, guest) {
    guest.on('finished-load', () => void reportManifest(context, guest));
    guest.on('committed', ({ mainFrame, url }) => {
      if (mainFrame && isStoreUrl(url, context.shell)) stores.add(guest);
    });
  },
  refusesNavigation: (context, page, url) => stores.has(page) && leavesStore(context, page, url),
};

/** Pages that have shown the app store. */
const stores = new WeakSet<Contents>();

async function reportManifest(context: ShellWindowContext, guest: Contents): Promise<void> {
  const { win, send } = context;
  const { url } = guest;
  const parsed = await readWebManifest(guest);
  if (!win.destroyed && !guest.destroyed && guest.url === url && /^https?:/.test(url)) {
    send('vantle:manifest', { wcId: guest.id, parsed });
    if (parsed?.hasManifest) rememberAppColors(context, url, parsed);
  }
}

/** Opens links that lead out of the app store in a new tab, so that the store stays in its own. Any other tab can go anywhere. */
function leavesStore({ shell, send }: ShellWindowContext, guest: Contents, url: string): boolean {
  const { host } = new URL(shell.settings.serviceOrigin);
  const isService = (address: string) => URL.parse(address)?.host === host;
  if (isService(url) || !isService(guest.url)) return false;
  send('vantle:new-tab', { url, background: false, fromAppStore: true });
  return true;
}

function isStoreUrl(address: string, { settings }: Shell): boolean {
  const url = URL.parse(address);
  return (
    !!url &&
    /^https?:$/.test(url.protocol) &&
    url.host === new URL(settings.serviceOrigin).host &&
    /^\/apps(\/|$)/.test(url.pathname)
  );
}
