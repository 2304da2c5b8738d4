/** One shell window from its creation until it is gone. */
import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import type { Window } from '../../platform/index.ts';
import { BRIDGE_HANDSHAKE_CHANNEL } from '../../shared/bridge/bridge-port-protocol.ts';
import { beginsText } from '../../shared/page-key.ts';
import type { FirstPage } from '../../shared/records.ts';
import { WINDOW_COLOR } from '../../shared/window-color.ts';
import { ulog } from '../base/ulog.ts';
import { DEFAULT_LOCAL_ID, type Identity } from '../identities/index.ts';
import type { Shell, ShellOpenOptions, ShellWindowContext } from './context.ts';
import { firstLoad } from './first-load.ts';
import { resolveOwnedGuest } from './gate.ts';
import { isLayoutRestoring, saveLayoutSoon } from './layouts.ts';
import { perWindow } from './kept.ts';
import { firstPage } from './ready.ts';
import { whenClosed, whenClosing } from './teardown.ts';
import { tell } from './tell.ts';
import {
  bringIntoSight,
  currentDisplays,
  restorableBounds,
  sanitizeWindowViewState,
  type WinState,
} from './window-state.ts';

export const DEFAULT_SIZE = { width: 1280, height: 820 };
const CASCADE = 28;
/** How long a desktop may take to place a window. */
const SETTLE_MS = 500;

export type NewWindow = {
  options: ShellOpenOptions;
  identity: Identity;
  isIdentityPrimary: boolean;
  requested: WinState | null;
  opened(context: ShellWindowContext): void;
  gone(context: ShellWindowContext): void;
};

export function openShellWindow(shell: Shell, init: NewWindow): ShellWindowContext {
  const { platform, state, windows } = shell;
  const saved = restorableBounds(init.requested, platform.displays);
  const win = openWindow(shell, init, saved, () => firstPage(context));
  const context = createContext(shell, win, init);
  const { disposables } = context;
  init.opened(context);

  if (saved) context.opening = saved;
  state.shellWin = win;
  disposables.defer(windows.register(win, init.identity));
  if (saved?.maximized) win.maximize();

  followLayout(context);
  followFocus(context);
  followNavigationKeys(context);
  shell.eachCapability((capability) => capability.windowOpened?.(context));

  const { contents } = win;
  let crashed = false;
  contents.on('gone', ({ reason }) => {
    crashed = reason !== 'clean-exit';
    context.pageLeft();
  });
  if (!context.isPrivate) contents.on('console', ({ text }) => ulog('chrome-renderer', text));
  contents.on('failed-load', ({ mainFrame, description }) => {
    if (mainFrame) console.error(`[chrome] shell loadFile failed: ${description}`);
  });
  // Until the new document says "ready", messages would be lost.
  contents.on('committed', ({ mainFrame, sameDocument }) => {
    if (mainFrame && !sameDocument) context.pageLeft();
  });
  let loaded = false;
  contents.on('finished-load', () => {
    if (win.destroyed) return;
    crashed = false;
    contents.send(BRIDGE_HANDSHAKE_CHANNEL);
    if (loaded) return;
    loaded = true;
    context.opening = undefined;
    firstLoad(context);
  });
  win.on('close', () => whenClosing(context, crashed));
  win.on('closed', () => {
    whenClosed(context);
    init.gone(context);
  });
  firstPage(context); // reads its files while the engine starts, because the window's page will wait for the answer
  return context;
}

function openWindow(
  { platform, state, env }: Shell,
  { identity, isIdentityPrimary, options }: NewWindow,
  saved: WinState | null,
  first: () => FirstPage | undefined,
): Window {
  const { width, height, x, y } = saved ?? { ...DEFAULT_SIZE, x: undefined, y: undefined };
  const isDefaultPrimary = isIdentityPrimary && identity.kind === 'default';
  const beside = !isDefaultPrimary && state.shellWin && !state.shellWin.destroyed ? state.shellWin.bounds : null;
  const position =
    x !== undefined && y !== undefined ? { x, y } : beside ? { x: beside.x + CASCADE, y: beside.y + CASCADE } : {};
  const quiet = options.quiet === true || options.behind === true;
  return platform.windows.openShell({
    session: identity.session,
    identity: identity.mark,
    bounds: { width, height, ...position },
    background: () => (platform.theme.dark ? WINDOW_COLOR.dark : WINDOW_COLOR.light),
    maxLive: env.QUIB_MAX_LIVE_TABS ?? '',
    quiet,
    unseen: !quiet && !platform.windows.focused(), // otherwise, what is typed now would be for the window below
    first,
  });
}

