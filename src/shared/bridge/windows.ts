/** A window's buttons and its page's own fields, and the windows that were closed lately. */
import type { ClosedWindow } from '../records.ts';
import { accountWindows, event, everyWindow, type Refused, request, unanswered } from './declared.ts';

type Done = { ok: true };

/** What the chrome page reports about the pages of a window that is closing. */
export type LeaveWord = 'heard' | 'asking' | 'stay' | 'leave';

export const windowsBridge = {
  commands: {
    /** The pointer's position within the window. */
    'cursor-point': request<() => { x: number; y: number; width: number; height: number } | null>({
      from: everyWindow,
    }),
    'window-close': request<() => null>({ from: everyWindow }),
    'leave-answer': request<(answer: { id: number; word: LeaveWord }) => null>({ from: everyWindow }),
    'window-minimize': request<() => null>({ from: everyWindow }),
    'window-maximize': request<() => null>({ from: everyWindow }),
    'toggle-fullscreen': request<() => null>({ from: everyWindow }),
    'clipboard-write': request<(text: string) => Refused | null>({ from: everyWindow, perMinute: 60 }),
    /** Applies to the focused field of the chrome page. */
    'chrome-edit': request<
      (
        edit:
          | { action: 'cut' | 'copy' | 'paste' | 'undo' | 'redo' | 'select-all' }
          | { action: 'replace-misspelling'; word: string },
      ) => {
        ok: boolean;
      }
    >({ from: everyWindow }),
    'spell-add-word': request<(add: { word: string }) => { ok: boolean }>({ from: everyWindow }),
    'open-new-window': request<(showing?: { tabId: string }) => Done>({ from: everyWindow }),
    'open-private-window': request<() => Done>({ from: everyWindow }),
    'recently-closed-windows-list': request<() => ClosedWindow[]>({ from: accountWindows, refused: [] }),
    /** Defaults to the most recent one. */
    'reopen-closed-window': request<
      (window?: { id?: string }) => (Done & { missingTabs: number; restoredTabId: string | null }) | Refused
    >({ from: accountWindows }),
    'remove-closed-window': request<(window: { id: string }) => Done | Refused>({ from: accountWindows }),
    'clear-closed-windows': request<() => Done | Refused>({ from: accountWindows }),
    'guest-frames': unanswered(everyWindow),
  },
  events: {
    'vantle:recently-closed-windows': event<[]>('nothing'),
    /** The window should close; the number is returned with every "leave-answer". */
    'vantle:ask-to-leave': event<[id: number]>('number'),
    /** The user has chosen this window's account in another window, which lay in front. */
    'vantle:chosen': event<[]>('nothing'),
  },
};
