/** New windows as the keys and menus of an open one ask for them. */
import { createPrivateSessionId, DEFAULT_LOCAL_ID } from '../identities/index.ts';
import type { Window } from '../../platform/index.ts';
import { homeUrl } from '../../shared/settings.ts';
import type { ShellOpenOptions, ShellWindowContext } from '../shell/index.ts';

type Manner = Pick<ShellOpenOptions, 'quiet'>;

export const NEW_WINDOW_SIZE = { width: 1280, height: 820 };

/**
 * Opens another window with a new tab for the same identity, or from a private window for the account that it belongs to. The page in front
 * would be loaded a second time: people would send its form twice, and write in it what they mean for the address field.
 */
export function openNewWindow(
  { shell, isPrivate, identity: { accountId, mark } }: ShellWindowContext,
  manner: Manner = {},
): Window {
  const isProfile = accountId !== DEFAULT_LOCAL_ID && shell.accounts.byLocalId(accountId) !== null;
  const whose = isPrivate ? isProfile && { profileId: accountId } : mark;
  return shell.openUnifiedShell({ forceNew: true, initialUrl: homeUrl(shell.settings), ...manner, ...whose });
}

/** A private tab exists only in its own session, so the window joins that session. */
export function openInNewWindow({ shell, identity }: ShellWindowContext, tabId: string): void {
  shell.openUnifiedShell({
    forceNew: true,
    ...identity.mark,
    restoredWindowState: { ...NEW_WINDOW_SIZE, view: { activeTabId: tabId } },
    restoredVisibleTabIds: [tabId],
    forTab: true,
  });
}

export function openPrivateWindow({ shell, identity }: ShellWindowContext, manner: Manner = {}): Window {
  return shell.openUnifiedShell({
    forceNew: true,
    ...manner,
    privateSessionId: createPrivateSessionId(),
    privateAccountId: identity.accountId,
  });
}
