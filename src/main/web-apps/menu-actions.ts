/** What an app's own menu can ask of the browser, by the names of an application menu: actions of its window, and roles of its page. */
import type { Contents } from '../../platform/index.ts';
import { asksUntil, type Caller, type PageCaller } from '../calls/index.ts';
import { resetZoom, stepZoom } from '../pages/index.ts';
import { askPermission } from '../permissions/index.ts';
import { showHttpCacheSettings } from '../settings-windows/index.ts';
import type { ShellWindowContext } from '../shell/index.ts';
import { changeRecovery } from '../sync/index.ts';
import { closeWindow, openNewWindow, openPrivateWindow } from '../windows/index.ts';

type Action = (context: ShellWindowContext, caller: PageCaller) => unknown;

/** Runs a command of the frame, like its own menus and keys. */
const command =
  (name: string): Action =>
  ({ send }) =>
    send('vantle:run-command', name, false);
const inFrame =
  (action: string): Action =>
  ({ send }) =>
    send('menu-action', action);
/** Passes the action on to the app, which has the projects; the browser has none. Any of its pages can handle it. */
const inApp =
  (action: string): Action =>
  (_context, { tell }) =>
    tell('menu-action', action);
const edit =
  (what: Parameters<Contents['edit']>[0]): Action =>
  (_context, { page }) =>
    page.edit(what);
/**
 * Uses up the click that allows an app to open a window. Otherwise, a compromised app could cover the screen with windows after a single
 * click. Tasks and devices have no clicks.
 */
export function takePress(caller: Caller): void {
  if (caller.kind === 'page' && !caller.page.takePress())
    throw new Error('Each click or key press can open only one window');
}

const opening =
  (open: (context: ShellWindowContext) => void): Action =>
  (context, caller) => {
    takePress(caller);
    open(context);
  };
const toggleFullscreen: Action = ({ win }) => win.setFullscreen(!win.fullscreen);

export const MENU_ACTIONS: Readonly<Record<string, Action>> = {
  'file.newWindow': opening(openNewWindow),
  'file.newPrivateWindow': opening(openPrivateWindow),
  'file.openProfile': ({ send }) => send('vantle:state', { ui: { quibMenu: true } }),
  'file.reopenClosedWindow': command('reopen-closed-window'),
  'file.closeWindow': ({ shell, win }) => closeWindow(shell, win),
  async 'file.openProject'({ shell: { platform }, win }, caller) {
    const signal = asksUntil(caller);
    const path = await platform.dialogs.openFile({ title: 'Open Project', folder: true, parent: win, signal });
    if (path) caller.tell('project-opened', { path });
  },
  'file.newProject': inApp('newProject'),
  'file.newProjectTab': inApp('newProjectTab'),
  'file.closeProject': inApp('closeProject'),
  'view.toggleTerminal': inApp('toggleTerminal'),
  'view.openInspector': inFrame('toggleInspector'),
  'view.openTaskManager': inFrame('toggleTaskManager'),
  'view.toggleSidebar': inFrame('toggleSidebar'),
  'view.quickOpen': inFrame('quickOpen'),
  'view.httpCacheSize': ({ shell }) => showHttpCacheSettings(shell),
  'view.resetZoom': ({ shell }) => resetZoom(shell),
  'view.zoomIn': ({ shell }) => stepZoom(shell, 1),
  'view.zoomOut': ({ shell }) => stepZoom(shell, -1),
  'view.toggleFullScreen': toggleFullscreen,
  'help.sendFeedback': command('open-feedback'),
  'help.checkForUpdates': command('check-updates'),
  'security.setPassphrase': (context) => changeRecovery(context, 'sync-set-passphrase'),
  'security.recoverPassphrase': (context) => changeRecovery(context, 'sync-recover-passphrase'),
  'security.destroyKey': (context) => changeRecovery(context, 'sync-destroy-key'),

  undo: edit('undo'),
  redo: edit('redo'),
  cut: edit('cut'),
  copy: edit('copy'),
  async paste(context, { page, origin, gone }) {
    // The app can read whatever is pasted, so this needs the clipboard permission.
    if (await askPermission(context, page, 'clipboard-read', origin, gone)) await page.edit('paste');
  },
  selectAll: edit('selectAll'),
  reload: (_context, { page }) => page.reload(),
  toggleDevTools: (_context, { page }) => page.openDevTools(),
  resetZoom: ({ shell }) => resetZoom(shell),
  zoomIn: ({ shell }) => stepZoom(shell, 1),
  zoomOut: ({ shell }) => stepZoom(shell, -1),
  togglefullscreen: toggleFullscreen,
  minimize: ({ win }) => win.minimize(),
  zoom: ({ win }) => (win.maximized ? win.unmaximize() : win.maximize()),
};
