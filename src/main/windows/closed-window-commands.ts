/** Recently closed windows, and new windows of the caller's identity. */
import { join } from 'node:path';
import type { Toast } from '../../shared/records.ts';
import { normalizeTransferTabId } from '../../shared/tab-transfer.ts';
import { dockScopeFor } from '../dock/index.ts';
import { type CommandAnswer, type Commands, type Shell, type ShellWindowContext, tell } from '../shell/index.ts';
import { RecentlyClosedWindowStore, resolveClosedWindow } from './closed-windows.ts';
import { NEW_WINDOW_SIZE, openInNewWindow, openNewWindow, openPrivateWindow } from './new-window.ts';

/** The identity's own list, read from its file on each call. */
export const closedWindows = (shell: Shell, localId?: string): RecentlyClosedWindowStore =>
  new RecentlyClosedWindowStore(join(shell.dataRoot(localId), 'recently-closed-windows.json'));

/**
 * Adds a closed window to its identity's list. Skips an identity's last window, which reopens anyway, and private windows, which leave no
 * trace.
 */
export function rememberClosedWindow({
  shell,
  localId,
  view,
  visibleTabIds: tabIds,
  isPrivate,
  opts,
}: ShellWindowContext): void {
  if (shell.windows.ofIdentity(localId).length <= 1) return;
  const closed = closedWindows(shell, localId).record(
    { tabIds, view },
    { private: isPrivate || opts.privacy?.private === true, guest: opts.privacy?.guest === true },
  );
  if (closed) tellOfClosedWindows(shell, localId);
}

export const closedWindowCommands: Commands = {
  'recently-closed-windows-list': ({ shell, localId }) => closedWindows(shell, localId).list(),
  'remove-closed-window': ({ shell, localId }, { id }) => {
    closedWindows(shell, localId).remove(String(id ?? ''));
    tellOfClosedWindows(shell, localId);
    return { ok: true };
  },
  'clear-closed-windows': ({ shell, localId }) => {
    closedWindows(shell, localId).clear();
    tellOfClosedWindows(shell, localId);
    return { ok: true };
  },
  'reopen-closed-window': (context, { id }) => reopen(context, id),
  'open-new-window': (context, sent) => {
    const tabId = normalizeTransferTabId(sent.tabId);
    if (tabId) openInNewWindow(context, tabId);
    else openNewWindow(context);
    return { ok: true };
  },
  'open-private-window': (context) => {
    openPrivateWindow(context);
    return { ok: true };
  },
};

function tellOfClosedWindows({ windows }: Shell, localId: string): void {
  for (const window of windows.ofIdentity(localId)) tell(window, 'vantle:recently-closed-windows');
}

function reopen(context: ShellWindowContext, id: unknown): CommandAnswer<'reopen-closed-window'> {
  const { shell, localId, identity, send } = context;
  const entry = closedWindows(shell, localId).take(typeof id === 'string' ? id : undefined);
  if (!entry) return { ok: false, reason: 'empty' };
  tellOfClosedWindows(shell, localId);
  const tabIds = dockScopeFor(context).current.tabs.map((tab) => tab.id);
  const { view, visibleTabIds, missingTabs } = resolveClosedWindow(entry, tabIds);
  shell.openUnifiedShell({
    forceNew: true,
    restoredWindowState: { ...NEW_WINDOW_SIZE, view },
    restoredVisibleTabIds: visibleTabIds,
    ...identity.mark,
  });
  if (missingTabs > 0) {
    const one = missingTabs === 1;
    const toast: Toast = {
      id: `closed-window-${entry.id}`,
      kind: 'info',
      title: 'Window reopened with available tabs',
      state: 'completed',
      meta: `${missingTabs} closed-window tab${one ? '' : 's'} no longer exist${one ? 's' : ''} in the Dock.`,
      lifetime: 'auto',
      actions: [],
    };
    send('vantle:toast', toast);
  }
  return { ok: true, missingTabs, restoredTabId: view.activeTabId ?? null };
}
