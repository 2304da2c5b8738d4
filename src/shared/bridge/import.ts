/** Bookmarks, history and settings of other browsers. */
import { defaultWindows, event, later, request } from './declared.ts';

export const importing = {
  commands: {
    'browser-data-onboarding-status': later(defaultWindows),
    'browser-data-onboarding-dismiss': later(defaultWindows),
    'browser-data-sources': later(defaultWindows),
    /** What another browser's files hold is looked at by whoever shows it. */
    'import-bookmarks': request<(from?: { sourceId: string }) => unknown>({ from: defaultWindows, absent: null }),
    'bookmark-import-notify': later(defaultWindows),
  },
  events: {
    'vantle:bookmark-import-undo':
      event<[undone: { ids: unknown; kind?: string; groupIds?: unknown; folderIds?: unknown }]>('record'),
  },
};
