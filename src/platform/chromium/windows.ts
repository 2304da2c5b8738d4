/** Desktop windows: each is one page of the installed app, opened one after another. */
import { WINDOW_CHANNEL } from '../../shared/guest-wire.ts';
import { HOST_WORLD } from '../../shared/host-wire.ts';
import { PageGone } from '../contents.ts';
import { Emitter } from '../events.ts';
import type { Session } from '../session.ts';
import type {
  Point,
  Rect,
  ShellWindowOptions,
  SmallWindow,
  SmallWindowOptions,
  Window,
  WindowEvents,
  Windows,
} from '../window.ts';
import type { PageChannels } from './channels.ts';
import type { Connection, Fields } from './connection.ts';
import type { Guests } from './guests.ts';
import type { Page } from './page.ts';
import type { Target } from './page-link.ts';
import type { PageWindowOptions } from './page-window.ts';
import type { Pages } from './pages.ts';
import { connectSmall, placeOver } from './small-window.ts';

const MOST_TRIES = 3;
const LOOK_MS = 2000;

export type Launch = {
  /** Path within the app. */
  path: string;
  /** Sent to the page while it is paused before its first script. */
  prepare(send: (method: string, params?: Fields) => void): void;
};
export type PreparePage = (
  options: PageWindowOptions & { session: Session },
  frame: Page,
) => {
  launch: Launch;
  page: Promise<Page>;
  wished: Guests['wished'];
};
/** Opens a window of the app and answers its page, still loading. */
export type Launcher = (launch: Launch) => Promise<Target>;

export class EngineWindow extends Emitter<WindowEvents> implements Window {
  readonly id: number;
  readonly kind: 'shell' | 'small';
  /** The page that fills the desktop's window. */
  readonly frame: Page;
  /** The page that the window is about: the same, unless it shows a web page. */
  contents: Page;
  destroyed = false;
  visible = false;
  focused = false;
  minimized = false;
  maximized = false;
  fullscreen = false;
  bounds: Rect;
  normalBounds: Rect;
  contentBounds: Rect;
  #place: { connection: Connection; windowId: number } | null = null;
  /** What was asked for before the engine showed the window. */
  readonly #wanted: Fields[] = [];

  constructor(id: number, kind: 'shell' | 'small', bounds: Rect, makePage: (window: Window) => Page) {
    super();
    this.id = id;
    this.kind = kind;
    this.bounds = this.normalBounds = this.contentBounds = bounds;
    this.frame = this.contents = makePage(this);
  }

