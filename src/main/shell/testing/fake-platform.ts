/** A desktop without an engine: windows open at once, pages record what they are sent, cookies live in memory. */
import {
  Emitter,
  type Contents,
  type Cookie,
  type Display,
  type Platform,
  type Sender,
  type Session,
  type ShellWindowOptions,
  type Window,
} from '../../../platform/index.ts';

/**
 * A page that is its own event source: tests emit engine events on it, and the code under test
 * hears them. `sent` and `url` are writable so that a test can drain the record or move the page
 * without a navigation.
 */
export type FakeContents = Contents &
  Emitter<Record<string, unknown[]>> & {
    /**
     * Each entry is the channel followed by its arguments, in sending order. The fake never
     * shortens the list; a reader that wants only news has to splice it.
     */
    sent: [string, ...unknown[]][];
    url: string;
    /** Whether the page is let go to an address. */
    mayGo(url: string): boolean;
  };
/**
 * Keeps the options it was opened with, because `guest` takes the session for its pages from
 * there.
 */
export type FakeWindow = Window &
  Emitter<Record<string, unknown[]>> & { contents: FakeContents; options: ShellWindowOptions };

export const DISPLAY: Display = {
  id: 1,
  bounds: { x: 0, y: 0, width: 1920, height: 1080 },
  workArea: { x: 0, y: 0, width: 1920, height: 1080 },
  scale: 1,
  primary: true,
};

export type FakePlatform = Platform & {
  /**
   * Closed windows stay in this list, in opening order. Window ids are its length plus one, so
   * removing an entry would give two windows the same id.
   */
  opened: FakeWindow[];
  displayList: Display[];
  /** Index of the button that the next message boxes choose. */
  answer: number;
  boxes: unknown[];
  /** Calls a channel as the page of this window does. */
  invoke(window: Window, channel: string, ...args: unknown[]): Promise<unknown>;
  guest(window: Window, url?: string): FakeContents;
};

/**
 * Each call has its own windows, pages, handlers and sessions, so two shells in one test share
 * nothing but the `DISPLAY` object.
 */
export function fakePlatform(): FakePlatform {
  const windows = new Emitter<Record<string, unknown[]>>();
  const registry = new Emitter<Record<string, unknown[]>>();
  const pages = new Map<number, FakeContents>();
  const handlers = new Map<string, (sender: Sender, ...args: unknown[]) => unknown>();
  const sessions = new Map<string, Session>();
  const theme = Object.assign(new Emitter<Record<string, unknown[]>>(), { dark: false, source: 'system' });
  let lastId = 0;

  // Makes chrome and guest pages alike, with ids from one counter. A page stays registered after
  // its window closes, so `contents.all()` also returns destroyed ones and callers have to check
  // the flag.
  const page = (kind: Contents['kind'], session: Session, window: Window | null, url = ''): FakeContents => {
    const made = Object.assign(new Emitter<Record<string, unknown[]>>(), {
      id: ++lastId,
      kind,
      session,
      window,
      url,
      destroyed: false,
      shown: true,
      sent: [] as [string, ...unknown[]][],
      // The clone keeps the record as it was at sending, even if the sender changes the object
      // later. Like a real message channel, it throws on values that cannot be copied, such as
      // functions.
      send(channel: string, ...args: unknown[]) {
        made.sent.push([channel, ...structuredClone(args)]);
      },
      // Never settles, since no page is there to run the script. A test whose code awaits the
      // result has to mock this.
      run: () => new Promise(() => {}),
      call: () => new Promise(() => {}),
      insertStyle: async () => () => {},
      setZoom() {},
      setOpenPolicy() {},
      // Keeps the guard so that tests can question it directly; `mayGo` exists only once a guard
      // has been set.
      setNavigationGuard(judge: FakeContents['mayGo']) {
        (made as unknown as FakeContents).mayGo = judge;
      },
    }) as unknown as FakeContents;
    pages.set(made.id, made);
    return made;
  };

  const platform = {
    opened: [] as FakeWindow[],
    displayList: [DISPLAY],
    answer: 0,
    boxes: [] as unknown[],
    theme,
    secrets: {
      available: true,
      // Flipping the bits twice restores them: 0x61 becomes 0x9e, then 0x61 again. Sealed bytes
      // thus differ from the text without needing a key.
      encrypt: (text: string) => Buffer.from(text).map((byte) => byte ^ 0xff),
      decrypt: (sealed: Uint8Array) => Buffer.from(sealed.map((byte) => byte ^ 0xff)).toString(),
    },
    system: {},
    clipboard: {
      text: '',
      async writeText(text: string) {
        this.text = text;
      },
    },
    displays: Object.assign(new Emitter(), { all: () => platform.displayList }),
    dialogs: {
      // The choice is read after the wait, so a test can still set `answer` once the box has been
      // recorded.
      async messageBox(box: unknown) {
        platform.boxes.push(box);
        await new Promise(setImmediate); // nobody answers at once
        return platform.answer;
      },
    },
    sessions: {
      // The same partition gives the same session for the platform's lifetime, so cookies and
      // replaced methods outlast the windows that use it.
      of(partition: string) {
        let session = sessions.get(partition);
        if (!session) sessions.set(partition, (session = fakeSession(partition)));
        return session;
      },
      get default() {
        return this.of('');
      },
      filterRequests: () => () => {},
    },
    contents: Object.assign(registry, { byId: (id: number) => pages.get(id) ?? null, all: () => [...pages.values()] }),
    channels: {
      // A second handler throws, which exposes double registration. The returned function frees
      // the channel again.
      handle(channel: string, _access: unknown, answer: (sender: Sender, ...args: unknown[]) => unknown) {
        if (handlers.has(channel)) throw new Error(`${channel} has a handler`);
        handlers.set(channel, answer);
        return () => void handlers.delete(channel);
      },
      listen: () => () => {},
    },
    windows: Object.assign(windows, {
      openShell(options: ShellWindowOptions): FakeWindow {
        // A position missing from the options becomes 0, 0; a given one wins because it is spread
        // last.
        const bounds = { x: 0, y: 0, ...options.bounds };
        const win = Object.assign(new Emitter<Record<string, unknown[]>>(), {
          id: platform.opened.length + 1,
          kind: 'shell',
          options,
          bounds,
          normalBounds: bounds,
          contentBounds: bounds,
          destroyed: false,
          visible: false,
          focused: false,
          minimized: false,
          maximized: false,
          fullscreen: false,
          show() {
            win.visible = true;
          },
          // Only emits the event. `focused` stays as it was, so a test that depends on the flag
          // sets it itself.
          focus() {
            win.emit('focus');
          },
          restore() {
            win.minimized = false;
          },
          minimize() {
            win.minimized = true;
          },
          maximize() {
            win.maximized = true;
          },
          unmaximize() {
            win.maximized = false;
          },
          setFullscreen(on: boolean) {
            win.fullscreen = on;
          },
          // Parts that are not given keep their values. `normalBounds` and `contentBounds` stay as
          // they were at opening, and no event follows.
          setBounds(next: object) {
            win.bounds = { ...win.bounds, ...next };
          },
          // Closing takes effect in a microtask, so callers have to await before they look. Two
          // calls in the same turn both queue one, and the inner check lets only the first emit.
          close() {
            if (win.destroyed) return;
            queueMicrotask(() => {
              if (win.destroyed) return;
              // Listeners of 'close' can still read the window; by 'closed' both it and its page
              // are marked destroyed.
              win.emit('close');
              win.destroyed = true;
              (win.contents as { destroyed: boolean }).destroyed = true;
              win.emit('closed');
            });
          },
        }) as unknown as { -readonly [Key in keyof FakeWindow]: FakeWindow[Key] };
        win.contents = page('chrome', options.session, win as Window, 'isolated-app://app/chrome.html');
        platform.opened.push(win as FakeWindow);
        return win as FakeWindow;
      },
      all: () => platform.opened.filter((win) => !win.destroyed),
      cursor: async () => null,
    }),
    // A channel without a handler resolves to undefined, and a handler that throws becomes a
    // rejection.
    async invoke(window: Window, channel: string, ...args: unknown[]) {
      const { contents } = window;
      return handlers.get(channel)?.({ contents, frame: { url: contents.url, origin: '', top: true } }, ...args);
    },
    guest(window: Window, url = 'https://site.test/') {
      const made = page('guest', (window as FakeWindow).options.session, window, url);
      // The page is registered first, so a listener can already find it by its id.
      registry.emit('attached', made);
      return made;
    },
  };
  return platform as unknown as FakePlatform;
}

