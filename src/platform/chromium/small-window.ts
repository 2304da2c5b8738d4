/** What small windows have beyond others: a title row, markup from the main process, messages to it, and a parent that waits. */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { HOST_WORLD } from '../../shared/host-wire.ts';
import type { TimedKey } from '../../shared/page-key.ts';
import { SMALL_WINDOW } from '../../shared/page-scripts.ts';
import { PRESSED_ABOVE, WINDOW_HELD } from '../../shared/guest-wire.ts';
import type { Point, Rect, SmallWindow, SmallWindowOptions, Window } from '../window.ts';
import { BLANK_PAGE } from './app-server.ts';
import type { PageChannels } from './channels.ts';
import { CAN_BRING_OUT } from './head-start.ts';
import type { EngineWindow } from './engine-window.ts';
import type { ScriptText } from './page-scripts.ts';
import type { Launch } from './windows.ts';

/** The page includes its content each time it loads, since reloads can't be reliably prevented. */
export function prepareSmall(
  { title, body, style = '', script = '', manner = 'holds', awaitedBy, mayClose }: SmallWindowOptions,
  theme: 'light' | 'dark',
  scriptText: ScriptText,
): Launch {
  const content = {
    title,
    body,
    style: `${fonts()}\n${baseStyle()}\n${style}`,
    theme,
    manner,
    isAwaited: Boolean(awaitedBy),
    asksToClose: mayClose !== undefined,
  };
  // Wrapped in a function so that the script can access nothing of ours but these two names.
  const source = `${scriptText('small-window', content)}((send, on) => {\n${script}\n});`;
  return {
    path: BLANK_PAGE,
    prepare(send) {
      send('Page.enable');
      send('Emulation.setDefaultBackgroundColorOverride', {
        color: theme === 'dark' ? { r: 21, g: 19, b: 24 } : { r: 255, g: 255, b: 255 },
      });
      send('Page.addScriptToEvaluateOnNewDocument', { worldName: HOST_WORLD, source });
    },
  };
}

/** `opened`: how many windows there have been. */
export function connectSmall(
  window: EngineWindow,
  { parent, manner = 'holds', signal, mayClose }: Pick<SmallWindowOptions, 'parent' | 'manner' | 'signal' | 'mayClose'>,
  channels: PageChannels,
  opened: () => number,
  typed = (_key: TimedKey): void => {},
): SmallWindow {
  const listeners = new Set<(channel: string, ...args: unknown[]) => void>();
  let early: [string, ...unknown[]][] | null = []; // messages sent before the opener could add a listener
  let isAsking = false;
  const closeForUser = async () => {
    if (isAsking) return;
    isAsking = true;
    const may = mayClose && (await mayClose().catch((error) => console.warn('[window]', error))); // a failure must not keep it open
    isAsking = false;
    if (may !== false) window.close();
  };
  window.on('close-refused', () => void closeForUser()); // by the desktop
  // The engine identifies the sender, so no other page, not even of the same origin, can impersonate this window.
  const off = channels.listen(
    SMALL_WINDOW,
    ({ contents, frame }) => contents === window.frame && frame.top,
    (_sender, channel, ...args) => {
      if (channel === 'close-window') return void closeForUser();
      if (channel === 'pressed')
        return void (parent as EngineWindow | undefined)?.frame.send(PRESSED_ABOVE, CAN_BRING_OUT ? args[0] : null);
      if (channel === 'typed') {
        typed(args[0] as TimedKey);
        return window.emit('typed', args[0] as TimedKey);
      }
      early?.push([String(channel), ...args]);
      for (const listener of [...listeners]) listener(String(channel), ...args);
    },
  );
  const release = parent ? stand(window, parent, channels, manner, opened) : () => {};
  const closeWindow = window.close.bind(window);
  const close = () => {
    release();
    closeWindow();
  };
  signal?.addEventListener('abort', close);
  window.once('closed', () => {
    signal?.removeEventListener('abort', close);
    off();
    release();
  });
  return Object.assign(window, {
    close,
    onMessage(listener: (channel: string, ...args: unknown[]) => void) {
      listeners.add(listener);
      for (const message of early ?? []) listener(...message);
      early = null;
      return () => void listeners.delete(listener);
    },
    send: (channel: string, ...args: unknown[]) => window.frame.send(SMALL_WINDOW, channel, ...args),
  });
}

/** Slightly above the center, where people look. */
export function placeOver(area: Rect, { width, height }: { width: number; height: number }): Rect {
  return {
    x: Math.round(area.x + (area.width - width) / 2),
    y: Math.round(area.y + Math.max(0, (area.height - height) * 0.4)),
    width,
    height,
  };
}

