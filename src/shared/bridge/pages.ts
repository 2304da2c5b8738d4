/** What the frame asks of visited pages, and hears of them. */
import type { Metrics, PasswordSuggestion } from '../records.ts';
import { event, everyWindow, request } from './declared.ts';

/** Names a visited page of the calling window. */
type PageId = { webContentsId: number };

export type PdfFile = { mimeType: string; filename: string };
/** `navigationId` rises with each navigation of a page. */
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
  /** The selected text stands in a field, so people may not want to pass it on. */
  inField?: boolean;
  menuSourceType?: 'mouse' | 'keyboard' | 'touch';
  /** The guest whose page was clicked; its x and y count from that page's corner. */
  webContentsId?: number;
  /** How large the page is drawn; its x and y count in its own pixels. */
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
     * Those that play or record something, are in a call, or have programs, servers or sockets: all of that would end with them.
     * `live` are those that record or are in a call.
     */
    'pages-at-work': request<() => { all: number[]; live: number[] }>({ from: everyWindow }),
  },
  events: {
    'vantle:context-menu': event<[menu: ContextMenuParams]>('record'),
    'vantle:guest-focus': event<[page: PageId]>('record'),
    'vantle:pdf-response': event<[response: PdfResponse]>('record'),
  },
};
