/** Saves where an identity's windows are, and remembers them while they are being brought back. */
import { join } from 'node:path';
import { ulog } from '../base/ulog.ts';
import type { Shell, ShellWindowContext } from './context.ts';
import { saveWinStatesTo } from './window-state.ts';

const SAVE_DELAY_MS = 400;
const waiting = new WeakMap<ShellWindowContext, NodeJS.Timeout>();

export const layoutPath = (shell: Shell, localId?: string): string =>
  join(shell.dataRoot(localId), 'chrome-window-state.json');

/** Writes the places and views of the identity's open windows. `open` is false when the last of them is just closing. */
export function saveLayout(shell: Shell, localId?: string, open = true): void {
  const { platform, windows } = shell;
  saveWinStatesTo(
    layoutPath(shell, localId),
    windows.ofIdentity(localId),
    (window) => shell.contextOf(window) ?? {},
    platform.displays,
    open,
  );
}

/**
 * Saves a little later, for what changes with every click on a tab or all the while a window is dragged. Closing and quitting save at once.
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
 * From now on no closing window changes a layout: the next start brings back what is open now. Quitting is announced more than
 * once, and what the windows still say meanwhile counts as long as all of them are there.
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
