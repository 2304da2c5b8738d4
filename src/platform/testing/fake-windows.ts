/** Windows that are there at once, and pages without a document: they tell loads in their order and record what they are sent. */
import type {
  Contents,
  ContentsEvents,
  ContentsKind,
  ContentsRegistry,
  OpenRequest,
  OpenVerdict,
} from '../contents.ts';
import { PageGone } from '../errors.ts';
import { Emitter, type Unlisten } from '../events.ts';
import type { Session } from '../session.ts';
import type { Rect, ShellWindowOptions, Window, WindowEvents, Windows } from '../window.ts';
import { cannot, cannotYet, sent } from './fake.ts';
import type { FakeSession } from './fake-session.ts';

export class FakeContents extends Emitter<ContentsEvents> implements Contents {
  readonly id: number;
  readonly kind: ContentsKind;
  readonly session: FakeSession;
  readonly window: FakeWindow | null;
  readonly opener = null;
  tabId: string | null = null;
  url: string;
  wanted: string;
  title = '';
  posted = false;
  touched = false;
  pressed = false;
  loading = false;
  audible = false;
  focused = false;
  shown = true;
  resting = false;
  destroyed = false;
  canGoBack = false;
  canGoForward = false;
  /** The messages sent to it so far. */
  sent: [channel: string, ...args: unknown[]][] = [];
  /** Whether the page may navigate to an address. */
  mayGo: (url: string) => boolean = () => true;
  /** What happens to a window that the page wants to open. */
  mayOpen: (request: OpenRequest) => OpenVerdict = () => 'popup';
  readonly #left = Promise.withResolvers<never>();
  readonly #closing = new AbortController();
  readonly closed: AbortSignal = this.#closing.signal;

  constructor(id: number, kind: ContentsKind, session: FakeSession, window: FakeWindow | null, url = '') {
    super();
    this.id = id;
    this.kind = kind;
    this.session = session;
    this.window = window;
    this.url = this.wanted = url;
    this.#left.promise.catch(() => {});
    session.pages.add(this);
  }

  noteWork(): void {
    this.touched = true;
  }

  async load(url: string): Promise<void> {
    this.wanted = url;
    const load = { url, mainFrame: true, sameDocument: false };
    await null; // nothing happens synchronously
    if (this.destroyed) return;
    this.loading = true;
    this.emit('start-loading');
    this.emit('navigation-start', { ...load, byPage: false });
    this.url = url;
    this.emit('committed', load);
    this.emit('dom-ready');
    this.emit('finished-load');
    this.loading = false;
    this.emit('stop-loading');
  }

  close(): void {
    queueMicrotask(() => this.destroy());
  }
  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.session.pages.delete(this);
    this.#left.reject(new PageGone('The page went away.'));
    this.emit('destroyed');
    this.#closing.abort();
  }

  async send(channel: string, ...args: unknown[]): Promise<boolean> {
    if (!this.destroyed) this.sent.push([channel, ...sent(args)]);
    return !this.destroyed;
  }

  sendToPage = this.send;
  takePress = () => true;
  documentUrls = () => [this.url];
  sendToOrigin(origin: string, channel: string, ...args: unknown[]): void {
    if (URL.parse(this.url)?.origin === origin) void this.send(channel, ...args);
  }
  sendApart(): void {}

  /** Scripts never finish, since there is no document. */
  run(): Promise<never> {
    return this.#left.promise;
  }
  call(): Promise<never> {
    return this.#left.promise;
  }
  async currentUrl(): Promise<string> {
    return this.url;
  }
  emptyStorage(): void {}
  async insertStyle(): Promise<Unlisten> {
    return () => {};
  }
  setNavigationGuard(judge: ((url: string, redirect: boolean) => boolean) | null): void {
    this.mayGo = (url) => judge?.(url, false) ?? true;
  }
  setOpenPolicy(judge: (request: OpenRequest) => OpenVerdict): void {
    this.mayOpen = judge;
  }
  setZoom(): void {}
  setMuted(): void {}
  show(): void {}
  async pid(): Promise<number> {
    return 0;
  }
  reload = cannot('load a page again');
  interrupt = cannot('end a script');
  halt = cannotYet('end a script');
  isPaused = async () => false;
  framesMind = async () => false;
  back = cannot('go back');
  forward = cannot('go forward');
  undo = cannot('go back');
  download = cannot('download');
  downloadFile = cannot('downloadFile');
  edit = cannotYet('edit');
  insertText = cannotYet('type');
  click = cannotYet('click');
  ask = () => null;
  capture = cannotYet('draw');
  loaded = cannotYet('load files');
  print = cannotYet('print');
  consoleLines = cannotYet('tell its console');
  openDevTools = cannotYet('show developer tools');
  inspect = cannotYet('inspect pages');
}