const ASIDE = 24;
/** Room for a notification below it. */
const BELOW = 150;
/**
 * At the right, where it covers little of a page still in use, and neither the page's own questions at the top nor the newest notification.
 * It is always on screen, even if the window is not.
 */
export function placeAside(area: Rect, screen: Rect, { width, height }: { width: number; height: number }): Rect {
  const [x, y] = [area.x + area.width - width - ASIDE, area.y + Math.max(ASIDE, area.height - height - BELOW)];
  return { ...keepOnScreen({ x, y, width: width + ASIDE, height: height + ASIDE }, screen), width, height };
}

export function keepOnScreen({ x, y, width, height }: Rect, screen: Rect): Point {
  const within = (wanted: number, start: number, room: number) => Math.max(start, Math.min(wanted, start + room));
  return { x: within(x, screen.x, screen.width - width), y: within(y, screen.y, screen.height - height) };
}

/** Ties a dialog to its parent until it is answered. Returns the function that releases it. */
function stand(
  window: EngineWindow,
  parent: Window,
  channels: PageChannels,
  manner: NonNullable<SmallWindowOptions['manner']>,
  opened: () => number,
): () => void {
  using ends = new DisposableStack();
  let lostKeyboard = Number.NEGATIVE_INFINITY;
  ends.defer(window.on('blur', () => (lostKeyboard = performance.now())));
  ends.defer(parent.on('closed', () => window.close()));
  // If the user has switched to another program, don't take the focus back from it.
  const hasKeyboard = () => window.focused || parent.focused || performance.now() - lostKeyboard < FOCUS_MS;
  ends.defer(() => {
    if (!parent.destroyed && (manner === 'holds' || hasKeyboard())) giveFocus(parent, opened);
  });
  if (manner === 'holds') ends.use(hold(parent as EngineWindow, window, channels));
  const all = ends.move();
  return () => all.dispose();
}

const holders = new WeakMap<Window, number>();

/** Covers the parent with an overlay. Clicking or typing there, or returning to the window, brings the dialog to the front. */
function hold(parent: EngineWindow, window: EngineWindow, channels: PageChannels): DisposableStack {
  const ends = new DisposableStack();
  const cover = () => parent.frame.send(WINDOW_HELD, (holders.get(parent) ?? 0) > 0);
  const count = (change: 1 | -1) => {
    holders.set(parent, (holders.get(parent) ?? 0) + change);
    if (!parent.destroyed) void cover();
  };
  count(1);
  ends.defer(() => count(-1));
  ends.defer(parent.frame.on('dom-ready', cover)); // the frame was reloaded, without the cover
  ends.defer(parent.on('focus', () => window.focus()));
  ends.defer(
    channels.listen(
      WINDOW_HELD,
      ({ contents }) => contents === parent.frame,
      () => void bringBack(window),
    ),
  );
  return ends;
}

/** The user may have minimized the window, which the engine does not report. */
async function bringBack(window: EngineWindow): Promise<void> {
  await window.refresh().catch(() => {}); // just closed
  if (window.destroyed) return;
  if (window.minimized) window.restore();
  window.focus();
}

const FOCUS_MS = 250;

/**
 * If the desktop closes the dialog, the engine (156) does not notice that the parent has the focus, and sends it no keys. The answer may
 * have opened another window, which must stay in front.
 */
function giveFocus(parent: Window, opened: () => number): void {
  parent.focus();
  const before = opened();
  const look = () => {
    const { target } = (parent as EngineWindow).frame;
    if (target && !parent.focused && !holders.get(parent) && opened() === before)
      void target.connection.send('Page.bringToFront', {}, target.sessionId);
  };
  setTimeout(look, FOCUS_MS).unref();
}

const baseStyle = () => readFileSync(new URL('./small-window.css', import.meta.url), 'utf8');

let fontStyle = '';
function fonts(): string {
  const { resolve } = createRequire(import.meta.url);
  fontStyle ||= [400, 500]
    .flatMap((weight) =>
      [
        ['latin', 'U+0000-024F, U+2000-22FF'],
        ['latin-ext', 'U+0100-02BA, U+1E00-1E9F, U+1EF2-1EFF, U+20A0-20C0'],
      ].map(([subset, range]) => {
        const file = readFileSync(
          resolve(`@fontsource/ibm-plex-mono/files/ibm-plex-mono-${subset}-${weight}-normal.woff2`),
        );
        return `@font-face { font-family: "IBM Plex Mono"; font-weight: ${weight}; unicode-range: ${range}; src: url(data:font/woff2;base64,${file.toString('base64')}); }`;
      }),
    )
    .join('\n');
  return fontStyle;
}
