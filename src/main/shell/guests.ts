/** Every page that becomes a guest of a browser window, and the windows that it wants to open. Capabilities do the actual work. */
import { setTimeout } from 'node:timers/promises';
import { type Contents, type OpenRequest, type OpenVerdict, OWN_WORLD } from '../../platform/index.ts';
import { ulog } from '../base/ulog.ts';
import type { Capability } from './capability.ts';
import type { ShellWindowContext } from './context.ts';
import { notStarted } from './start-capabilities.ts';

const BUSY_MS = 200;

export function attachGuest(context: ShellWindowContext, guest: Contents): void {
  context.shell.eachCapability((capability) => capability.guestAttached?.(context, guest));
  attachOpenPolicy(context, guest);
}

/**
 * Attaches a page that covers part of another one. It is treated like a popup of that page, except that Escape doesn't close it, since it
 * may need the key itself.
 */
export function attachPageOver(context: ShellWindowContext, page: Contents, below: Contents): void {
  context.shell.eachCapability((capability) => capability.popupOpened?.(context, page, below, below));
  attachOpenPolicy(context, page, below);
}

/** Decides where a page or its popup may go, and which windows it may open. `tab` is the page at the start of the chain of openers. */
function attachOpenPolicy(context: ShellWindowContext, opener: Contents, tab = opener): void {
  const { shell, send } = context;
  const judge = (request: OpenRequest): OpenVerdict => {
    if (isRefused(context, (capability) => capability.refusesWindow?.(context, opener, request))) return 'deny';
    if (request.disposition !== 'background-tab') return 'popup';
    const { url, isOwn } = request;
    send('vantle:new-tab', { url, background: true, ...(isOwn && { isOwn }) });
    void linkText(opener, url).then((title) => title && send('vantle:link-text', { url, title }));
    return 'deny';
  };
  opener.setNavigationGuard(
    (url) => !isRefused(context, (capability) => capability.refusesNavigation?.(context, opener, url)),
  );
  opener.setOpenPolicy(judge, (popup) => {
    shell.eachCapability((capability) => capability.popupOpened?.(context, popup, opener, tab));
    // Escape, unless the page has used it itself: editors and notebooks leave a field with it.
    const forget = context.win.on('app-command', (command, from) => {
      if (command === 'stop' && from === popup) popup.close();
    });
    popup.once('destroyed', forget);
    attachOpenPolicy(context, popup, tab);
  });
}

/** If a capability can't decide, the request is refused, and the user is told why. */
function isRefused(context: ShellWindowContext, refuses: (capability: Capability) => boolean | undefined): boolean {
  const { shell, send } = context;
  for (const capability of shell.capabilities) {
    try {
      if (capability.isGuard && notStarted.of(shell).has(capability)) throw new Error('it did not start');
      if (refuses(capability)) return true;
    } catch (error) {
      ulog('chrome', `${capability.name} could not check a page`, { error: String(error) }, 'error');
      send('vantle:toast', {
        id: 'not-judged',
        kind: 'info',
        title: 'This page was blocked',
        meta: 'Its address could not be checked. If this keeps happening, restart the browser.',
        lifetime: 'auto',
      });
      return true;
    }
  }
  return false;
}

/** The text of the link to this address. A busy page only gets a moment to answer, so that its links aren't delayed. */
const linkText = (page: Contents, url: string): Promise<string> =>
  Promise.race([page.call('link-text', [url], { world: OWN_WORLD }).catch(() => ''), setTimeout(BUSY_MS, '')]);
