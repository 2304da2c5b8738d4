/** What the frame asks of visited pages, and hears of them. */
import type { Metrics, PasswordSuggestion } from '../records.ts';
import { event, everyWindow, request } from './declared.ts';

/** Identifies a visited page of the calling window. */
type PageId = { webContentsId: number };

export type PdfFile = { mimeType: string; filename: string };
/** `navigationId` increases with each navigation of a page. */
export type PdfResponse = { webContentsId: number; navigationId: number; document: PdfFile | null };

export type ContextMenuParams = {
  x: number;
  y: number;
  linkURL: string;
  srcURL: string;
  mediaType: string;
  editFlags: { canCut: boolean; canCopy: boolean; canPaste: boolean };
  misspelledWord: string;
  dictionarySuggestions: string[];
  selectionText: string;
  /** The selected text is in a text field, so the user may not want to share it. */
  inField?: boolean;
  menuSourceType?: 'mouse' | 'keyboard' | 'touch';
  /** The guest that was clicked; x and y are relative to that page. */
  webContentsId?: number;
  /** The page's zoom factor; x and y are in the page's own pixels. */
  zoom?: number;
  passwordGenerationSuggestion?: PasswordSuggestion;
  chromeOwned?: boolean;
};

export const pagesBridge = {
  commands: {
    'print-webview': request<(page: PageId) => { ok: boolean }>({ from: everyWindow }),
    'zoom-step': request<(step: { dir: 1 | -1 }) => { zoomPct: number }>({ from: everyWindow }),
    'read-metrics': request<(pages: { views: { tabId: string; webContentsId: number; live: boolean }[] }) => Metrics>({
      from: everyWindow,
    }),
    /**
     * Pages that are playing or recording, in a call, or have programs, servers, or sockets, all of which would end with them. `live` are
     * those that are recording or in a call. `notifying` are those that the user lets send notifications, which end with the page too.
     */
    'pages-at-work': request<() => { all: number[]; live: number[]; notifying: number[] }>({ from: everyWindow }),
  },
  events: {
    'vantle:context-menu': event<[menu: ContextMenuParams]>('record'),
    'vantle:guest-focus': event<[page: PageId]>('record'),
    'vantle:pdf-response': event<[response: PdfResponse]>('record'),
  },
};