  /** The engine shows the window. */
  async placed(connection: Connection, targetId: string, wanted: Partial<Rect>): Promise<void> {
    const { windowId } = await connection.send('Browser.getWindowForTarget', { targetId });
    this.#place = { connection, windowId };
    await this.#set({ left: wanted.x, top: wanted.y, width: wanted.width, height: wanted.height });
    for (const bounds of this.#wanted.splice(0)) await this.#set(bounds);
    await this.refresh();
  }

  /** The state to come back to when the engine opens the window again. */
  remember(): void {
    this.#place = null;
    const state = this.fullscreen ? 'fullscreen' : this.maximized ? 'maximized' : this.minimized ? 'minimized' : '';
    this.fullscreen = this.maximized = this.minimized = false;
    if (state) this.#wanted.push({ windowState: state });
  }

  /** Reads position and state anew, and tells what changed. */
  async refresh(): Promise<void> {
    if (!this.#place) return;
    const { bounds } = await this.#place.connection.send('Browser.getWindowBounds', { windowId: this.#place.windowId });
    const before = {
      ...this.bounds,
      minimized: this.minimized,
      maximized: this.maximized,
      fullscreen: this.fullscreen,
    };
    this.minimized = bounds.windowState === 'minimized';
    this.maximized = bounds.windowState === 'maximized';
    this.fullscreen = bounds.windowState === 'fullscreen';
    this.bounds = {
      x: bounds.left ?? this.bounds.x,
      y: bounds.top ?? this.bounds.y,
      width: bounds.width ?? this.bounds.width,
      height: bounds.height ?? this.bounds.height,
    };
    this.contentBounds = this.bounds;
    if (bounds.windowState === 'normal') this.normalBounds = this.bounds;
    if (this.bounds.x !== before.x || this.bounds.y !== before.y) this.emit('move');
    if (this.bounds.width !== before.width || this.bounds.height !== before.height) this.emit('resize');
    if (this.minimized !== before.minimized) this.emit(this.minimized ? 'minimize' : 'restore');
    if (this.maximized !== before.maximized) this.emit(this.maximized ? 'maximize' : 'unmaximize');
    if (this.fullscreen !== before.fullscreen) this.emit(this.fullscreen ? 'enter-full-screen' : 'leave-full-screen');
  }

  async #set(bounds: Fields): Promise<void> {
    if (!this.#place) return;
    const { connection, windowId } = this.#place;
    await connection.send('Browser.setWindowBounds', {
      windowId,
      bounds: Object.fromEntries(Object.entries(bounds).filter(([, value]) => value !== undefined)),
    });
  }

  #change(bounds: Fields): void {
    if (!this.#place) return void this.#wanted.push(bounds);
    void this.#set(bounds)
      .then(() => this.refresh())
      .catch(() => {}); // the window was closed meanwhile
  }

  show({ activate = true } = {}): void {
    this.visible = true;
    if (this.minimized) this.restore();
    if (activate) this.focus();
    this.emit('show');
  }

  hide(): void {
    this.visible = false;
    this.minimize();
    this.emit('hide');
  }

  focus(): void {
    const { target } = this.frame;
    if (target) void target.connection.send('Target.activateTarget', { targetId: target.targetId });
  }

  minimize(): void {
    this.#change({ windowState: 'minimized' });
  }
  restore(): void {
    this.#change({ windowState: 'normal' });
  }
  maximize(): void {
    this.#change({ windowState: 'maximized' });
  }
  unmaximize(): void {
    this.#change({ windowState: 'normal' });
  }
  setFullscreen(on: boolean): void {
    this.#change({ windowState: on ? 'fullscreen' : 'normal' });
  }
  setBounds(bounds: Partial<Rect>): void {
    this.#change({ left: bounds.x, top: bounds.y, width: bounds.width, height: bounds.height });
  }
  /** Also while the engine is still opening it. */
  close(): void {
    if (this.frame.target) this.frame.close();
    else queueMicrotask(() => this.frame.destroy());
  }

  /** The page is gone, and with it the window. */
  gone(): void {
    if (this.destroyed) return;
    this.emit('close');
    this.destroyed = true;
    this.focused = this.visible = false;
    this.emit('closed');
  }
}

export class EngineWindows
  extends Emitter<{ opened: [Window]; 'focus-changed': [Window | null]; 'all-closed': [] }>
  implements Windows
{
  readonly #pages: Pages;
  readonly #launch: Launcher;
  readonly #channels: PageChannels;
  readonly #smallSession: Page['session'];
  readonly #prepareShell: (options: ShellWindowOptions) => Launch;
  readonly #prepareSmall: (options: SmallWindowOptions) => Launch;
  readonly #preparePage: PreparePage;
  readonly #windows = new Set<EngineWindow>();
  /** How shell windows and those with a page of their own are opened, also after the engine came back. */
  readonly #openers = new WeakMap<EngineWindow, (bounds: Partial<Rect>) => Promise<void>>();
  #lastId = 0;

  constructor(
    pages: Pages,
    channels: PageChannels,
    launch: Launcher,
    {
      smallSession,
      prepareShell,
      prepareSmall,
      preparePage,
    }: {
      smallSession: Page['session'];
      prepareShell: (options: ShellWindowOptions) => Launch;
      prepareSmall: (options: SmallWindowOptions) => Launch;
      preparePage: PreparePage;
    },
  ) {
    super();
    this.#channels = channels;
    this.#smallSession = smallSession;
    this.#prepareSmall = prepareSmall;
    this.#preparePage = preparePage;
    this.#pages = pages;
    this.#launch = launch;
    this.#prepareShell = prepareShell;
    channels.listen(
      WINDOW_CHANNEL,
      'chrome',
      ({ contents }) => void (contents.window as EngineWindow).refresh().catch(() => {}),
    );
  }

  openShell(options: ShellWindowOptions): Window {
    const { width, height, x = 0, y = 0 } = options.bounds;
    const window = new EngineWindow(++this.#lastId, 'shell', { x, y, width, height }, (own) =>
      this.#pages.create({ kind: 'chrome', session: options.session as Page['session'], window: own }),
    );
    this.#add(window);
    const launch = this.#prepareShell(options);
    const open = (bounds: Partial<Rect>) => this.#open(window, launch, bounds);
    this.#openers.set(window, open);
    // Storage in memory ends with its last page, and a private window without tabs is still the same session.
    if (!options.session.persistent) window.contents.on('stop-loading', () => void this.#keepStorage(window));
    void open(options.bounds);
    return window;
  }

  async #keepStorage(window: EngineWindow): Promise<void> {
    const page = await this.#pages.createHidden({ session: window.contents.session }).catch(() => null); // closed meanwhile
    if (window.destroyed) page?.close();
    else window.once('closed', () => page?.close());
  }

  /** Windows that can be opened again stay what they are, without a page for now; everything else went with the engine. */
  engineDied(): void {
    for (const page of this.#pages.all()) {
      const window = page.window as EngineWindow | null;
      if (window && page === window.frame && this.#openers.has(window)) page.detach();
      else page.destroy();
    }
    this.#pages.engineDied();
  }

  /** The engine is back: so are the windows, where they were. Their pages load as after a reload. */
  reopen(): void {
    for (const window of this.#windows) {
      const open = this.#openers.get(window);
      if (!open) continue;
      window.remember();
      void open(window.normalBounds).catch(() => {}); // closed meanwhile
    }
  }

  async #open(window: EngineWindow, launch: Launch, bounds: Partial<Rect>): Promise<void> {
    const target = await this.#launch(launch).catch((error: Error) => {
      // With the engine gone the window waits for the next one; anything else ends it, so that nobody waits in vain.
      if (this.#openers.has(window) && /engine/i.test(error.message)) return null;
      console.error('[windows] a window could not be opened:', error.message);
      window.frame.destroy();
      return null;
    });
    if (!target) return;
    if (window.destroyed) return void target.connection.send('Target.closeTarget', { targetId: target.targetId });
    this.#pages.attach(window.frame, target);
    target.connection.listen(target.sessionId, (method, params) =>
      this.#pages.event(window.frame, target.connection, target.sessionId, method, params),
    );
    this.#watchStart(window, target, () => {
      launch.prepare((method, params = {}) => void target.connection.send(method, params, target.sessionId));
      window.frame.reload();
    });
    await window.placed(target.connection, target.targetId, bounds).catch(() => {}); // closed or gone with the engine meanwhile
  }

  /**
   * On a busy machine Chromium 156 now and then forgets what a new window was told before its first document. If it was to tell
   * us of the document, it does not even do that.
   */
  #watchStart({ frame }: EngineWindow, { connection, sessionId, targetId }: Target, startAgain: () => void): void {
    const send = (method: string, params: Fields) => connection.send(method, params, sessionId);
    let tries = 0;
    let looking = false; // a page that hangs answers late
    const look = async () => {
      if (looking) return;
      looking = true;
      // Asked directly: the page itself waits for a document that it may never hear of. Before its own it has a blank one.
      const [host, state] = await send('Page.createIsolatedWorld', { frameId: targetId, worldName: HOST_WORLD })
        .then(({ executionContextId }) =>
          send('Runtime.evaluate', {
            contextId: executionContextId,
            expression: "[typeof quibHost, location.href === 'about:blank' ? 'loading' : document.readyState]",
            returnByValue: true,
          }),
        )
        .then(
          ({ result }) => result.value,
          () => [],
        );
      looking = false;
      const isGone = frame.destroyed || frame.target?.sessionId !== sessionId;
      if (!isGone && (!state || state === 'loading')) return;
      if (isGone || (host !== 'undefined' && frame.url) || ++tries > MOST_TRIES) {
        clearInterval(timer);
        return stop();
      }
      console.warn('[windows] a window came up empty and is loaded again');
      startAgain();
    };
    const timer = setInterval(look, LOOK_MS);
    const stop = frame.on('dom-ready', look);
  }

  #add(window: EngineWindow): void {
    this.#windows.add(window);
    window.frame.once('destroyed', () => window.gone());
    window.once('closed', () => {
      this.#windows.delete(window);
      if (this.#windows.size === 0) this.emit('all-closed');
    });
    this.emit('opened', window);
  }

  /** The engine was about to open an address outside of our windows. */
  strayed(url: string, opener: Page | null): void {
    const shells = [...this.#windows].filter(({ kind }) => kind === 'shell');
    const window = shells.find((one) => one === opener?.window) ?? shells.find((one) => one.focused) ?? shells.at(-1);
    window?.emit('open-url', url);
  }

  /** The focus came to a page or left it. It leaves one before it reaches the next, so a window's blur waits a moment. */
  focusMoved(page: Page): void {
    const window = page.window as EngineWindow | null;
    if (!window) return;
    const update = () => {
      const focused = this.#pages.all().some((one) => one.window === window && one.focused);
      if (focused === window.focused || window.destroyed) return;
      window.focused = focused;
      window.emit(focused ? 'focus' : 'blur');
      this.emit('focus-changed', this.focused());
    };
    if (page.focused) update();
    else setTimeout(update, 80);
  }

  /** Resolves when the page shows its content. */
  async openSmall(options: SmallWindowOptions): Promise<SmallWindow> {
    const { parent } = options;
    const window = new EngineWindow(
      ++this.#lastId,
      'small',
      placeOver(parent?.bounds ?? { x: 0, y: 0, width: 0, height: 0 }, options),
      (own) => this.#pages.create({ kind: 'small', session: this.#smallSession, window: own }),
    );
    const small = connectSmall(window, parent, this.#channels);
    this.#add(window);
    const shown = Promise.race([
      new Promise((resolve) => {
        window.contents.once('dom-ready', () => resolve(true));
      }),
      new Promise((resolve) => {
        window.once('closed', () => resolve(false));
      }),
    ]);
    await this.#open(
      window,
      this.#prepareSmall(options),
      parent ? window.bounds : { width: options.width, height: options.height },
    );
    if (!(await shown)) throw new PageGone('The window was closed while it opened.');
    if (!parent) await this.#center(window, options);
    return small;
  }

  /** Resolves when the engine has the page, which still loads. */
  async openPage(options: PageWindowOptions & { session: Session }): Promise<Window> {
    const session = options.session as Page['session'];
    const window = new EngineWindow(
      ++this.#lastId,
      'small',
      { x: 0, y: 0, width: options.width, height: options.height },
      (own) => this.#pages.create({ kind: 'small', session, window: own }),
    );
    const small = connectSmall(window, null, this.#channels);
    this.#add(window);
    let wished: Guests['wished'] | null = null;
    small.onMessage((channel, ...wish) => {
      if (channel === 'new-window') wished?.(...(wish as Parameters<Guests['wished']>));
    });
    const open = async (bounds: Partial<Rect>) => {
      const { launch, page, ...rest } = this.#preparePage(options, window.frame);
      wished = rest.wished;
      await this.#open(window, launch, bounds);
      window.contents = await page;
    };
    await open({ width: options.width, height: options.height });
    this.#openers.set(window, open); // from now on somebody has it, and keeps it when the engine ends
    await this.#center(window, options);
    return window;
  }

  /** A window out of sight, for pages that nobody sees while no other window is open. It counts as none. */
  async openKeeper(): Promise<EngineWindow> {
    const options = { title: '', body: '', width: 200, height: 100 };
    const window = new EngineWindow(++this.#lastId, 'small', { x: 0, y: 0, ...options }, (own) =>
      this.#pages.create({ kind: 'small', session: this.#smallSession, window: own }),
    );
    window.frame.once('destroyed', () => window.gone());
    window.hide();
    const ready = new Promise((resolve) => {
      window.frame.once('dom-ready', () => resolve(null));
      window.once('closed', () => resolve(null));
    });
    await this.#open(window, this.#prepareSmall(options), options);
    await ready;
    return window;
  }

  async #center(window: EngineWindow, size: { width: number; height: number }): Promise<void> {
    const [x, y, width, height] = (await window.frame.run(
      '[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]',
    )) as [number, number, number, number];
    window.setBounds(placeOver({ x, y, width, height }, size));
  }

  all(): Window[] {
    return [...this.#windows];
  }
  focused(): Window | null {
    return [...this.#windows].find((window) => window.focused) ?? null;
  }
  ofContents(id: number): Window | null {
    return this.#pages.byId(id)?.window ?? null;
  }
  async cursor(): Promise<Point | null> {
    return null;
  }
}
