import { accountWindows, event, request } from './declared.ts';

/** The history as its windows write it: one complete record, and changes to it. */
export type HistoryFile = { name: string; text: string | null };

export const historyBridge = {
  commands: {
    'read-history': request<() => Record<string, string>>({ from: accountWindows, refused: {} }),
    /** Without a text, the file is deleted. */
    'write-history': request<(file: HistoryFile) => null>({ from: accountWindows, refused: null }),
    /** The frame's current look, for the next start. */
    'keep-picture': request<(picture: { html: string }) => null>({ from: accountWindows, refused: null }),
  },
  events: {
    /** Sent to the account's other windows. */
    'vantle:history-written': event<[file: HistoryFile]>('record'),
  },
};
