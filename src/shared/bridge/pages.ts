/** What the frame asks of visited pages, and hears of them. */
import type { Metrics, PasswordSuggestion } from '../records.ts';
import { event, everyWindow, request } from './declared.ts';

/** Identifies a visited page of the calling window. */
type PageId = { webContentsId: number };

export type PdfFile = { mimeType: string; filename: string };
/** `navigationId` increases with each navigation of a page. */
export type PdfResponse = { webContentsId: number; navigationId: number; document: PdfFile | null };

/** In the page's own pixels, which its zoom factor changes. Without a page, it is a place in the window. */
export type PlaceInGuest = { x: number; y: number; webContentsId?: number; zoom?: number };

export type ContextMenuParams = PlaceInGuest & {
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
  passwordGenerationSuggestion?: PasswordSuggestion;
  chromeOwned?: boolean;
};

export const pagesBridge = {
  commands: {
    'print-webview': request<(page: PageId) => { ok: boolean }>({ from: everyWindow }),
    'download-file': request<(page: PageId) => null>({ from: everyWindow }),
    /**
     * The menu of a visited page has closed, so that presses there are for the page again. `press` is one that came after that, but was
     * withheld from the page.
     */
    'page-menu-closed': request<(page: PageId & { press?: { x: number; y: number } }) => null>({ from: everyWindow }),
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
    /** A press in a visited page that is meant for its menu, which was not drawn yet. */
    'vantle:menu-press': event<[press: PlaceInGuest]>('record'),
    /** A page has the keyboard. `isChosen`: the user wants it there. `at`: since when. The window may hear of it late. */
    'vantle:guest-focus': event<[page: PageId & { at: number; isChosen: boolean }]>('record'),
    'vantle:pdf-response': event<[response: PdfResponse]>('record'),
  },
};