function createContext(
  shell: Shell,
  win: Window,
  { options, identity, isIdentityPrimary, requested }: NewWindow,
): ShellWindowContext {
  const { platform } = shell;
  const savedView = sanitizeWindowViewState(requested?.view);
  const context: ShellWindowContext = {
    shell,
    win,
    id: requested?.id ?? randomUUID(),
    isPrivate: identity.kind === 'private',
    isIdentityPrimary,
    shellContentsId: win.contents.id,
    opts: { ...options },
    identity,
    localId: identity.kind === 'profile' ? identity.id : DEFAULT_LOCAL_ID,
    savedView,
    view: savedView,
    visibleTabIds: options.restoredVisibleTabIds ?? (savedView.activeTabId ? [savedView.activeTabId] : []),
    contentSession: identity.session,
    disposables: new DisposableStack(),
    identityLayoutRestoring: () => isLayoutRestoring(shell, identity.id),
    shellUrl: () => (win.destroyed ? '' : win.contents.url),
    ownedGuest(rawId, command) {
      const found = resolveOwnedGuest(rawId, win, platform.contents);
      if (found.ok) return found.guest;
      if (found.reason === 'not-owned') {
        ulog(
          'chrome',
          `refused ${command} for a guest this window does not own`,
          { event: 'vantle-guest-not-owned', command },
          'warn',
        );
      }
      return null;
    },
    ...sendsTo(win, options.quiet === true),
  };
  return context;
}

/** The chrome page's messages, queued while it loads. */
function sendsTo(win: Window, isQuiet: boolean): Pick<ShellWindowContext, 'send' | 'pageReady' | 'pageLeft'> {
  let waiting: (() => void)[] | null = [];
  /** Messages that were sent but may never arrive, because the page may be crashing. */
  const underway = new Set<() => void>();
  let takesKeyboard = isQuiet;
  return {
    send(channel, ...payload) {
      const send = () => {
        underway.add(send);
        void tell(win, channel, ...payload).then((isHeard) => isHeard && underway.delete(send));
      };
      if (waiting) waiting.push(send);
      else send();
    },
    pageReady() {
      const due = waiting ?? [];
      waiting = null;
      for (const send of due) send();
      if (takesKeyboard) win.focus();
      takesKeyboard = false;
    },
    pageLeft() {
      waiting = [...underway, ...(waiting ?? [])];
      underway.clear();
    },
  };
}

function followLayout(context: ShellWindowContext): void {
  const { win, shell } = context;
  // Its display may have been unplugged meanwhile, and some desktops put the window back there.
  for (const event of ['restore', 'unmaximize', 'leave-full-screen'] as const)
    win.on(event, async () => {
      await delay(SETTLE_MS, null, { ref: false });
      if (shell.env.QUIB_BACKGROUND_LAUNCH !== '1') bringIntoSight(win, currentDisplays(shell.platform.displays));
    });
  for (const event of ['resize', 'move', 'maximize', 'unmaximize'] as const)
    win.on(event, () => saveLayoutSoon(context));
  for (const event of ['enter-full-screen', 'leave-full-screen'] as const) {
    win.on(event, () => {
      if (win.destroyed) return;
      const on = event === 'enter-full-screen';
      context.view = { ...context.view, fullscreen: on };
      saveLayoutSoon(context);
      tell(win, 'window-fullscreen-changed', on);
    });
  }
}

function followFocus(context: ShellWindowContext): void {
  const { shell, win } = context;
  const changed = (focused: boolean) =>
    shell.eachCapability((capability) => capability.focusChanged?.(context, focused));
  const cameToFront = () => {
    shell.state.shellWin = win;
    shell.windows.setActive(win);
    changed(true);
  };
  win.on('focus', () => {
    const { restoredInFront: first } = shell.state;
    // Windows restored behind the first one also report the focus once they give it to their page (seen in 156).
    if (!first?.focused || first === win || first.destroyed) return cameToFront();
    for (const event of ['blur', 'closed'] as const)
      first.once(event, () => {
        if (win.focused && !win.destroyed) cameToFront();
      });
  });
  win.on('blur', () => changed(false));
}

/** A window opened from this one by keyboard. This one forwards the keys typed for it until it has focus. */
const nextWindow = perWindow<{ win: Window; isTyped?: true; hasCome?: true } | null>(() => null);
export function sendTypedTo(context: ShellWindowContext, win: Window): void {
  const next: ReturnType<typeof nextWindow.of> = { win };
  nextWindow.set(context, next);
  win.once('focus', () => {
    next.hasCome = true;
  });
}

function followNavigationKeys(context: ShellWindowContext): void {
  const { shell, win, send } = context;
  const stay = () => nextWindow.set(context, null);
  // The page also reports that it was touched, but on another route, which may be slower than the key.
  win.on('app-command', (command, { touched }, time) => {
    stay();
    send('vantle:run-command', command, touched, time);
  });
  win.on('focus', () => {
    const next = nextWindow.of(context);
    if (next && !next.hasCome) return; // focus only moves between this window's own pages, late on a busy machine
    if (next) void win.contents.send('quib:keep-keys', Date.now()); // from now on, keys are meant for this window again
    stay();
  });
  win.on('typed', (typed) => {
    const next = nextWindow.of(context);
    const other = next && shell.contextOf(next.win);
    if (!other) return send('vantle:typed', typed);
    // As in a new tab, text typed right after opening a window is an address.
    if (!next.isTyped && !beginsText(typed.key)) return;
    if (!next.isTyped) other.send('vantle:run-command', 'focus-omni', false);
    next.isTyped = true;
    other.send('vantle:typed', typed);
  });
  win.on('typed-all', () => {
    send('vantle:typed-all');
    const next = nextWindow.of(context);
    if (next?.isTyped) shell.contextOf(next.win)?.send('vantle:typed-all');
  });
  win.on('open-url', (url) => send('vantle:new-tab', { url, background: false }));
}
