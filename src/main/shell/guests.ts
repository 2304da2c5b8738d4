/** What a shell window does for every page that becomes its guest. Other capabilities join in as parts of the shell. */
import type { Contents, ContextMenu, LoadFailure, OpenRequest, OpenVerdict } from '../../platform/index.ts';
import { armQuibSsoCompanion } from '../accounts/auth-cookies.ts';
import { ulog } from '../base/ulog.ts';
import { zoomFactor } from '../zoom/zoom-steps.ts';
import { rememberAppColors } from '../dock/index.ts';
import type { Shell, ShellWindowContext } from './context.ts';
import { handOffSignIn } from '../accounts/sign-in-hand-off.ts';
import { readWebManifest } from '../sites/web-manifest.ts';
import { followWindowKeys } from '../windows/window-keys.ts';

const ABORTED = -3;

export function attachGuest(context: ShellWindowContext, guest: Contents): void {
  const { shell, win, isPrivate } = context;
  armQuibSsoCompanion(guest.session, shell.settings);
  shell.eachPart((part) => part.guestAttached?.(context, guest));

  guest.on('finished-load', () => {
    if (shell.state.zoomStep !== 0) guest.setZoom(zoomFactor(shell.state.zoomStep));
    if (!isPrivate) ulog('webview', `did-finish-load ${guest.url}`);
    void reportManifest(context, guest);
  });
  guest.on('failed-load', (failure) => logFailure(failure, isPrivate));
  guest.on('response', ({ status, statusText, url }) => {
    if (status >= 400 && !isPrivate)
      ulog('webview', `http error ${status} ${statusText} host=${safeDiagnosticHost(url)}`, {}, 'warn');
  });
  guest.on('committed', ({ mainFrame, url }) => {
    if (!mainFrame) return;
    if (isStoreUrl(url, shell)) keepStoreOnStore(context, guest);
  });
  guest.on('focus', () => {
    if (!win.destroyed) win.contents.send('vantle:guest-focus', { webContentsId: guest.id });
  });
  followWindowKeys(context, guest);
  reportContextMenus(context, guest);
  attachOpenPolicy(context, guest);
}

/** The chrome page's own menu: only where there is text to work on. */
export function attachChromeMenu({ win }: ShellWindowContext): void {
  win.contents.on('context-menu', (menu) => {
    if (win.destroyed || (!menu.editable && !menu.selectionText)) return;
    const { x, y, editFlags, misspelledWord, dictionarySuggestions, selectionText, menuSourceType } = menu;
    win.contents.send('vantle:context-menu', {
      x,
      y,
      linkURL: '',
      srcURL: '',
      mediaType: 'none',
      editFlags,
      misspelledWord,
      dictionarySuggestions,
      selectionText,
      menuSourceType,
      chromeOwned: true,
    });
  });
}

export const safeDiagnosticHost = (value: unknown): string =>
  (typeof value === 'string' && URL.parse(value)?.hostname) || 'unknown-host';

async function reportManifest(context: ShellWindowContext, guest: Contents): Promise<void> {
  const { win, send } = context;
  const { url } = guest;
  const parsed = await readWebManifest(guest);
  if (!win.destroyed && !guest.destroyed && guest.url === url && /^https?:/.test(url)) {
    send('vantle:manifest', { wcId: guest.id, parsed });
    if (parsed?.hasManifest) rememberAppColors(context, url, parsed);
  }
}

function reportContextMenus({ shell, win }: ShellWindowContext, guest: Contents): void {
  let latest = 0;
  const send = (menu: ContextMenu, suggestion?: unknown) => {
    if (win.destroyed || guest.destroyed) return;
    const {
      x,
      y,
      linkURL,
      srcURL,
      mediaType,
      editFlags,
      misspelledWord,
      dictionarySuggestions,
      selectionText,
      menuSourceType,
    } = menu;
    win.contents.send('vantle:context-menu', {
      x,
      y,
      linkURL,
      srcURL,
      mediaType,
      editFlags,
      misspelledWord,
      dictionarySuggestions,
      selectionText,
      menuSourceType,
      webContentsId: guest.id,
      zoom: zoomFactor(shell.state.zoomStep),
      ...(suggestion ? { passwordGenerationSuggestion: suggestion } : {}),
    });
  };
  guest.on('context-menu', async (menu) => {
    const mine = ++latest;
    const suggest = shell.parts.find((part) => part.suggestPassword)?.suggestPassword;
    if (menu.formControlType !== 'input-password' || !suggest) return send(menu);
    const suggestion = await suggest(guest, win, menu).catch(() => null);
    if (mine === latest) send(menu, suggestion);
  });
}

/** Decides about every window that a page or its popup wants to open. `tab` is the page at the start of the chain. */
function attachOpenPolicy(context: ShellWindowContext, opener: Contents, tab = opener): void {
  const { shell, send } = context;
  const judge = (request: OpenRequest): OpenVerdict => {
    let refused = false;
    shell.eachPart((part) => {
      refused ||= part.refusesWindow?.(context, opener, request) === true;
    });
    if (refused) return 'deny';
    if (request.disposition !== 'background-tab') return 'popup';
    send('vantle:new-tab', { url: request.url, background: true });
    return 'deny';
  };
  opener.setOpenPolicy(judge, (popup) => {
    shell.eachPart((part) => part.popupOpened?.(context, popup, opener));
    popup.on('input', ({ type, key }) => {
      if (type === 'keyDown' && key?.key === 'Escape') popup.close();
    });
    handOffSignIn(popup, { opener, tab, settings: shell.settings });
    attachOpenPolicy(context, popup, tab);
  });
}

/** The app store's own pages stay in its tab; everything it leads to opens beside it. Elsewhere the tab is as free as any other. */
function keepStoreOnStore({ shell, send }: ShellWindowContext, guest: Contents): void {
  const { host } = new URL(shell.settings.serviceOrigin);
  const isService = (address: string) => URL.parse(address)?.host === host;
  guest.setNavigationGuard((url) => {
    if (isService(url) || !isService(guest.url)) return true;
    send('vantle:new-tab', { url, background: false, fromAppStore: true });
    return false;
  });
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

function logFailure({ code, description, url, mainFrame }: LoadFailure, isPrivate: boolean): void {
  if (code === ABORTED || isPrivate) return;
  ulog(
    'webview',
    `${mainFrame ? 'did-fail-load' : 'did-fail-load (subframe)'} ${code} ${description} host=${safeDiagnosticHost(url)}`,
    {},
    'warn',
  );
}
