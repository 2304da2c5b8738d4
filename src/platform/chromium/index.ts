/** The platform on the system's Chromium. `createPlatform` starts the engine and installs the chrome page where needed. */
import { join } from 'node:path';
import type { PageRoom } from '../../shared/guest-wire.ts';
import { isTrustedOrigin, type Settings, trustOf } from '../../shared/settings.ts';
import type { Channels } from '../channels.ts';
import type { Contents, ContentsRegistry } from '../contents.ts';
import type { SavePdf, Secrets } from '../desktop.ts';
import { redraw, type RunOnPage } from '../desktop/engine-page.ts';
import type { Source } from '../events.ts';
import type { Pictures } from '../pictures.ts';
import type { Sessions } from '../session.ts';
import type { OpenUnseen } from '../unseen.ts';
import type { Windows } from '../window.ts';
import { PageChannels } from './channels.ts';
import { Brands } from './brands.ts';
import { componentsOf } from './components.ts';
import { copyImage } from './copy-image.ts';
import { CookieMirror, type StoredFile } from './cookie-mirror.ts';
import type { Fields, Send } from './connection.ts';
import { openDownloadList } from './download-list.ts';
import { requestRest } from './download-rest.ts';
import { Downloads } from './downloads.ts';
import { rememberTheme } from './engine-command.ts';
import { EngineHost } from './engine-host.ts';
import { servePlayerControls } from './player-controls.ts';
import { type ChooseFiles, FileFields } from './file-fields.ts';
import { hearFound } from './find.ts';
import { answerAboutPdfs } from './pdf-viewer.ts';
import { Guests } from './guests.ts';
import { type HeadStart, type HeadStartOptions, startAhead } from './head-start.ts';
import { HiddenPages } from './hidden-pages.ts';
import { KeyboardCheck } from './keyboard-check.ts';
import { layOver } from './page-over.ts';
import { requestFileName } from './page-response.ts';
import { preparePage } from './page-window.ts';
import type { Page } from './page.ts';
import { Pages } from './pages.ts';
import { keepNamesApart } from './popup-names.ts';
import { servePrintDialog } from './print-dialog.ts';
import { isStray, turnBack } from './stray-pages.ts';
import { ownPage } from './own-page.ts';
import { EncodedPicture, enginePictures } from './pictures.ts';
import { hearReports } from './reports.ts';
import { readPageScripts } from './page-scripts.ts';
import { serveMidi } from './midi.ts';
import { serveEarlierPages } from './earlier-pages.ts';
import { serveKeyboardLayout } from './keyboard-layout.ts';
import { servePermissionStates } from './permissions.ts';
import { LetSites } from './let-sites.ts';
import { LocalNetwork } from './local-network.ts';
import { RequestFilters } from './request-filters.ts';
import { LaidScripts } from './laid-scripts.ts';
import { servePointerLocks } from './pointer-lock.ts';
import { serveScreenShares } from './screen-share.ts';
import { serveSecurityKeys } from './security-keys.ts';
import { type PartitionSession, PartitionSessions } from './session.ts';
import { prepareShell } from './shell-window.ts';
import { prepareSmall } from './small-window.ts';
import { startUnseen } from './unseen/browser.ts';
import { EngineWindows } from './windows.ts';

const DOWNLOAD_MS = 500;

export type ChromiumOptions = HeadStartOptions & {
  settings: Settings;
  /** The engine with these options, if it was started already. */
  ahead?: HeadStart;
  theme?: () => 'light' | 'dark';
  /** Whether the browser's shortcuts are kept from pages. A program with other windows leaves all keys to its page. */
  shortcuts?: boolean;
  /** Encrypts the sign-in cookie on disk. Called only when needed, since the keyring takes a while to open. */
  secrets?: () => Secrets | null;
  storedFile(path: string): StoredFile;
  /** Asks the user for files that a page wants. */
  chooseFiles?: ChooseFiles;
  /** Asks the user where to save a printed page. */
  savePdf?: SavePdf;
  /** Whether the desktop has a file dialog, which the engine then opens. */
  hasFileDialog?: () => boolean;
  /** Takes the window with this title off the desktop while the engine still has it. Missing where no program can do that. */
  hideWindow?: ((title: string) => Promise<unknown>) | undefined;
};

