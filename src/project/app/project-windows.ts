/** The windows in which people work on projects. All show the client that one sidecar serves, and say what they wait for until it does. */
import { basename, join } from 'node:path';
import { LogFile } from '../../main/base/log-file.ts';
import { log } from '../../main/base/ulog.ts';
import { holdsWork } from '../../main/windows/leaving.ts';
import type { Contents, Platform, RequestInfo, Window } from '../../platform/index.ts';
import { isServiceOrigin, type Settings } from '../../shared/settings.ts';
import { STATE_CHANNEL, type WindowState, type WindowWish } from '../window-wire.ts';
import { clampZoom, isDark, readLooks, stepZoomLevel, THEME_PALETTES, zoomFactor } from './looks.ts';
import type { StartupProgress } from './sidecar.ts';
import { keepWindowPlace, loadWindowPlace } from './window-place.ts';

export type CreateWindowOptions = {
  /** A tab was torn out: the new window opens next to its old one. */
  fromTearOut?: boolean;
  /** Passed to the client in its address. */
  initialUrlParams?: Record<string, string>;
};

export type ProjectWindow = {
  readonly window: Window;
  /** The client's page, once the window shows it. */
  page: Contents | null;
  state: WindowState;
  /** The query of the client's address. */
  readonly query: string;
  zoom: number;
};

type Parts = {
  platform: Platform;
  settings: Settings;
  /** The folder with the user's files that client and windows share. */
  folder: string;
  /** The port on which the sidecar serves the client. Rejects with a message for the user. */
  sidecar(): Promise<number>;
  tell(one: ProjectWindow, event: string, data: unknown): void;
  /** Sets up what the window does not handle for a client's new page, such as its shortcuts. */
  clientCame(one: ProjectWindow, page: Contents): void;
  isQuitting(): boolean;
  allClosed(): void;
};

/** A failure that retrying would not fix. */
export class Hopeless extends Error {}

const SIZE = { width: 1400, height: 900 };
const TORN_BY = 40;
/** If a client has loaded but does not report its first paint, it is shown after this time. */
const PAINT_MS = 250;
const LONGEST_PAINT_MS = 8000;
const ABORTED = -3;

export class ProjectWindows {
  readonly #parts: Parts;
  readonly #windows = new Map<number, ProjectWindow>();
  /** What to run once a client reports that its first screen is drawn. */
  readonly #painted = new WeakMap<Contents, () => void>();
  readonly #hasWindow = Promise.withResolvers<void>();
  #forgotten: Promise<void> | null = null;
  #log: LogFile | null = null;
  /** Only later windows of the same run skip the client's splash screen. */
  #isFirst = true;

  constructor(parts: Parts) {
    this.#parts = parts;
    parts.platform.contents.on('created', (page) => {
      const one = page.kind === 'guest' && page.window ? this.#windows.get(page.window.id) : undefined;
      if (one) this.#clientCame(one, page);
    });
    // An ordinary link would replace the client, with no way back. Servers on this computer answer at once, so the request itself must wait.
    const judge = ({ url, contents, mainFrame }: RequestInfo) => {
      const one = mainFrame && contents ? this.ofPage(contents) : undefined;
      if (!one || isServiceOrigin(url, parts.settings)) return undefined;
      if (URL.parse(url)?.origin === URL.parse(one.state.url)?.origin) return undefined;
      this.#openOutside(url);
      return { cancel: true } as const;
    };
    parts.platform.sessions.default.onRequest(['http*'], judge, { documents: true });
  }

