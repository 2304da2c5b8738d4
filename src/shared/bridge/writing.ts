/** Which pages belong to a tab, so that one gets back what was written in the one before. */
import { everyWindow, request } from './declared.ts';

export const writingBridge = {
  commands: {
    /** The tab has a new page. */
    'tab-page': request<(page: { tabId: string; webContentsId: number }) => null>({ from: everyWindow }),
    'tab-closed': request<(tab: { tabId: string }) => null>({ from: everyWindow }),
  },
  events: {},
};
