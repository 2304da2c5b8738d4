/** What the frame does with visited pages, and hears of them. */
import type { Contents, LoadFailure } from '../../platform/index.ts';
import type { Metrics } from '../../shared/records.ts';
import { ulog } from '../base/ulog.ts';
import { isLive, plays } from '../media/index.ts';
import { permissionState } from '../permissions/index.ts';
import { type Capability, fields, type Shell, type ShellWindowContext, siteLife, tell } from '../shell/index.ts';
import { followChromeMenu, followPageMenu } from './context-menus.ts';
import { mergeMetrics } from './metrics.ts';
import { followOutsideLinks, refusesOutsideLink } from './outside-links.ts';
import { followPdfs } from './pdf-responses.ts';
import { pageZoom, pageZoomPercent, stepZoom } from './zoom.ts';

export { encodeScreenshot } from './screenshot.ts';
export { pageZoom, pageZoomPercent, resetZoom, stepZoom } from './zoom.ts';

export const pages: Capability = {
  name: 'pages',
  commands: {
    'print-webview': async ({ ownedGuest }, { webContentsId }) => {
      const guest = ownedGuest(webContentsId, 'print-webview');
      return guest
        ? guest.print().then(
            () => ({ ok: true }),
            () => ({ ok: false }),
          )
        : { ok: false };
    },
    'download-file': ({ ownedGuest }, { webContentsId }) => {
      ownedGuest(webContentsId, 'download-file')?.downloadFile();
      return null;
    },
    'page-menu-closed': ({ ownedGuest }, { webContentsId, press }) => {
      const guest = ownedGuest(webContentsId, 'page-menu-closed');
      void guest?.send('quib:menu-opens', false);
      const { x, y } = fields(press);
      if (press) void guest?.click({ x: Number(x), y: Number(y) }).catch(() => {}); // the page is gone
      return null;
    },
    'zoom-step': ({ shell }, { dir }) => {
      stepZoom(shell, Number(dir ?? 0));
      return { zoomPct: pageZoomPercent(shell) };
    },
    'read-metrics': (context, { views }) => readMetrics(context, views),
    'pages-at-work': (context) => {
      const { shell, win } = context;
      const pages = shell.platform.contents.all().filter(({ window }) => window === win);
      const atWork = new Set(siteLife.of(shell).pagesAtWork());
      const live = pages.filter((page) => isLive(shell, page));
      const all = pages.filter((page) => atWork.has(page) || live.includes(page) || plays(context, page));
      const notifying = pages.filter(({ url }) => permissionState(context, 'notifications', url) === 'allow');
      const ids = (some: Contents[]) => some.map(({ id }) => id);
      return { all: ids(all), live: ids(live), notifying: ids(notifying) };
    },
  },
  windowOpened: followChromeMenu,
  guestAttached(context, guest) {
    const { shell, isPrivate } = context;
    keepZoom(shell, guest);
    tellFocus(context, guest, guest);
    if (!isPrivate) logLoads(guest);
    followOutsideLinks(shell, guest);
    followPageMenu(context, guest);
    followPdfs(context, guest);
  },
  popupOpened(context, popup, _opener, tab) {
    const { shell } = context;
    // The frame's commands now apply to the popup, in the half of the window where it is.
    tellFocus(context, popup, tab);
    keepZoom(shell, popup);
    followOutsideLinks(shell, popup);
    followPageMenu(context, popup);
    followPdfs(context, popup);
  },
  refusesWindow: ({ shell }, opener, { url }) => refusesOutsideLink(shell, opener, url),
};

/** Tells the frame that the page has the keyboard, and whether the user wants it there. `tab`: the page below, if it is a popup. */
function tellFocus({ win }: ShellWindowContext, page: Contents, tab: Contents): void {
  const tellFrame = (isChosen: boolean) => (at: number) =>
    tell(win, 'vantle:guest-focus', { webContentsId: tab.id, at, isChosen });
  page.on('focus', tellFrame(false));
  page.on('chosen', tellFrame(true));
}

/** A window that opens later gets the zoom with its first page. */
function keepZoom(shell: Shell, page: Contents): void {
  const apply = () => page.setZoom(pageZoom(shell));
  page.on('committed', ({ mainFrame, sameDocument }) => mainFrame && !sameDocument && apply()); // before it is drawn
  page.on('finished-load', apply);
}

async function readMetrics({ shell: { platform }, ownedGuest }: ShellWindowContext, views: unknown): Promise<Metrics> {
  const asked = (Array.isArray(views) ? views : []).map(fields);
  const known = await Promise.all(
    asked.map(async ({ tabId, webContentsId, live }) => {
      const guest = live === true ? ownedGuest(webContentsId, 'read-metrics') : null;
      return { tabId: String(tabId), live: live === true, pid: (await guest?.pid().catch(() => 0)) || null };
    }),
  );
  return mergeMetrics(await platform.system.metrics().catch(() => []), known);
}

const ABORTED = -3;

function logLoads(guest: Contents): void {
  guest.on('finished-load', () => ulog('webview', `did-finish-load ${guest.url}`));
  guest.on('failed-load', ({ code, description, url, mainFrame }: LoadFailure) => {
    if (code === ABORTED) return;
    const event = mainFrame ? 'did-fail-load' : 'did-fail-load (subframe)';
    ulog('webview', `${event} ${code} ${description} host=${hostOf(url)}`, {}, 'warn');
  });
  guest.on('response', ({ status, statusText, url }) => {
    if (status >= 400) ulog('webview', `http error ${status} ${statusText} host=${hostOf(url)}`, {}, 'warn');
  });
}

const hostOf = (address: string): string => URL.parse(address)?.hostname || 'unknown-host';