/** What the engine provides. The desktop's own services complete it to a `Platform`. */
export type ChromiumPlatform = {
  readonly windows: Windows;
  readonly contents: ContentsRegistry;
  readonly sessions: Sessions;
  readonly channels: Channels;
  readonly pictures: Pictures;
  readonly openUnseen: OpenUnseen;
  readonly engine: Source<{ died: [{ reason: string }]; restarted: []; lost: [{ reason: string }] }>;
  /** Runs a script on a hidden page of our own app, which has access to the clipboard, the displays, and a canvas. */
  readonly runOnOwnPage: RunOnPage;
  /** All processes of the engine, with their CPU time in seconds. */
  processes(): Promise<{ pid: number; type: string; cpuTime: number }[]>;
  /** Resolves once the engine can read its cookies, for which it may have to open or create a keyring. */
  cookiesReady(): Promise<void>;
  /** Call this when `theme` returns a new value. */
  themeChanged(): void;
  components(): Promise<unknown>;
  leave(): void;
  dispose(): Promise<void>;
};

export async function createChromium(options: ChromiumOptions): Promise<ChromiumPlatform> {
  const { userData, dist, settings } = options;
  const profile = join(userData, 'engine');
  const send: Send = (method, params) => host.connection.send(method, params);
  const ahead = options.ahead ?? (await startAhead(options));
  const scriptText = readPageScripts(dist);
  const channels = new PageChannels({
    lanes: ahead.lanes,
    script: scriptText('lane'),
    areFor: (origin) => isTrustedOrigin(origin, settings),
  });
  const doors = { page: `quib-${crypto.randomUUID()}`, own: `quib-${crypto.randomUUID()}` };
  const scripts = new LaidScripts(scriptText, doors);
  const pages = new Pages(channels, scriptText, scripts);
  const { chooseFiles = async () => null, hasFileDialog = () => false } = options;
  const fileFields = new FileFields(chooseFiles, hasFileDialog, scriptText);
  pages.fileFields = fileFields;
  const filters = new RequestFilters(pages, ahead.server.lend);
  const theme = () => options.theme?.() ?? 'light';
  const brands = new Brands(options.storedFile(join(profile, 'vantle-brands')));
  filters.add(null, (order) => scriptText('ordinary-brands', order));
  filters.add(null, (order) => scriptText('server-logins', order));
  pages.on('created', (page) => page.kind === 'guest' && brands.learnFrom(page as Page));
  const sessions = new PartitionSessions({
    profile,
    theme,
    scriptText,
    doors,
    brands,
    fileFields,
    filters,
    scripts,
    mirror: new CookieMirror(options.storedFile(join(profile, 'vantle-cookies')), options.secrets ?? (() => null)),
    watched: { url: settings.serviceOrigin, names: [settings.authCookie, settings.ssoCookie] },
    letReachThisMachine: (origin) => loopback.let(origin),
    letNameSpeakers: (origin) => speakers.let(origin),
    canBorrow: () =>
      pages.all().some(({ kind, target, url, loading }) => kind === 'chrome' && target && url && !loading),
    async borrow(session, work) {
      const page = await pages.createHidden({ session });
      try {
        const target = (page as Page).target!;
        return await work((method, params) => target.connection.send(method, params, target.sessionId), target);
      } finally {
        page.close();
      }
    },
  });
  pages.guestScript = scriptText('every-page', {
    trust: trustOf(settings),
    doors,
    shortcuts: options.shortcuts ?? true,
  });
  pages.standIns = scriptText('stand-ins', doors.page, new URL(settings.chatUrl).origin);
  serveScreenShares(channels);
  servePermissionStates(channels);
  servePointerLocks(channels);
  serveKeyboardLayout(channels);
  serveEarlierPages(channels);
  serveSecurityKeys(channels);
  servePlayerControls(channels, scriptText);
  serveMidi(channels, send);
  const roomFile = options.storedFile(join(profile, 'vantle-room'));
  /** The engine does not say which page its print dialog is about. */
  let printed: Contents | null = null;
  pages.on('created', (page) => page.on('printing', (on) => (printed = on ? page : null)));
  const guests = new Guests(pages, channels, {
    room: readRoom(roomFile),
    copyImage: (page, x, y) => copyImage(page, runOnOwnPage, x, y),
    printing(connection, targetId) {
      const parent = printed?.window ?? windows.focused();
      const { savePdf } = options;
      const isFile = printed?.url.startsWith('file:');
      if (savePdf) void servePrintDialog(connection, targetId, parent, savePdf, isFile).catch(() => {}); // it closed right away
    },
    afterPresses: (page, act) => check.inTurn(page, act),
  });

  const host = new EngineHost(ahead);
  host.on('attached', (connection, params) => {
    const { type, url, openerId, targetId } = params.targetInfo;
    if (type === 'other' && url === '') return void guests.arrived(connection, params);
    if (isStray(type, url) && !pages.all().some((page) => page.takeTools(url))) {
      const opener = pages.byTarget(openerId);
      const isFromTools = !windows.focused();
      return turnBack(connection, params, opener, (address) => {
        const window = windows.strayed(address, opener);
        if (!isFromTools) return;
        // The desktop returns the keyboard to the developer tools, but what is typed after their Ctrl+T is for the new tab.
        const stop = host.on('detached', (closed) => {
          if (closed !== targetId) return;
          stop();
          window?.focus();
        });
      });
    }
    void connection.send('Runtime.runIfWaitingForDebugger', {}, params.sessionId);
  });
  const downloads = new Downloads({
    folder: join(profile, 'vantle-downloads'),
    desk: join(profile, 'vantle-downloaded'),
    send,
    openList: () => openDownloadList(host),
    async nameOf(contents, url) {
      const file = (contents as Page).formFiles.nameOf(url);
      if (file) return file;
      const { origin } = new URL(url);
      const isOfSite = (page: Page) => page.session === contents.session && URL.parse(page.url)?.origin === origin;
      const page = [contents as Page, ...pages.all()].find(isOfSite); // a page opened only for the download is empty
      return page && requestFileName(page, JSON.stringify(url), 'force-cache');
    },
    requestRest: (contents, rest, opened) => requestRest(hidden, (contents as Page).session, rest, opened),
    source(frameId) {
      const of = (contents: Page | null) => {
        const session = contents?.session ?? pages.onlySession();
        return session && { contents, session: session.downloads };
      };
      const arrival = guests.arrivalOf(frameId);
      // A download in a refused window belongs to the page that wanted the window.
      return arrival
        ? arrival.settled.promise.then((page) => of(page ?? pages.ofFrame(arrival.openerId ?? '')))
        : of(pages.ofFrame(frameId));
    },
  });
  host.on('download', (method, params) => {
    downloads.heard(method, params);
    // If the desktop closes the last window, the engine asks before we hear of it. Short downloads don't need this.
    if (method === 'Browser.downloadWillBegin' && options.hideWindow) setTimeout(keepWindow, DOWNLOAD_MS).unref();
  });
  let kept: Promise<void> | null = null;
  const keepWindow = () => {
    const { done } = downloads;
    if (!done) return null;
    kept ??= host.keepWindow(done, options.hideWindow).catch(() => {}); // the engine then asks
    void done.then(() => {
      kept = null;
    });
    return kept;
  };
  const tellBrands = () =>
    void send('Browser.getVersion').then(
      (version) => brands.started(version),
      () => {}, // the engine has ended
    );
  const loopback = new LetSites(send, 'loopback-network');
  const network = new LetSites(send, 'local-network');
  const speakers = new LetSites(send, 'speaker-selection');
  pages.localNetwork = new LocalNetwork([loopback, network]);
  host.on('restarted', () => {
    downloads.start();
    tellBrands();
    for (const sites of [loopback, network, speakers]) sites.restarted();
  });
  host.on('detached', (targetId) => {
    pages.left(targetId);
    guests.left(targetId);
  });
  try {
    await host.start();
    downloads.start();
    tellBrands();
  } catch (error) {
    ahead.server.close();
    ahead.lanes.close();
    throw error;
  }

  const windows = new EngineWindows(pages, channels, host.launch, {
    smallSession: sessions.default,
    prepareShell: (shell, frame) =>
      prepareShell(shell, frame, {
        ...{ dist, profile, settings, theme, scriptText, sessions, guests, filters },
        shortcuts: options.shortcuts ?? true,
      }),
    prepareSmall: (small) => prepareSmall(small, theme(), scriptText),
    preparePage(page, frame, shows) {
      const { launch, token } = preparePage(page, frame.session.enginePartition, theme(), scriptText, filters);
      guests.expectEach(token, frame, page.url, shows);
      return { launch, wished: (request) => guests.wished(request) };
    },
    beforeLast: keepWindow,
  });
  const hidden = new HiddenPages({ pages, guests, windows });
  pages.openHidden = ({ session, url }) => hidden.open({ session: session as PartitionSession, ...(url && { url }) });
  pages.openOver = (below, { session, ...rest }) =>
    layOver({ pages, guests }, below as Page, { session: session as PartitionSession, ...rest });
  const check = new KeyboardCheck(windows);
  hearReports(channels, windows, check);
  keepNamesApart(pages);
  hearFound(channels);
  answerAboutPdfs(channels);
  host.on('died', () => {
    windows.engineDied();
    guests.engineDied();
    sessions.engineDied();
  });
  host.on('restarted', () => windows.reopen());

  const runOnOwnPage = ownPage(host);
  EncodedPicture.redraw = (bytes, drawing) => redraw(runOnOwnPage, bytes, drawing);

  const processes: ChromiumPlatform['processes'] = async () => {
    const { processInfo } = await send('SystemInfo.getProcessInfo');
    return processInfo.map(({ id, type, cpuTime }: Fields) => ({ pid: id, type, cpuTime }));
  };
  return {
    runOnOwnPage,
    themeChanged() {
      rememberTheme(profile, theme());
      sessions.themeChanged();
      windows.themeChanged(theme());
    },
    processes,
    cookiesReady: async () => void (await send('Storage.getCookies')),
    components: async () => componentsOf((await processes()).find(({ type }) => type === 'browser')?.pid ?? 0),
    windows,
    contents: pages,
    sessions,
    channels,
    pictures: enginePictures,
    async openUnseen({ proxy }) {
      const { userAgent } = await send('Browser.getVersion');
      return startUnseen({
        profile: join(userData, 'unseen-engine'),
        program: options.program,
        proxy,
        userAgent: userAgent.replace('Headless', ''),
        trustedKeys: options.trustedKeys ?? [],
        scriptText,
      });
    },
    engine: host,
    leave() {
      host.isLeaving = true;
    },
    async dispose() {
      roomFile.write(Buffer.from(JSON.stringify(guests.room)));
      await host.stop();
      ahead.server.close();
      ahead.lanes.close();
    },
  };
}

/** The size reported to the first page after startup: its window is usually as large as last time. */
function readRoom(file: StoredFile): PageRoom | null {
  try {
    return JSON.parse(Buffer.from(file.read() ?? []).toString()) as PageRoom;
  } catch {
    return null; // the first start
  }
}
