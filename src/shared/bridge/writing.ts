/** Text that was typed in pages which ended without the user's doing, and which page belongs to which tab. */
import { everyWindow, request, state } from './declared.ts';

/**
 * `words`: the first ones that the page lacks. `canRestore`: the tab's page has fields for some of it. `isElsewhere`: nothing is lost, the user is
 * writing it in the tab's page in another window.
 */
export type UnsavedText = { tabId: string; words: string; canRestore: boolean; isElsewhere: boolean };
/** "look" asks again whether the page has the text, or fields for it. "show" goes to the window where it is being written. */
export type UnsavedAct = 'look' | 'restore' | 'copy' | 'close' | 'show';

export const writingBridge = {
  commands: {
    /** The tab has a new page. */
    'tab-page': request<(page: { tabId: string; webContentsId: number }) => null>({ from: everyWindow }),
    /** The popup closes because its user or its page wants it. */
    'popup-left': request<(popup: { webContentsId: number }) => null>({ from: everyWindow }),
    /** `closed`: the entry from which the user can reopen the tab. */
    'tab-closing': request<(tab: { tabId: string; closed: string }) => null>({ from: everyWindow }),
    'tab-reopening': request<(tab: { tabId: string; closed: string }) => null>({ from: everyWindow }),
    /** The user has cleared the list of closed tabs. */
    'forget-closed-tabs': request<() => null>({ from: everyWindow }),
    /** Whether it was done. */
    'unsaved-text': request<(order: { tabId: string; act: UnsavedAct }) => boolean>({ from: everyWindow }),
  },
  events: { 'vantle:unsaved-texts': state<[texts: UnsavedText[]]>('list') },
};
