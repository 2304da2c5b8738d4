/** What happens once in a window's life, when its chrome page has loaded for the first time. */
import { writeFile } from 'node:fs/promises';
import type { Window } from '../../platform/index.ts';
import { refreshAccount } from '../accounts/account-menu.ts';
import { switchValue } from '../app/launch-targets.ts';
import { ulog } from '../base/ulog.ts';
import type { Shell, ShellWindowContext } from './context.ts';
import { bringIntoSight } from './window-state.ts';

const CAPTURE_DELAY_MS = 4500;

export function firstLoad(context: ShellWindowContext): void {
  const { shell, win, isPrivate, localId, savedView, sendToPrimaryShell } = context;
  ulog('chrome', 'shell did-finish-load → show');
  if (!isPrivate) void refreshAccount(shell, true, localId);
  show(context);
  if (savedView.fullscreen) win.setFullscreen(true);
  void checkPlace(win, shell.env).catch(() => {}); // the page went away
  shell.eachPart((part) => part.firstLoad?.(context));

  if (shell.argv.includes('--open=toast')) {
    sendToPrimaryShell('vantle:toast', {
      id: 'demo',
      kind: 'download',
      title: 'quib-vantle-1.0.104.dmg',
      state: 'completed',
      meta: '84.2 MB',
      lifetime: 'sticky',
      actions: [
        { id: 'open', label: 'Open', primary: true },
        { id: 'show', label: 'Show' },
      ],
    });
  }
  const path = switchValue(shell.argv, 'capture');
  if (path) setTimeout(() => void capture(context, path), CAPTURE_DELAY_MS);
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

async function capture({ shell, win }: ShellWindowContext, path: string): Promise<void> {
  try {
    await writeFile(path, await (await win.contents.capture()).toPng());
    console.error('[capture] wrote', path);
  } catch (error) {
    console.error('[capture] failed', error);
  }
  if (shell.argv.includes('--headless')) win.close(); // nobody watches this run, and its picture is taken
}
