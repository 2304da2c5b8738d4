/** The chrome page draws its own title row, so the window's buttons, its theme and the clipboard come through here. */
import type { ShellWindowContext } from '../shell/context.ts';
import { closeWindow, type LeaveWord } from '../shell/leaving.ts';
import { normalizeThemeSource, saveThemeSource, themeStatePatch } from '../shell/preferences.ts';
import { demoToast } from '../shell/toasts.ts';
import { type CommandBlock, fields } from './block.ts';

export const windowCommands: CommandBlock = (context, command, args) => {
  const { shell, win, sendToPrimaryShell } = context;
  switch (command) {
    case 'cursor-point':
      return cursorPoint(context);
    case 'window-minimize':
      win.minimize();
      return null;
    case 'window-maximize':
      if (win.maximized) win.unmaximize();
      else win.maximize();
      return null;
    case 'window-close':
      closeWindow(shell, win);
      return null;
    case 'leave-answer': {
      const { id, word } = fields(args);
      shell.state.leaveQuestions.get(Number(id))?.(word as LeaveWord);
      return null;
    }
    case 'toggle-fullscreen':
      win.setFullscreen(!win.fullscreen);
      return null;
    case 'clipboard-write':
      return shell.platform.clipboard.writeText(String(args ?? '')).then(() => null);
    case 'set-theme':
      return setTheme(context, args);
    case 'demo-toast':
      sendToPrimaryShell('vantle:toast', demoToast(fields(args).kind));
      return null;
    default:
      return undefined;
  }
};

/** Where the pointer is within the window, for the sidebar that hides by itself. */
async function cursorPoint({ shell: { platform }, win }: ShellWindowContext): Promise<unknown> {
  const point = await platform.windows.cursor().catch(() => null);
  if (!point || win.destroyed) return null;
  const { x, y, width, height } = win.contentBounds;
  return { x: point.x - x, y: point.y - y, width, height };
}

/** A private window's choice is its own and is forgotten with it. */
function setTheme({ shell: { platform: { theme }, userData }, win, isPrivate }: ShellWindowContext, value: unknown): null {
  const mode = normalizeThemeSource(value);
  if (!isPrivate) {
    saveThemeSource(userData, mode); // before the change, which makes the other windows read it
    theme.source = mode;
  }
  win.contents.send('vantle:state', themeStatePatch(mode, mode === 'system' ? theme.dark : mode === 'dark'));
  return null;
}
