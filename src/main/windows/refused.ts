/**
 * The engine wants to close or reload a whole window: because the desktop asked it to, or because of a key that a page left to it. Pages
 * that are paused in the developer tools leave all keys to the engine, and only the user knows which one it was.
 */
import type { Contents } from '../../platform/index.ts';
import type { ShellWindowContext } from '../shell/index.ts';
import { closeWindow } from './leaving.ts';
import { isByEngine } from './window-keys.ts';

export function followRefusals(context: ShellWindowContext): void {
  let isDeciding = false;
  context.win.on('close-refused', async (reloads) => {
    if (isDeciding) return; // the key was pressed again
    isDeciding = true;
    await decide(context, reloads).finally(() => {
      isDeciding = false;
    });
  });
}

async function decide(context: ShellWindowContext, reloads: boolean): Promise<void> {
  const { shell, win, send } = context;
  const paused = await pausedPages(context);
  if (win.destroyed) return;
  if (paused.length === 0) {
    if (!reloads && !isByEngine(context)) void closeWindow(shell, win);
    return;
  }
  const answer = reloads ? 'Reload' : await ask(context);
  if (answer === 'Cancel') return;
  await Promise.all(paused.map((page) => page.halt())); // so that it can say what would be lost
  if (answer === 'Close window') void closeWindow(shell, win);
  else send('vantle:run-command', reloads ? 'reload' : 'close-tab', false);
}

/** The pages in view that are paused, unless the keyboard is in the window's own page. */
async function pausedPages({ shell, win }: ShellWindowContext): Promise<Contents[]> {
  if (win.contents.focused) return [];
  const isInView = (page: Contents) => page.window === win && page !== win.contents && page.shown;
  const pages = shell.platform.contents.all().filter(isInView);
  const paused = await Promise.all(pages.map((page) => page.isPaused()));
  return pages.filter((_, index) => paused[index]);
}

async function ask({ shell, win }: ShellWindowContext): Promise<string> {
  const buttons = ['Cancel', 'Close window', 'Close tab'];
  const answer = await shell.platform.dialogs
    .messageBox({
      message: 'Close the tab or the whole window?',
      detail: 'The page is paused in the developer tools, so the browser can’t tell which one you meant.',
      buttons,
      cancelId: 0,
      parent: win,
    })
    .catch(() => 0); // the window has closed
  return buttons[answer] ?? 'Cancel';
}
