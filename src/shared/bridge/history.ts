import { accountWindows, event, request } from './declared.ts';

/** The history as its windows write it: one whole record, and changes to it. */
export type HistoryFile = { name: string; text: string | null };

export const historyBridge = {
  commands: {
    'read-history': request<() => Record<string, string>>({ from: accountWindows, refused: {} }),
    /** Without a text the file goes. */
    'write-history': request<(file: HistoryFile) => null>({ from: accountWindows, refused: null }),
    /** How the frame looks, for the next start. */
    'keep-picture': request<(picture: { html: string }) => null>({ from: accountWindows, refused: null }),
  },
  events: {
    /** Told to the account's other windows. */
    'vantle:history-written': event<[file: HistoryFile]>('record'),
  },
};
