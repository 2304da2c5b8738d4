/** Bookmarks, history and settings of other browsers. */
import { defaultWindows, event, unanswered, request } from './declared.ts';

export const importBridge = {
  commands: {
    'browser-data-onboarding-status': unanswered(defaultWindows),
    'browser-data-onboarding-dismiss': unanswered(defaultWindows),
    'browser-data-sources': unanswered(defaultWindows),
    /** What another browser's files hold is looked at by whoever shows it. */
    'import-bookmarks': request<(from?: { sourceId: string }) => unknown>({ from: defaultWindows, absent: null }),
    'bookmark-import-notify': unanswered(defaultWindows),
  },
  events: {
    'vantle:bookmark-import-undo':
      event<[undone: { ids: unknown; kind?: string; groupIds?: unknown; folderIds?: unknown }]>('record'),
  },
};
