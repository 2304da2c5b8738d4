/** Runs menu actions and roles by their names, for the macOS menu bar and for pages that may ask for them. */
import { type Contents, isPageGone, type Platform, type Window } from '../../platform/index.ts';
import type { Toast } from '../../shared/records.ts';
import type { Shell } from '../shell/context.ts';
import { closeWindow } from '../windows/leaving.ts';
import type { Launch } from './launch.ts';
import { percentToLevel, stepLevelDown, stepLevelUp, levelToPercent } from '../zoom/zoom-steps.ts';

/** Work of other capabilities that the menu starts. An empty slot is answered with a notice. */
export type MenuHandlers = {
  checkForUpdates?: () => void;
  openHttpCacheSettings?: () => void;
  setPassphrase?: () => void;
  recoverPassphrase?: () => void;
  destroyKey?: () => void;
};

/** Sent to the focused chrome page as they are. */
const PAGE_ACTIONS: Record<string, string> = {
  'view.openInspector': 'toggleInspector',
  'view.openTaskManager': 'toggleTaskManager',
  'view.toggleSidebar': 'toggleSidebar',
  'view.quickOpen': 'quickOpen',
  'file.newProject': 'newProject',
  'file.newProjectTab': 'newProjectTab',
  'file.closeProject': 'closeProject',
  'view.toggleTerminal': 'toggleTerminal',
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
    const identity = () => this.#shell.windows.identityOf(source) ?? {};
    const window = this.#focused();
    const actions: Record<string, () => unknown> = {
      'file.newWindow': () => this.#launch.openNewBrowserShell(identity()),
      'file.newPrivateWindow': () => this.#launch.openPrivateBrowserShell(identity().profileId),
      'file.openProfile': () => this.sendToFocused('vantle:state', { ui: { quibMenu: true } }),
      'file.reopenClosedWindow': () => this.sendToFocused('vantle:run-command', 'reopen-closed-window'),
      'file.closeWindow': () => window && void closeWindow(this.#shell, window),
      'file.openProject': () => this.#openProject(),
      'view.httpCacheSize': () => this.#start('openHttpCacheSettings'),
      'view.toggleFullScreen': () => window?.setFullscreen(!window.fullscreen),
      'view.zoomIn': () => this.applyZoomStep('up'),
      'view.zoomOut': () => this.applyZoomStep('down'),
      'view.resetZoom': () => this.applyZoomReset(),
      'help.sendFeedback': () => this.#shell.windows.activeBrowser()?.showFeedback(),
      'help.checkForUpdates': () => this.triggerCheckForUpdates(),
      'security.setPassphrase': () => this.#start('setPassphrase'),
      'security.recoverPassphrase': () => this.#start('recoverPassphrase'),
      'security.destroyKey': () => this.#start('destroyKey'),
      ...Object.fromEntries(
        Object.entries(PAGE_ACTIONS).map(([action, name]) => [action, () => this.sendToFocused('menu-action', name)]),
      ),
    };
    run(actions, id, 'action id');
  }

  runMenuRole(role: string): void {
    const window = this.#focused();
    if (!window) return;
    const roles: Record<string, () => unknown> = {
      reload: () => window.contents.reload(),
      toggleDevTools: () => window.contents.openDevTools(),
      resetZoom: () => this.applyZoomReset(),
      zoomIn: () => this.applyZoomStep('up'),
      zoomOut: () => this.applyZoomStep('down'),
      togglefullscreen: () => window.setFullscreen(!window.fullscreen),
      minimize: () => window.minimize(),
      zoom: () => (window.maximized ? window.unmaximize() : window.maximize()),
      ...Object.fromEntries(EDIT_ROLES.map((edit) => [edit, () => window.contents.edit(edit)])),
    };
    run(roles, role, 'role');
  }

  sendToFocused(channel: string, ...args: unknown[]): void {
    this.#focused()?.contents.send(channel, ...args);
  }

  triggerCheckForUpdates(): void {
    this.#start('checkForUpdates');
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

  #start(name: keyof MenuHandlers): void {
    const handler = this.handlers[name];
    if (handler) handler();
    else
      this.sendToFocused('vantle:toast', {
        id: 'menu',
        kind: 'info',
        title: 'Not available yet',
        lifetime: 'auto',
      } satisfies Toast);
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

function run(table: Record<string, () => unknown>, name: string, kind: string): void {
  const action = Object.hasOwn(table, name) ? table[name] : undefined;
  if (!action) console.warn(`[menu] unknown menu ${kind}:`, name);
  void (async () => action?.())().catch((error) => {
    if (!isPageGone(error)) console.error(`[menu] ${name}:`, error);
  });
}
