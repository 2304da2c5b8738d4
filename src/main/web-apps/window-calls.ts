/** The few things that the project apps do with the window that shows them. */
import type { Contents } from '../../platform/index.ts';
import { ulog } from '../base/ulog.ts';
import { windowPicture } from '../feedback/index.ts';
import { resetZoom, stepZoom } from '../pages/index.ts';
import { showHttpCacheSettings } from '../settings-windows/index.ts';
import type { AppCalls, Shell, ShellWindowContext } from '../shell/index.ts';
import { closeWindow, openNewWindow, openPrivateWindow } from '../windows/index.ts';

const ACTIONS: Record<string, (context: ShellWindowContext) => unknown> = {
  'file.newWindow': openNewWindow,
  'file.newPrivateWindow': openPrivateWindow,
  'file.closeWindow': ({ shell, win }) => closeWindow(shell, win),
  'view.httpCacheSize': ({ shell }) => showHttpCacheSettings(shell),
  'view.resetZoom': ({ shell }) => resetZoom(shell),
  'view.zoomIn': ({ shell }) => stepZoom(shell, 1),
  'view.zoomOut': ({ shell }) => stepZoom(shell, -1),
  'view.toggleFullScreen': ({ win }) => win.setFullscreen(!win.fullscreen),
};

const contextOf = (shell: Shell, { window }: Contents): ShellWindowContext | null => window && shell.contextOf(window);

export const windowCalls: AppCalls = {
  async 'capture-screenshot'({ page }, _, shell) {
    const context = contextOf(shell, page);
    const picture = context && (await windowPicture(context));
    return picture ? (picture.split(',')[1] ?? null) : null;
  },
  'open-external': (_caller, { url }, { platform }) => platform.system.openExternal(url).catch(() => {}), // only the web's
  'test:flags': (_caller, _, { development, env }) => ({
    autoPublish: development && env.VANTLE_TEST_PUBLISH === '1',
  }),
  'get-platform': () => process.platform,
  'spa-ready': () => {},
  async 'menu-action-invoke'({ page }, { id }, shell) {
    const context = contextOf(shell, page);
    const action = Object.hasOwn(ACTIONS, id) ? ACTIONS[id] : undefined;
    if (!action) throw new Error(`There is no menu action "${id}"`);
    if (context) await action(context);
  },
  'log-renderer': ({ page }, { tag, payload }) =>
    ulog(
      'renderer',
      `win${page.window?.id ?? '?'} ${tag} ${typeof payload === 'string' ? payload : JSON.stringify(payload)}`.slice(
        0,
        4000,
      ),
    ),
};
