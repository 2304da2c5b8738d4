/** Which pages belong to a tab, so that one gets back what was written in the one before. */
import { everyWindow, request } from './declared.ts';

export const writingBridge = {
  commands: {
    /** The tab has a new page. */
    'tab-page': request<(page: { tabId: string; webContentsId: number }) => null>({ from: everyWindow }),
    'tab-closed': request<(tab: { tabId: string }) => null>({ from: everyWindow }),
    /** The popup closes because its user or its page wants it. */
    'popup-left': request<(popup: { webContentsId: number }) => null>({ from: everyWindow }),
    /** `closed`: the entry from which the user can reopen the tab. */
    'tab-closing': request<(tab: { tabId: string; closed: string }) => null>({ from: everyWindow }),
    'tab-reopening': request<(tab: { tabId: string; closed: string }) => null>({ from: everyWindow }),
    /** The user has cleared the list of closed tabs. */
    'forget-closed-tabs': request<() => null>({ from: everyWindow }),
  },
  events: {},
};