export class FakeWindow extends Emitter<WindowEvents> implements Window {
  readonly id: number;
  readonly kind = 'shell';
  readonly options: ShellWindowOptions;
  readonly contents: FakeContents;
  bounds: Rect;
  normalBounds: Rect;
  closing = false;
  destroyed = false;
  visible = false;
  focused = false;
  minimized = false;
  maximized = false;
  fullscreen = false;

  constructor(id: number, options: ShellWindowOptions, page: (window: FakeWindow) => FakeContents) {
    super();
    this.id = id;
    this.options = options;
    this.bounds = this.normalBounds = { x: 0, y: 0, ...options.bounds };
    this.contents = page(this);
    this.contents.once('destroyed', () => {
      this.emit('close');
      this.destroyed = true;
      this.focused = this.visible = false;
      this.emit('closed');
    });
  }

  get contentBounds(): Rect {
    return this.bounds;
  }

  show({ activate = true } = {}): void {
    this.visible = true;
    if (activate) this.focus();
    this.emit('show');
  }
  hide(): void {
    this.visible = false;
    this.emit('hide');
  }
  focus(): void {
    this.focused = true;
    this.emit('focus');
  }
  minimize(): void {
    this.#become('minimized', true, 'minimize');
  }
  restore(): void {
    this.#become('minimized', false, 'restore');
  }
  maximize(): void {
    this.#become('maximized', true, 'maximize');
  }
  unmaximize(): void {
    this.#become('maximized', false, 'unmaximize');
  }
  setFullscreen(on: boolean): void {
    this.#become('fullscreen', on, on ? 'enter-full-screen' : 'leave-full-screen');
  }
  setBounds(bounds: Partial<Rect>): void {
    queueMicrotask(() => {
      if (this.destroyed) return;
      this.bounds = this.normalBounds = { ...this.bounds, ...bounds };
      this.emit('resize');
    });
  }
  close(): void {
    this.closing = true;
    this.contents.close();
  }

  /** The desktop takes a moment, and reports nothing if the state is unchanged. */
  #become(state: 'minimized' | 'maximized' | 'fullscreen', on: boolean, event: keyof WindowEvents & StateEvent): void {
    queueMicrotask(() => {
      if (this.destroyed || this[state] === on) return;
      this[state] = on;
      this.emit(event);
    });
  }
}
type StateEvent = 'minimize' | 'restore' | 'maximize' | 'unmaximize' | 'enter-full-screen' | 'leave-full-screen';

export class FakeWindows
  extends Emitter<{ opened: [Window]; 'focus-changed': [Window | null]; 'all-closed': [] }>
  implements Windows
{
  /** All windows ever opened. */
  readonly opened: FakeWindow[] = [];
  readonly #pages: FakePages;

  constructor(pages: FakePages) {
    super();
    this.#pages = pages;
  }

  openShell(options: ShellWindowOptions): FakeWindow {
    const window = new FakeWindow(this.opened.length + 1, options, (own) =>
      this.#pages.add('chrome', options.session as FakeSession, own, 'isolated-app://app/chrome.html'),
    );
    this.opened.push(window);
    window.once('closed', () => {
      if (this.all().length === 0) this.emit('all-closed');
    });
    this.emit('opened', window);
    return window;
  }
  openSmall = cannotYet('open a small window');
  openPage = cannotYet('open a page in a window of its own');

  all(): FakeWindow[] {
    return this.opened.filter(({ destroyed }) => !destroyed);
  }
  focused(): FakeWindow | null {
    return this.all().find(({ focused }) => focused) ?? null;
  }
  untilPause(): null {
    return null;
  }
  ofContents(id: number): FakeWindow | null {
    return this.#pages.byId(id)?.window ?? null;
  }
  async cursor(): Promise<null> {
    return null;
  }
}

export class FakePages extends Emitter<{ created: [Contents]; attached: [Contents] }> implements ContentsRegistry {
  readonly #pages = new Map<number, FakeContents>();
  #lastId = 0;

  add(kind: ContentsKind, session: FakeSession, window: FakeWindow | null, url?: string): FakeContents {
    const page = new FakeContents(++this.#lastId, kind, session, window, url);
    this.#pages.set(page.id, page);
    page.once('destroyed', () => this.#pages.delete(page.id));
    window?.once('closed', () => page.destroy());
    this.emit('created', page);
    this.emit('attached', page);
    return page;
  }
  async createHidden({ session, url }: { session: Session; url?: string }): Promise<FakeContents> {
    const page = this.add('hidden', session as FakeSession, null);
    if (url) void page.load(url);
    return page;
  }
  createOver = cannot('lay a page over another one');
  byId(id: number): FakeContents | null {
    return this.#pages.get(id) ?? null;
  }
  all(): FakeContents[] {
    return [...this.#pages.values()];
  }
}
