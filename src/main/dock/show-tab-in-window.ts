/** Shows a tab of the shared dock in another window. The tab itself never moves; only what that window shows changes. */
import type { Window } from '../../platform/index.ts';
import type { ChromeTab, Toast } from '../../shared/records.ts';
import { isInCall } from '../media/index.ts';
import { normalizeTransferTabId } from '../../shared/tab-transfer.ts';
import {
  type CommandAnswer,
  type Commands,
  perShell,
  type Shell,
  type ShellWindowContext,
  tell,
} from '../shell/index.ts';
import { dockScope } from './docks.ts';
import { normalizeTransferLabel, TabDrags, tabTransferTargets } from './tab-transfer.ts';

type Answer = CommandAnswer<'show-tab-in-window'>;

const drags = perShell(() => new TabDrags());

export const transferCommands: Commands = {
  'show-tab-in-window': (context, { tabId, mode }) => {
    const { shell, shellContentsId, win } = context;
    const tab = sharedTab(shell, normalizeTransferTabId(tabId));
    if (!tab) {
      notify(context, 'Tab could not be shown', 'The selected tab is no longer in the shared Dock.');
      return { ok: false, reason: 'tab-not-found' };
    }
    if (mode === 'drag-start') {
      drags.of(shell).start(shellContentsId, tab.id);
      return { ok: true };
    }
    if (mode === 'drag-drop') {
      const isOpen = (id: number) => shell.windows.ofIdentity().some(({ contents }) => contents.id === id);
      return drags.of(shell).drop(shellContentsId, tab.id, isOpen)
        ? showTab(context, win, tab)
        : { ok: false, reason: 'unauthorized-drag' };
    }
    return chooseWindow(context, tab);
  },
};

async function chooseWindow(context: ShellWindowContext, tab: ChromeTab): Promise<Answer> {
  const { shell, win, shellContentsId } = context;
  const windows = shell.windows.ofIdentity().map((window) => ({
    contentsId: window.contents.id,
    activeTitle: sharedTab(shell, shell.contextOf(window)?.view.activeTabId)?.title,
  }));
  const targets = tabTransferTargets(windows, shellContentsId);
  if (targets.length === 0) {
    notify(context, 'No other browser window', 'Open another normal window before showing this tab there.');
    return { ok: false, reason: 'no-destination' };
  }
  const title = normalizeTransferLabel(tab.title);
  const chosen = await shell.platform.dialogs.messageBox({
    type: 'question',
    title: 'Show tab in another window',
    message: `Choose where to show ${title ? `“${title}”` : 'this tab'}.`,
    detail: 'The tab stays in the shared Dock. Only the destination window’s visible page changes.',
    buttons: [...targets.map(({ label }) => label), 'Cancel'],
    defaultId: 0,
    cancelId: targets.length,
    parent: win,
  });
  const target = targets[chosen];
  if (!target) return { ok: false, reason: 'cancelled' };
  // Both the window and the tab may be gone by the time the user answers.
  const destination = shell.windows.ofIdentity().find(({ contents }) => contents.id === target.contentsId);
  const current = sharedTab(shell, tab.id);
  if (destination && current) return showTab(context, destination, current);
  notify(context, 'Tab could not be shown', 'The destination window or shared tab is no longer available.');
  return { ok: false, reason: 'destination-gone' };
}

function showTab(context: ShellWindowContext, destination: Window, { id, app, url }: ChromeTab): Answer {
  const { shell } = context;
  if (shell.platform.contents.all().some((page) => page.url === url && isInCall(shell, page))) {
    notify(context, 'Tab could not be shown', 'It is in a call, which could end if another window opened it too.');
    return { ok: false, reason: 'in-call' };
  }
  const shown = shell.contextOf(destination);
  tell(destination, 'vantle:state', { activeTabId: id, activeAppId: app });
  if (shown) shown.view = { ...shown.view, activeTabId: id };
  if (destination.minimized) destination.restore();
  destination.show();
  destination.focus();
  notify(context, 'Tab shown in another window', 'The shared Dock and the source window were left unchanged.');
  return { ok: true, destinationContentsId: destination.contents.id };
}

const sharedTab = (shell: Shell, id: string | null | undefined): ChromeTab | undefined =>
  id ? dockScope(shell).current.tabs.find((tab) => tab.id === id) : undefined;

function notify({ send }: ShellWindowContext, title: string, meta: string): void {
  send('vantle:toast', {
    id: 'tab-transfer',
    kind: 'info',
    title,
    meta,
    lifetime: 'auto',
  } satisfies Toast);
}
