/** Bookmarks, history and settings of other browsers. */
import type { BrowserDataSource, ImportNotice, ImportReply } from '../import-records.ts';
import { defaultWindows, event, type Refused, request } from './declared.ts';

export const importBridge = {
  commands: {
    /** Whether the import offer on first start has been viewed or declined. */
    'browser-data-onboarding-status': request<() => { done: boolean } | Refused>({ from: defaultWindows }),
    'browser-data-onboarding-dismiss': request<() => { ok: true } | Refused>({ from: defaultWindows }),
    /** The ids are valid for the requesting window, until it asks again. */
    'browser-data-sources': request<() => { ok: true; sources: BrowserDataSource[] } | Refused>({
      from: defaultWindows,
    }),
    /** Without a source, the user chooses a file. This does not import anything yet. */
    'import-bookmarks': request<(from?: { sourceId: string }) => ImportReply | Refused>({ from: defaultWindows }),
    /** The chrome page has saved what the user reviewed. */
    'bookmark-import-notify': request<(notice: ImportNotice) => { ok: true; changed?: boolean } | Refused>({
      from: defaultWindows,
    }),
  },
  events: {
    'vantle:bookmark-import-undo':
      event<
        [
          undone: {
            ids: string[];
            kind: 'history' | 'tab-groups' | 'bookmarks';
            groupIds?: string[];
            folderIds?: string[];
          },
        ]
      >('record'),
  },
};
