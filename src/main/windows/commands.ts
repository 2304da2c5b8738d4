/** The chrome page draws its own title row, so the window's buttons, its theme and the clipboard come through here. */
import type { LeaveWord } from '../../shared/bridge/windows.ts';
import type { ShellWindowContext } from '../shell/context.ts';
import { closeWindow } from './leaving.ts';
import { normalizeThemeSource, saveThemeSource, themeStatePatch } from '../configuration/preferences.ts';
import { demoToast } from '../notices/toasts.ts';
import { commandBlock } from '../shell/block.ts';

export const windowCommands = commandBlock({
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
    void closeWindow(shell, win);
    return null;
  },
  'leave-answer': ({ shell }, { id, word }) => {
    shell.state.leaveQuestions.get(Number(id))?.(word as LeaveWord);
    return null;
  },
  'toggle-fullscreen': ({ win }) => {
    win.setFullscreen(!win.fullscreen);
    return null;
  },
  'clipboard-write': ({ shell }, _, text) => shell.platform.clipboard.writeText(String(text ?? '')).then(() => null),
  'set-theme': (context, _, theme) => setTheme(context, theme),
  'demo-toast': ({ sendToPrimaryShell }, { kind }) => {
    sendToPrimaryShell('vantle:toast', demoToast(kind));
    return null;
  },
});

/** Where the pointer is within the window, for the sidebar that hides by itself. */
async function cursorPoint({ shell: { platform }, win }: ShellWindowContext) {
  const point = await platform.windows.cursor().catch(() => null);
  if (!point || win.destroyed) return null;
  const { x, y, width, height } = win.contentBounds;
  return { x: point.x - x, y: point.y - y, width, height };
}

/** A private window's choice is its own and is forgotten with it. */
function setTheme(
  {
    shell: {
      platform: { theme },
      userData,
    },
    win,
    isPrivate,
  }: ShellWindowContext,
  value: unknown,
): null {
  const mode = normalizeThemeSource(value);
  if (!isPrivate) {
    saveThemeSource(userData, mode); // before the change, which makes the other windows read it
    theme.source = mode;
  }
  win.contents.send('vantle:state', themeStatePatch(mode, mode === 'system' ? theme.dark : mode === 'dark'));
  return null;
}