  all(): ProjectWindow[] {
    return [...this.#windows.values()];
  }
  /** The focused window, or else the oldest one. */
  front(): ProjectWindow | undefined {
    return this.all().find(({ window }) => window.focused) ?? this.all()[0];
  }
  ofPage(page: Contents): ProjectWindow | undefined {
    return this.all().find((one) => one.page === page);
  }
  ofWindow(window: Window | null): ProjectWindow | undefined {
    return window ? this.#windows.get(window.id) : undefined;
  }

  open({ fromTearOut = false, initialUrlParams = {} }: CreateWindowOptions = {}): ProjectWindow {
    const { platform, folder, isQuitting, allClosed } = this.#parts;
    const file = join(folder, 'window-state.json');
    const torn = fromTearOut ? this.front()?.window.normalBounds : undefined;
    const place = loadWindowPlace(file, platform.displays.all());
    const { theme: chosen, zoom } = readLooks(join(folder, 'settings.json'));
    // The theme is also saved for the next start, whose window appears before its theme can be set.
    platform.theme.source = chosen === 'auto' ? 'system' : isDark(chosen) ? 'dark' : 'light';
    const theme = chosen !== 'auto' ? chosen : platform.theme.dark ? 'dark' : 'light';
    const palette = THEME_PALETTES[theme];
    const window = platform.windows.openShell({
      session: platform.sessions.default,
      identity: {},
      bounds: torn ? { ...torn, x: torn.x + TORN_BY, y: torn.y + TORN_BY } : place ? boundsOf(place) : SIZE,
      background: () => palette.bgPrimary,
      maxLive: '',
    });
    const query = new URLSearchParams({ theme, windowId: String(window.id) });
    if (!this.#isFirst) query.set('skipSplash', '1');
    for (const [name, value] of Object.entries(initialUrlParams)) query.set(name, value);
    const one: ProjectWindow = {
      window,
      page: null,
      query: query.toString(),
      zoom,
      state: {
        palette,
        dark: isDark(theme),
        message: 'Starting…',
        problem: '',
        canTryAgain: true,
        notice: '',
        url: '',
        painted: false,
      },
    };
    this.#isFirst = false;
    // Registered before its client is ready, so that closing a waiting window also releases everything.
    this.#windows.set(window.id, one);
    window.once('closed', () => {
      this.#windows.delete(window.id);
      if (this.#windows.size === 0) allClosed();
    });
    const { tell } = this.#parts;
    for (const event of ['maximize', 'unmaximize'] as const)
      window.on(event, () => tell(one, 'window-maximized-changed', window.maximized));
    for (const event of ['enter-full-screen', 'leave-full-screen'] as const)
      window.on(event, () => tell(one, 'window-fullscreen-changed', window.fullscreen));
    const isFullScreen = !torn && place?.isFullScreen === true;
    if (isFullScreen) window.setFullscreen(true);
    else if (!torn && (place?.isMaximized ?? true)) window.maximize();
    keepWindowPlace(file, window, { fullscreen: isFullScreen, isQuitting });
    window.show();
    this.#connectAll(one);
    return one;
  }

  /** Connects the window, along with any others that had given up on the same sidecar. */
  #connectAll(one: ProjectWindow): void {
    for (const each of this.all()) if (each === one || each.state.problem) void this.#connect(each);
  }

  /** Loads the client in the window, or shows why it is unavailable. */
  async #connect(one: ProjectWindow): Promise<void> {
    this.#show(one, { problem: '', notice: '', message: one.state.message || 'Starting…' });
    try {
      const [port] = await Promise.all([this.#parts.sidecar(), this.#forgetSignIn()]);
      if (one.window.destroyed) return;
      const url = `http://localhost:${port}/?${one.query}`;
      if (one.page && !one.page.destroyed) void one.page.load(url).catch(() => {}); // the page has just closed
      this.#show(one, { url, message: 'Opening…' });
    } catch (error) {
      this.failed(one, (error as Error).message, !(error instanceof Hopeless));
    }
  }

  /**
   * Deletes the sign-in cookie from an earlier run: it could contradict the sidecar, which knows who is signed in. Waits for the first
   * window, since the engine needs one for this.
   */
  #forgetSignIn(): Promise<void> {
    const { platform, settings } = this.#parts;
    this.#forgotten ??= this.#hasWindow.promise
      .then(() => platform.sessions.default.cookies.clear(({ name }) => name === settings.authCookie))
      .catch((error: Error) => console.warn('[window-manager] cookie cleanup failed:', error.message));
    return this.#forgotten;
  }

  progress({ message }: StartupProgress): void {
    for (const one of this.all()) if (!one.state.painted) this.#show(one, { message });
  }

  failed(one: ProjectWindow, problem: string, canTryAgain = true): void {
    this.#show(one, { problem, canTryAgain, painted: false });
  }

  /** Switches to the sidecar's new port, which serves the same pages. */
  moveTo(port: number): void {
    for (const one of this.all()) {
      const url = URL.parse(one.page?.url || one.state.url);
      if (!url) continue;
      url.port = String(port);
      void this.#replace(one, 'The sidecar has restarted.', () => {
        if (one.page) void one.page.load(url.href).catch(() => {}); // the page has just closed
        this.#show(one, { url: url.href, problem: '', notice: '' });
      });
    }
  }

  /** The sidecar has ended and does not come back by itself. */
  lostSidecar(problem: string): void {
    for (const one of this.all()) void this.#replace(one, problem, () => this.failed(one, problem));
  }

