/** The chrome page draws its own title row, so the window's buttons and the clipboard come through here. */
import type { LeaveWord } from '../../shared/bridge/windows.ts';
import type { Commands, ShellWindowContext } from '../shell/index.ts';
import { answerLeave, closeWindow } from './leaving.ts';

export const windowCommands: Commands = {
  'cursor-point': cursorPoint,
  'window-minimize': ({ win }) => {
    win.minimize();
    return null;
  },
  'window-maximize': ({ win }) => {
    if (win.maximized) win.unmaximize();
    else win.maximize();
    return null;
  },
  'window-close': ({ shell, win }) => {
    // Many people double-click everything, which would close the next window too.
    for (const other of shell.windows.all()) if (other !== win) shell.contextOf(other)?.send('vantle:chosen');
    void closeWindow(shell, win);
    return null;
  },
  'leave-answer': ({ shell }, { id, word }) => {
    answerLeave(shell, Number(id), word as LeaveWord);
    return null;
  },
  'toggle-fullscreen': ({ win }) => {
    win.setFullscreen(!win.fullscreen);
    return null;
  },
  'clipboard-write': ({ shell }, _, text) => shell.platform.clipboard.writeText(String(text ?? '')).then(() => null),
};

/** Where the pointer is within the window, for the sidebar that hides automatically. */
async function cursorPoint({ shell: { platform }, win }: ShellWindowContext) {
  const point = await platform.windows.cursor().catch(() => null);
  if (!point || win.destroyed) return null;
  const { x, y, width, height } = win.contentBounds;
  return { x: point.x - x, y: point.y - y, width, height };
}
