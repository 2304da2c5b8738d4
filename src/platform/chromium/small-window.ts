/** What small windows have beyond others: a title row, markup from the main process, messages to it, and a parent that waits. */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { HOST_WORLD } from '../../shared/host-wire.ts';
import { SMALL_WINDOW } from '../../shared/page-scripts.ts';
import type { Rect, SmallWindow, SmallWindowOptions, Window } from '../window.ts';
import { BLANK_PAGE } from './app-server.ts';
import type { PageChannels } from './channels.ts';
import type { EngineWindow } from './engine-window.ts';
import type { ScriptText } from './page-scripts.ts';
import type { Launch } from './windows.ts';

/** The page comes with its content each time that it loads, since a reload cannot be prevented for certain. */
export function prepareSmall(
  { title, body, style = '', script = '' }: SmallWindowOptions,
  theme: 'light' | 'dark',
  scriptText: ScriptText,
): Launch {
  const content = { title, body, style: `${fonts()}\n${baseStyle()}\n${style}`, theme };
  // As a function of its own, so that the two names are all the script sees of us.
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

export function connectSmall(
  window: EngineWindow,
  parent: Window | null | undefined,
  channels: PageChannels,
): SmallWindow {
  const listeners = new Set<(channel: string, ...args: unknown[]) => void>();
  let early: [string, ...unknown[]][] | null = []; // said before the opener had a chance to listen
  // The sender is known from the engine: no other page, of the same origin or not, can speak for this window.
  const off = channels.listen(
    SMALL_WINDOW,
    ({ contents, frame }) => contents === window.frame && frame.top,
    (_sender, channel, ...args) => {
      if (channel === 'close-window') return window.close();
      early?.push([String(channel), ...args]);
      for (const listener of [...listeners]) listener(String(channel), ...args);
    },
  );
  const release = parent ? holdParent(parent, window) : () => {};
  const close = window.close.bind(window);
  window.once('closed', () => {
    off();
    release();
  });
  return Object.assign(window, {
    close() {
      release();
      close();
    },
    onMessage(listener: (channel: string, ...args: unknown[]) => void) {
      listeners.add(listener);
      for (const message of early ?? []) listener(...message);
      early = null;
      return () => void listeners.delete(listener);
    },
    send: (channel: string, ...args: unknown[]) => window.frame.send(SMALL_WINDOW, channel, ...args),
  });
}

/** A little above the middle, where people look. */
export function placeOver(area: Rect, { width, height }: { width: number; height: number }): Rect {
  return {
    x: Math.round(area.x + (area.width - width) / 2),
    y: Math.round(area.y + Math.max(0, (area.height - height) * 0.4)),
    width,
    height,
  };
}

const holders = new WeakMap<Window, number>();

/** While a question is open its parent takes no input, with all its guests, and hands on the focus. */
function holdParent(parent: Window, window: Window): () => void {
  const hold = (change: 1 | -1) => {
    const count = (holders.get(parent) ?? 0) + change;
    holders.set(parent, count);
    const target = (parent as EngineWindow).frame.target;
    void target?.connection.send('Input.setIgnoreInputEvents', { ignore: count > 0 }, target.sessionId);
  };
  hold(1);
  const ends = [parent.on('focus', () => window.focus()), parent.on('closed', () => window.close())];
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    for (const end of ends) end();
    if (parent.destroyed) return;
    hold(-1);
    giveFocus(parent);
  };
}

const FOCUS_MS = 250;

/** When the desktop has closed the question, the engine (156) does not note that the parent got the focus, and gives it no key. */
function giveFocus(parent: Window): void {
  parent.focus();
  const look = () => {
    const { target } = (parent as EngineWindow).frame;
    if (target && !parent.focused && !holders.get(parent))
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
