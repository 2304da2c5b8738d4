/** The few things that the project apps do with the window that shows them. */
import type { Contents } from '../../platform/index.ts';
import { ulog } from '../base/ulog.ts';
import type { Caller } from '../calls/index.ts';
import { windowPicture } from '../feedback/index.ts';
import type { AppCalls, Shell, ShellWindowContext } from '../shell/index.ts';
import { MENU_ACTIONS, takePress } from './menu-actions.ts';

export const contextOf = (shell: Shell, { window }: Contents): ShellWindowContext | null =>
  window && shell.contextOf(window);

export const windowCalls: AppCalls = {
  async 'capture-screenshot'({ page }, _, shell) {
    const context = contextOf(shell, page);
    const picture = context && (await windowPicture(context));
    if (!picture) return null;
    const read = await shell.platform.pictures.fromBytes(Buffer.from(picture.split(',')[1] ?? '', 'base64'));
    return Buffer.from(await read.toPng()).toString('base64');
  },
  'open-external'(caller, { url }, { platform }) {
    takePress(caller);
    return platform.system.openExternal(url).catch(() => {}); // the app isn't told if nothing opens
  },
  'test:flags': (_caller, _, { development, env }) => ({
    autoPublish: development && env.VANTLE_TEST_PUBLISH === '1',
  }),
  'get-platform': () => process.platform,
  'spa-ready': () => {},
  async 'menu-action-invoke'(caller, { id }, shell) {
    const context = contextOf(shell, caller.page);
    const action = Object.hasOwn(MENU_ACTIONS, id) ? MENU_ACTIONS[id] : undefined;
    if (!action) throw new Error(`There is no menu action "${id}"`);
    if (context) await action(context, caller);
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

/** The window of the calling page. For tasks and devices, the one that their account's user works in. */
export function windowOf(shell: Shell, caller: Caller) {
  const own = caller.kind === 'page' ? caller.page.window : null;
  return own ?? shell.windows.inUse(caller.identity.id);
}
