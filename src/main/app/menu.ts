/** Runs menu actions and roles by their names, for the macOS menu bar and for pages that may ask for them. */
import type { Contents, Platform, Window } from '../../platform/index.ts';
import type { Shell } from '../shell/context.ts';
import type { Launch } from './launch.ts';
import { percentToLevel, stepLevelDown, stepLevelUp, levelToPercent } from './zoom-steps.ts';

/** Work of other capabilities that the menu starts; each slot is empty until its owner fills it. */
export type MenuHandlers = {
  checkForUpdates?: () => void;
  openHttpCacheSettings?: () => void;
  setPassphrase?: () => void;
  recoverPassphrase?: () => void;
  destroyKey?: () => void;
};

/** Sent to the focused chrome page as they are. */
const PAGE_ACTIONS: Record<string, string> = {
  'view.openInspector': 'toggleInspector', 'view.openTaskManager': 'toggleTaskManager', 'view.toggleSidebar': 'toggleSidebar',
  'view.quickOpen': 'quickOpen', 'file.newProject': 'newProject', 'file.newProjectTab': 'newProjectTab',
  'file.closeProject': 'closeProject', 'view.toggleTerminal': 'toggleTerminal',
};
const EDIT_ROLES = ['undo', 'redo', 'cut', 'copy', 'paste', 'selectAll'] as const;

export class Menu {
  readonly handlers: MenuHandlers = {};
  readonly #platform: Platform;
  readonly #shell: Shell;
  readonly #launch: Launch;
  /** The engine keeps the zoom but does not tell it. */
  readonly #levels = new WeakMap<Contents, number>();

  constructor(platform: Platform, shell: Shell, launch: Launch) {
    this.#platform = platform;
    this.#shell = shell;
    this.#launch = launch;
  }

  /** No window given: the focused one. Null: none, as for a click that belongs to no window. */
  runMenuAction(id: string, source: Window | null = this.#focused()): void {
    const focused = this.#focused();
    const action = PAGE_ACTIONS[id];
    if (action) return this.sendToFocused('menu-action', action);
    switch (id) {
      case 'file.newWindow': return this.#launch.openNewBrowserShell(this.#shell.windows.identityOf(source) ?? {});
      case 'file.newPrivateWindow': return this.#launch.openPrivateBrowserShell(this.#shell.windows.identityOf(source)?.profileId);
      case 'file.openProfile': return this.sendToFocused('vantle:state', { ui: { quibMenu: true } });
      case 'file.reopenClosedWindow': return this.sendToFocused('vantle:run-command', 'reopen-closed-window');
      case 'file.closeWindow': return focused?.close();
      case 'file.openProject': return void this.#openProject();
      case 'view.httpCacheSize': return this.handlers.openHttpCacheSettings?.();
      case 'view.toggleFullScreen': return focused?.setFullscreen(!focused.fullscreen);
      case 'view.zoomIn': return this.applyZoomStep('up');
      case 'view.zoomOut': return this.applyZoomStep('down');
      case 'view.resetZoom': return this.applyZoomReset();
      case 'help.sendFeedback': return void this.#shell.windows.activeBrowser()?.showFeedback().catch((error) => console.error('[menu] feedback:', error));
      case 'help.checkForUpdates': return this.triggerCheckForUpdates();
      case 'security.setPassphrase': return this.handlers.setPassphrase?.();
      case 'security.recoverPassphrase': return this.handlers.recoverPassphrase?.();
      case 'security.destroyKey': return this.handlers.destroyKey?.();
      default: console.warn('[menu] unknown menu action id:', id);
    }
  }

  runMenuRole(role: string): void {
    const win = this.#focused();
    if (!win) return;
    const edit = EDIT_ROLES.find((name) => name === role);
    if (edit) return void win.contents.edit(edit).catch(() => {}); // the page went away
    switch (role) {
      case 'reload': return win.contents.reload();
      case 'toggleDevTools': return void win.contents.openDevTools().catch((error) => console.warn('[menu] developer tools:', error));
      case 'resetZoom': return this.applyZoomReset();
      case 'zoomIn': return this.applyZoomStep('up');
      case 'zoomOut': return this.applyZoomStep('down');
      case 'togglefullscreen': return win.setFullscreen(!win.fullscreen);
      case 'minimize': return win.minimize();
      case 'zoom': return win.maximized ? win.unmaximize() : win.maximize();
      default: console.warn('[menu] unknown menu role:', role);
    }
  }

  sendToFocused(channel: string, ...args: unknown[]): void {
    this.#focused()?.contents.send(channel, ...args);
  }

  triggerCheckForUpdates(): void {
    this.handlers.checkForUpdates?.();
  }

  applyZoomStep(direction: 'up' | 'down'): void {
    const level = this.zoomLevel(this.#focused());
    this.setZoomLevel(this.#focused(), direction === 'up' ? stepLevelUp(level) : stepLevelDown(level));
  }

  applyZoomReset(): void {
    this.setZoomLevel(this.#focused(), percentToLevel(100));
  }

  /** Zoom of the window's own page, not of the pages shown in it. */
  zoomLevel(win: Window | null): number {
    return (win && this.#levels.get(win.contents)) || 0;
  }

  setZoomLevel(win: Window | null, level: number): void {
    if (!win || win.destroyed) return;
    this.#levels.set(win.contents, level);
    win.contents.setZoom(levelToPercent(level) / 100);
    win.contents.send('zoom-level-changed', level);
  }

  #focused(): Window | null {
    const win = this.#platform.windows.focused();
    return win && !win.destroyed ? win : null;
  }

  async #openProject(): Promise<void> {
    const win = this.#focused();
    if (!win) return;
    const path = await this.#platform.dialogs.openFile({ title: 'Open Project', folder: true, parent: win });
    if (path && !win.destroyed) win.contents.send('project-opened', { path });
  }
}
