/** Saves where an identity's windows are, and remembers them while they are being brought back. */
import { join } from 'node:path';
import { ulog } from '../base/ulog.ts';
import type { Shell, ShellWindowContext } from './context.ts';
import { saveWinStatesTo } from './window-state.ts';

const SAVE_DELAY_MS = 400;
const waiting = new WeakMap<ShellWindowContext, NodeJS.Timeout>();

export const layoutPath = (shell: Shell, localId?: string): string =>
  join(shell.dataRoot(localId), 'chrome-window-state.json');

/**
 * Saves the positions and views of the identity's open windows. The one in front comes first, and so is in front again after the next start.
 * `open` is false if the last of them is just closing.
 */
export function saveLayout(shell: Shell, localId?: string, open = true): void {
  const { platform, windows } = shell;
  const all = windows.ofIdentity(localId);
  const front = windows.active();
  saveWinStatesTo(
    layoutPath(shell, localId),
    front && all.includes(front) ? [front, ...all.filter((other) => other !== front)] : all,
    (window) => shell.contextOf(window) ?? {},
    platform.displays,
    open,
  );
}

/**
 * Debounced, for changes that come with every tab switch, or continuously while a window is dragged. Closing and quitting save immediately.
 */
export function saveLayoutSoon(context: ShellWindowContext): void {
  const { shell, win, isPrivate, localId } = context;
  if (isPrivate) return;
  clearTimeout(waiting.get(context));
  waiting.set(
    context,
    setTimeout(() => {
      if (!win.destroyed && !shell.state.shellLayoutQuitting && !context.identityLayoutRestoring())
        saveLayout(shell, localId);
    }, SAVE_DELAY_MS),
  );
}

/**
 * From now on, closing windows doesn't change the layout: the next start restores what is open now. Quitting may be announced more than
 * once, and changes in between still count as long as all windows are there.
 */
export function saveLayoutsForQuit(shell: Shell): void {
  const { state, windows, identities } = shell;
  state.shellLayoutQuitting = true;
  for (const { id: localId, kind } of identities.all()) {
    const count = kind === 'private' ? 0 : windows.ofIdentity(localId).length;
    if (count === 0 || count < (state.windowsAtQuit.get(localId) ?? 0)) continue;
    state.windowsAtQuit.set(localId, count);
    try {
      saveLayout(shell, localId);
    } catch (error) {
      ulog('accounts', 'could not save account layout on quit', {
        localId,
        error: error instanceof Error ? error.message : String(error),
      });
    }
  }
}

export const isLayoutRestoring = ({ state }: Shell, localId: string): boolean => state.restoringLayouts.has(localId);
