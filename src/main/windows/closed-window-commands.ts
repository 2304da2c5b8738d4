/** Recently closed windows, and new windows of the caller's identity. */
import type { CommandAnswer } from '../../shared/bridge/vantle-commands.ts';
import type { Toast } from '../../shared/records.ts';
import { normalizeTransferTabId } from '../../shared/tab-transfer.ts';
import { dockScopeFor } from '../dock/index.ts';
import { resolveClosedWindow } from './closed-windows.ts';
import type { ShellWindowContext } from '../shell/context.ts';
import { broadcastRecentlyClosedWindows } from '../shell/teardown.ts';
import { commandBlock } from '../shell/block.ts';

const SIZE = { width: 1280, height: 820 };

export const closedWindowCommands = commandBlock({
  'recently-closed-windows-list': ({ identityClosedWindows }) => identityClosedWindows.list(),
  'remove-closed-window': ({ shell, identityClosedWindows, profileState }, { id }) => {
    identityClosedWindows.remove(String(id ?? ''));
    broadcastRecentlyClosedWindows(shell, profileState?.id);
    return { ok: true };
  },
  'clear-closed-windows': ({ shell, identityClosedWindows, profileState }) => {
    identityClosedWindows.clear();
    broadcastRecentlyClosedWindows(shell, profileState?.id);
    return { ok: true };
  },
  'reopen-closed-window': (context, { id }) => reopen(context, id),
  'open-new-window': ({ shell, profileState }, sent) => {
    const tabId = normalizeTransferTabId(sent.tabId);
    shell.openUnifiedShell({
      forceNew: true,
      ...(profileState && { profileId: profileState.id }),
      ...(tabId && { restoredWindowState: { ...SIZE, view: { activeTabId: tabId } }, restoredVisibleTabIds: [tabId] }),
    });
    return { ok: true };
  },
});

function reopen(context: ShellWindowContext, id: unknown): CommandAnswer<'reopen-closed-window'> {
  const { shell, identityClosedWindows, profileState, sendToPrimaryShell } = context;
  const entry = identityClosedWindows.take(typeof id === 'string' ? id : undefined);
  if (!entry) return { ok: false, reason: 'empty' };
  broadcastRecentlyClosedWindows(shell, profileState?.id);
  const tabIds = dockScopeFor(context).current.tabs.map((tab) => tab.id);
  const { view, visibleTabIds, missingTabs } = resolveClosedWindow(entry, tabIds);
  shell.openUnifiedShell({
    forceNew: true,
    restoredWindowState: { ...SIZE, view },
    restoredVisibleTabIds: visibleTabIds,
    ...(profileState && { profileId: profileState.id }),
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
    sendToPrimaryShell('vantle:toast', toast);
  }
  return { ok: true, missingTabs, restoredTabId: view.activeTabId ?? null };
}