function fakeSession(partition: string): Session {
  const jar: Cookie[] = [];
  // A missing name or address matches any cookie. Hosts must be equal: a cookie of quibnet.test is
  // not found for notes.quibnet.test.
  const matches = (cookie: Cookie, { url, name }: { url?: string; name?: string }) =>
    (!name || cookie.name === name) && (!url || new URL(url).hostname === cookie.domain);
  const cookies = Object.assign(new Emitter<Record<string, unknown[]>>(), {
    get: async (filter: { url?: string; name?: string }) => jar.filter((cookie) => matches(cookie, filter)),
    // Replaces a cookie of the same name and host. The jar is up to date before the events:
    // setting `auth_token` twice leaves one cookie, and the second call reports a removal, then an
    // addition.
    async set({ url, ...cookie }: { url: string; name: string; value: string }) {
      const index = jar.findIndex((one) => matches(one, { url, name: cookie.name }));
      const [old] = index < 0 ? [] : jar.splice(index, 1);
      jar.push({
        domain: new URL(url).hostname,
        path: '/',
        secure: true,
        httpOnly: false,
        sameSite: 'unspecified',
        ...cookie,
      });
      if (old) cookies.emit('changed', { cookie: old, removed: true, cause: 'overwrite' });
      cookies.emit('changed', { cookie: jar.at(-1), removed: false, cause: 'explicit' });
    },
    async remove(url: string, name: string) {
      const index = jar.findIndex((cookie) => matches(cookie, { url, name }));
      if (index >= 0) cookies.emit('changed', { cookie: jar.splice(index, 1)[0], removed: true, cause: 'explicit' });
    },
    // Refills the same array, because the other methods hold on to it. No change events are sent.
    async clear(fits: (cookie: Cookie) => boolean) {
      jar.splice(0, jar.length, ...jar.filter((cookie) => !fits(cookie)));
    },
  });
  const unused = {
    onPermissionRequest() {},
    onPermissionCheck() {},
    onDisplayMedia() {},
    onCertificateError() {},
    onLogin() {},
    onDownload: () => () => {},
    filterRequests: () => () => {},
  };
  return {
    ...unused,
    partition,
    persistent: !partition || partition.startsWith('persist:'),
    cookies,
    // Stays empty even when pages use the session, so code that walks a session's pages, such as
    // `tellApps`, reaches none.
    contents: () => [],
    clearStorage: async () => void jar.splice(0),
    forget: async () => void jar.splice(0),
  } as unknown as Session;
}