  /** Keeps a client with unsaved text in view: without its sidecar it can't save that, but the user can still copy it. */
  async #replace(one: ProjectWindow, notice: string, replace: () => void): Promise<void> {
    const isMissed = one.page?.touched && (await holdsWork(one.page));
    if (one.window.destroyed) return;
    if (isMissed) this.#show(one, { notice });
    else replace();
  }

  wished(one: ProjectWindow, wish: WindowWish): void {
    const { window } = one;
    if (wish === 'ready') {
      this.#hasWindow.resolve();
      this.#show(one, {});
    }
    if (wish === 'again') this.#connectAll(one);
    if (wish === 'minimize') window.minimize();
    if (wish === 'maximize') this.toggleMaximized(one);
    if (wish === 'close') window.close();
  }

  /** Closes the window after a shortcut. Its page asks first if the client could lose something. */
  leave({ window }: ProjectWindow): void {
    void window.contents.run('leaveWindow()').catch(() => {}); // the window has closed
  }

  toggleMaximized({ window }: ProjectWindow): boolean {
    const { maximized } = window;
    if (maximized) window.unmaximize();
    else window.maximize();
    return !maximized;
  }

  toggleFullscreen({ window }: ProjectWindow): boolean {
    const { fullscreen } = window;
    window.setFullscreen(!fullscreen);
    return !fullscreen;
  }

  setZoom(one: ProjectWindow, level: unknown): void {
    one.zoom = clampZoom(level);
    one.page?.setZoom(zoomFactor(one.zoom));
    this.#parts.tell(one, 'zoom-level-changed', one.zoom);
  }

  stepZoom(one: ProjectWindow, direction: 1 | -1): void {
    this.setZoom(one, stepZoomLevel(one.zoom, direction));
  }

  /** Called when the client has drawn its first screen. */
  signalSpaReady(page: Contents): void {
    this.#painted.get(page)?.();
  }

  #clientCame(one: ProjectWindow, page: Contents): void {
    const { clientCame } = this.#parts;
    one.page = page;
    page.once('destroyed', () => {
      if (one.page === page) one.page = null;
    });
    const paint = () => {
      clearTimeout(late);
      if (one.page === page && !one.state.painted && !one.state.problem) this.#show(one, { painted: true });
    };
    const late = setTimeout(() => {
      log('[window-manager] spa-ready timeout — showing main window anyway');
      paint();
    }, LONGEST_PAINT_MS).unref();
    this.#painted.set(page, paint);
    page.on('finished-load', () => {
      if (one.zoom) this.setZoom(one, one.zoom); // new documents start at the default zoom
      setTimeout(paint, PAINT_MS).unref();
    });
    page.on('failed-load', ({ mainFrame, code, description }) => {
      if (mainFrame && code !== ABORTED) this.failed(one, `The client did not load: ${description}`);
    });
    page.on('gone', () => this.failed(one, 'The client has crashed.'));
    page.on('console', ({ level, text, source, line }) => {
      const place = source && ` (${basename(URL.parse(source)?.pathname ?? source)}${line ? `:${line}` : ''})`;
      this.#keepLine(`[${new Date().toISOString()}] [${level}] ${text}${place}`);
    });
    const { settings } = this.#parts;
    page.setOpenPolicy(({ url }) => {
      const { hostname = '' } = URL.parse(url) ?? {};
      if (isServiceOrigin(url, settings) || ['127.0.0.1', 'localhost'].includes(hostname)) return 'popup';
      this.#openOutside(url);
      return 'deny';
    });
    clientCame(one, page);
  }

  #openOutside(url: string): void {
    if (/^https?:/.test(url)) void this.#parts.platform.system.openExternal(url).catch(() => {});
  }

  /** Logs the client's console, for troubleshooting later. */
  #keepLine(line: string): void {
    try {
      this.#log ??= new LogFile(join(this.#parts.folder, 'logs'), 'renderer');
    } catch {
      return; // a folder that can't be written to must not interrupt the user's work
    }
    this.#log.write(`${line}\n`);
  }

  #show(one: ProjectWindow, news: Partial<WindowState>): void {
    Object.assign(one.state, news);
    void one.window.contents.send(STATE_CHANNEL, one.state);
  }
}

const boundsOf = ({ isMaximized: _m, isFullScreen: _f, ...bounds }: NonNullable<ReturnType<typeof loadWindowPlace>>) =>
  bounds;
