/** What happens once in a window's life, when its chrome page has loaded for the first time. */
import type { Rect, Window } from '../../platform/index.ts';
import { ulog } from '../base/ulog.ts';
import type { Shell, ShellWindowContext } from './context.ts';
import { clampIntoWorkArea } from './window-state.ts';

export function firstLoad(context: ShellWindowContext): void {
  const { shell, win, savedView } = context;
  ulog('chrome', 'shell did-finish-load → show');
  show(context);
  if (savedView.fullscreen) win.setFullscreen(true);
  void checkPlace(win, shell.env).catch(() => {}); // the page is gone
  shell.eachCapability((capability) => capability.firstLoad?.(context));
}

function show({ shell: { env }, win, opts }: ShellWindowContext): void {
  const inBackground = env.QUIB_BACKGROUND_LAUNCH === '1';
  if (inBackground && env.QUIB_BACKGROUND_REVEAL !== '1') win.setBounds({ x: -8000, y: -8000 });
  win.show({ activate: !inBackground && !opts.behind });
}

/**
 * Moves a new window fully into view. The system may have placed it before it had its size, and the displays known on startup are those of
 * the last run. The chrome page knows which display the window is on or closest to.
 */
async function checkPlace(win: Window, env: Shell['env']): Promise<void> {
  if (env.QUIB_BACKGROUND_LAUNCH === '1') return;
  const [place, area] = (await win.contents.run(`(async () => {
    // The engine may report the window's size to the page late.
    while (!outerWidth || !outerHeight) await new Promise((resolve) => setTimeout(resolve, 50));
    return [
      { x: screenX, y: screenY, width: outerWidth, height: outerHeight },
      { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
    ];
  })()`)) as [Rect, Rect];
  if (win.destroyed || win.maximized || win.minimized || win.fullscreen) return; // the desktop takes care of these
  const fitting = clampIntoWorkArea(place, area);
  if (JSON.stringify(fitting) !== JSON.stringify(place)) win.setBounds(fitting);
}
