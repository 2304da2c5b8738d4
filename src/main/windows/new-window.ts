/** New windows as the keys and menus of an open one ask for them. */
import { createPrivateSessionId, DEFAULT_LOCAL_ID } from '../identities/index.ts';
import type { Window } from '../../platform/index.ts';
import type { ShellWindowContext } from '../shell/index.ts';

export const NEW_WINDOW_SIZE = { width: 1280, height: 820 };

/** Opens another window of the same identity. Beside a private window that is a normal one of the same account. */
export function openNewWindow({ shell, isPrivate, identity: { accountId, mark } }: ShellWindowContext): Window {
  const isProfile = accountId !== DEFAULT_LOCAL_ID && shell.accounts.byLocalId(accountId) !== null;
  return shell.openUnifiedShell({ forceNew: true, ...(isPrivate ? isProfile && { profileId: accountId } : mark) });
}

/** A private tab exists in its session alone, so the window belongs to that session too. */
export function openInNewWindow({ shell, identity }: ShellWindowContext, tabId: string): void {
  shell.openUnifiedShell({
    forceNew: true,
    ...identity.mark,
    restoredWindowState: { ...NEW_WINDOW_SIZE, view: { activeTabId: tabId } },
    restoredVisibleTabIds: [tabId],
  });
}

export function openPrivateWindow({ shell, identity }: ShellWindowContext): Window {
  return shell.openUnifiedShell({
    forceNew: true,
    privateSessionId: createPrivateSessionId(),
    privateAccountId: identity.accountId,
  });
}
