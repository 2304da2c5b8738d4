/** Every page that becomes a guest of a shell window, and the windows that it wants to open. What is done for them, the capabilities do. */
import type { Contents, OpenRequest, OpenVerdict } from '../../platform/index.ts';
import type { ShellWindowContext } from './context.ts';

export function attachGuest(context: ShellWindowContext, guest: Contents): void {
  context.shell.eachCapability((capability) => capability.guestAttached?.(context, guest));
  attachOpenPolicy(context, guest);
}

/** Decides where a page or its popup goes, and about every window that it wants to open. `tab` is the page at the start of the chain. */
function attachOpenPolicy(context: ShellWindowContext, opener: Contents, tab = opener): void {
  const { shell, send } = context;
  const judge = (request: OpenRequest): OpenVerdict => {
    let refused = false;
    shell.eachCapability((capability) => {
      refused ||= capability.refusesWindow?.(context, opener, request) === true;
    });
    if (refused) return 'deny';
    if (request.disposition !== 'background-tab') return 'popup';
    send('vantle:new-tab', { url: request.url, background: true });
    return 'deny';
  };
  opener.setNavigationGuard((url) => {
    let refused = false;
    shell.eachCapability((capability) => {
      refused ||= capability.refusesNavigation?.(context, opener, url) === true;
    });
    return !refused;
  });
  opener.setOpenPolicy(judge, (popup) => {
    shell.eachCapability((capability) => capability.popupOpened?.(context, popup, opener, tab));
    popup.on('input', ({ type, key }) => {
      if (type === 'keyDown' && key?.key === 'Escape') popup.close();
    });
    attachOpenPolicy(context, popup, tab);
  });
}
