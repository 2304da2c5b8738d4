/** One desktop window: its place and state as the engine has them, and what can be done with it. */
import { setTimeout as delay } from 'node:timers/promises';
import { Emitter } from '../events.ts';
import type { Rect, Window, WindowEvents } from '../window.ts';
import { type Connection, type Fields, StillMinimized } from './connection.ts';
import type { Page } from './page.ts';

const SETTLE_MS = 1000;
const LOOK_MS = 10;
/** How long a busy desktop may take to show a window. */
const SHOWN_MS = 20_000;
/** The engine allows a browser window to be so small that nothing in it can be used. */
const SMALLEST = { width: 400, height: 300 };
/** After a longer pause, the user has finished resizing. */
const RESIZED_MS = 500;

export class EngineWindow extends Emitter<WindowEvents> implements Window {
  readonly id: number;
  readonly kind: 'shell' | 'small';
  /** The page that fills the native window. */
  readonly frame: Page;
  /** The page that the window is about: the same one, unless the window shows a web page. */
  contents: Page;
  destroyed = false;
  visible = false;
  closing = false;
  /** What the engine needs before the window closes. Null if it can close at once. */
  beforeClose: () => Promise<void> | null = () => null;
  focused = false;
  /** When the mouse wheel was last known to be turning. */
  wheelAt = Number.NEGATIVE_INFINITY;
  minimized = false;
  maximized = false;
  fullscreen = false;
  bounds: Rect;
  normalBounds: Rect;
  contentBounds: Rect;
  #place: { connection: Connection; windowId: number } | null = null;
  /** States and positions requested before the engine showed the window. */
  readonly #wanted: Fields[] = [];
  /** States that the engine refused because the desktop had not shown the window yet. */
  readonly #refused: Fields[] = [];
  /** Position and size as requested, whatever the actual ones are. */
  #own: Rect;
  #growth: NodeJS.Timeout | undefined;
  /** Where a hidden browser window belongs that nobody has maximized yet. */
  #hiddenPlace: Partial<Rect> | null = null;

  constructor(id: number, kind: 'shell' | 'small', bounds: Rect, makePage: (window: Window) => Page) {
    super();
    this.id = id;
    this.kind = kind;
    this.bounds = this.normalBounds = this.contentBounds = this.#own = bounds;
    this.frame = this.contents = makePage(this);
  }

  /** The engine has shown the window. */
  async placed(connection: Connection, targetId: string, wanted: Partial<Rect>, hidden?: Partial<Rect>): Promise<void> {
    const { windowId, bounds } = await connection.send('Browser.getWindowForTarget', { targetId });
    this.#place = { connection, windowId };
    if (hidden && this.kind === 'shell' && !this.visible) {
      if (!this.#wanted.some(({ windowState }) => windowState === 'maximized')) this.#hiddenPlace = hidden;
      return this.refresh(); // the rest would bring it into sight
    }
    const hasPlace = Object.keys(wanted).length > 0;
    // The engine opens a window in the state and place of the last one. A dialog would keep its width, and a maximized window its display.
    const isMaximized = bounds.windowState === 'maximized';
    const isInPlace =
      isMaximized &&
      this.#wanted.some(({ windowState }) => windowState === 'maximized') &&
      isMostlyOn(rectOf(bounds, this.bounds), this.bounds);
    if (isMaximized && !isInPlace && (hasPlace || this.kind === 'small')) await this.#leaveMaximized();
    // Only if there is a position: even empty bounds would make the engine restore a minimized window.
    if (hasPlace && !isInPlace) {
      await this.#set({ left: wanted.x, top: wanted.y, width: wanted.width, height: wanted.height });
      this.normalBounds = { ...this.normalBounds, ...wanted }; // it may be maximized before anyone looks
    }
    for (const bounds of this.#wanted.splice(0)) await this.#set(bounds);
    await this.refresh();
  }

  /** Saves the state to restore when the engine opens the window again. */
  remember(): void {
    this.#place = null;
    const state = this.fullscreen ? 'fullscreen' : this.maximized ? 'maximized' : this.minimized ? 'minimized' : '';
    this.fullscreen = this.maximized = this.minimized = false;
    if (state) this.#wanted.push({ windowState: state });
  }

  /** Rereads position and state, and reports what changed. */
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
    this.bounds = rectOf(bounds, this.bounds);
    this.contentBounds = this.bounds;
    if (bounds.windowState === 'normal') this.normalBounds = this.bounds;
    clearTimeout(this.#growth);
    if (bounds.windowState === 'normal' && this.kind === 'shell') this.#keepUsable();
    if (this.bounds.x !== before.x || this.bounds.y !== before.y) this.emit('move');
    if (this.bounds.width !== before.width || this.bounds.height !== before.height) this.emit('resize');
    if (this.minimized !== before.minimized) this.emit(this.minimized ? 'minimize' : 'restore');
    if (this.maximized !== before.maximized) this.emit(this.maximized ? 'maximize' : 'unmaximize');
    if (this.fullscreen !== before.fullscreen) this.emit(this.fullscreen ? 'enter-full-screen' : 'leave-full-screen');
    if (this.minimized) return;
    const place = this.#hiddenPlace;
    this.#hiddenPlace = null;
    if (place && this.maximized) void this.shrink(place).catch(() => {}); // closed meanwhile
    const refused = this.#refused.splice(0);
    if (!this.fullscreen) for (const bounds of refused) this.#change(bounds);
  }

  #keepUsable(): void {
    const width = Math.max(this.bounds.width, SMALLEST.width);
    const height = Math.max(this.bounds.height, SMALLEST.height);
    if (width === this.bounds.width && height === this.bounds.height) return;
    this.#growth = setTimeout(() => void this.#set({ width, height }).catch(() => {}), RESIZED_MS); // closed meanwhile
  }

  async #set(bounds: Fields): Promise<void> {
    if (!this.#place) return;
    const { connection, windowId } = this.#place;
    await connection.send('Browser.setWindowBounds', {
      windowId,
      bounds: Object.fromEntries(Object.entries(bounds).filter(([, value]) => value !== undefined)),
    });
  }

  /** The engine ignores where a window should be until the desktop has said that it is no longer maximized. */
  async #leaveMaximized(): Promise<void> {
    await this.#set({ windowState: 'normal' });
    for (const end = performance.now() + SETTLE_MS; performance.now() < end; await delay(LOOK_MS)) {
      await this.refresh();
      if (!this.maximized) return;
    }
  }

