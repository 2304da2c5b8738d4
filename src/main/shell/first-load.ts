/** What happens once in a window's life, when its chrome page has loaded for the first time. */
import type { Window } from '../../platform/index.ts';
import { ulog } from '../base/ulog.ts';
import type { Shell, ShellWindowContext } from './context.ts';
import { bringIntoSight } from './window-state.ts';

export function firstLoad(context: ShellWindowContext): void {
  const { shell, win, savedView } = context;
  ulog('chrome', 'shell did-finish-load → show');
  show(context);
  if (savedView.fullscreen) win.setFullscreen(true);
  void checkPlace(win, shell.env).catch(() => {}); // the page went away
  shell.eachCapability((capability) => capability.firstLoad?.(context));
}

function show({ shell: { env }, win }: ShellWindowContext): void {
  const inBackground = env.QUIB_BACKGROUND_LAUNCH === '1';
  if (inBackground && env.QUIB_BACKGROUND_REVEAL !== '1') win.setBounds({ x: -8000, y: -8000 });
  win.show({ activate: !inBackground });
}

/** The displays known at the start are those of the last time. The page knows the one that it is on or nearest to. */
async function checkPlace(win: Window, env: Shell['env']): Promise<void> {
  if (env.QUIB_BACKGROUND_LAUNCH === '1') return;
  const [x, y, width, height] = (await win.contents.run(
    '[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]',
  )) as [number, number, number, number];
  bringIntoSight(win, [{ id: '', workArea: { x, y, width, height }, scaleFactor: 1 }]);
}