  #change(bounds: Fields): void {
    if (!this.#place) return void this.#wanted.push(bounds);
    void this.#set(bounds)
      .catch((error) => {
        if (!(error instanceof StillMinimized)) throw error;
        if (this.#refused.push(bounds) === 1) void this.#awaitDesktop().catch(() => {}); // the window was closed meanwhile
      })
      .then(() => this.refresh())
      .catch(() => {}); // the window was closed meanwhile
  }

  /** No event reports that a busy desktop has shown the window at last. */
  async #awaitDesktop(): Promise<void> {
    for (const end = performance.now() + SHOWN_MS; performance.now() < end; await delay(LOOK_MS)) {
      await this.refresh();
      if (!this.#place || this.#refused.length === 0) return;
    }
  }

  show({ activate = true } = {}): void {
    this.visible = true;
    if (this.minimized) this.restore();
    if (activate) this.focus();
    for (const bounds of this.#wanted.splice(0)) this.#change(bounds);
    this.emit('show');
  }

  /**
   * Restores the size of a window that was opened hidden when the last one was maximized, perhaps before a crash. The engine opened it in the
   * same state, and learns its real state from the desktop only when the window is shown.
   */
  async shrink(place: Partial<Rect> | null): Promise<void> {
    for (const end = performance.now() + SETTLE_MS; performance.now() < end; await delay(LOOK_MS)) {
      await this.refresh();
      if (!this.minimized && (this.maximized || this.bounds.width > this.#own.width)) break;
    }
    await this.#set({ windowState: 'normal' });
    for (let asked: Rect | null = null; asked !== this.#own; ) {
      asked = this.#own; // meanwhile its page may ask for another height
      const { x, y, width, height } = { ...asked, ...place };
      await this.#set({ left: x, top: y, width, height });
    }
    await this.refresh();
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
    this.#hiddenPlace = null;
    this.#change({ windowState: 'maximized' });
  }
  unmaximize(): void {
    this.#change({ windowState: 'normal' });
  }
  setFullscreen(on: boolean): void {
    this.#change({ windowState: on ? 'fullscreen' : 'normal' });
  }
  setBounds(bounds: Partial<Rect>): void {
    this.#own = { ...this.#own, ...bounds };
    this.#change({ left: bounds.x, top: bounds.y, width: bounds.width, height: bounds.height });
    if (this.kind === 'small' && bounds.height !== undefined) void this.#insist(this.#own).catch(() => {}); // closed meanwhile
  }
  /** The engine drops a size requested while the desktop is still showing the window, and reports no error. */
  async #insist(asked: Rect): Promise<void> {
    for (const end = performance.now() + SETTLE_MS; performance.now() < end; ) {
      await delay(LOOK_MS);
      if (asked !== this.#own) return;
      await this.refresh();
      if (this.bounds.height === asked.height) return;
      await this.#set({ height: asked.height });
    }
  }
  /** Closes the window, even while the engine is still opening it. */
  close(): void {
    this.closing = true;
    const ready = this.frame.target && this.beforeClose();
    if (ready) void ready.finally(() => this.frame.close());
    else if (this.frame.target) this.frame.close();
    else queueMicrotask(() => this.frame.destroy());
  }

  /** Called when the page, and thus the window, is gone. */
  gone(): void {
    if (this.destroyed) return;
    this.emit('close');
    clearTimeout(this.#growth);
    this.destroyed = true;
    this.focused = this.visible = false;
    this.emit('closed');
  }
}

export const isMostlyOn = (screen: Rect, { x, y, width, height }: Rect): boolean => {
  const [right, down] = [x + width / 2 - screen.x, y + height / 2 - screen.y];
  return right >= 0 && right < screen.width && down >= 0 && down < screen.height;
};

const rectOf = ({ left, top, width, height }: Fields, before: Rect): Rect => ({
  x: left ?? before.x,
  y: top ?? before.y,
  width: width ?? before.width,
  height: height ?? before.height,
});
