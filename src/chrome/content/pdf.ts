/** Which pages are PDF files. The server's answer decides, because a page can choose its address and title freely. */
import { useSyncExternalStore } from 'react';
import type { PdfFile, PdfResponse } from '../../shared/bridge/pages.ts';
import type { webContentsIdOf } from '../state/refs.ts';

export type PdfDocument = { url: string; filename: string };

const FALLBACK_NAME = 'document.pdf';

export function pdfDocument(url: string, title: string, response: PdfFile | null): PdfDocument | null {
  if (/^data:application\/pdf[;,]/i.test(url)) return { url, filename: pdfName(title) ?? FALLBACK_NAME };
  return response?.mimeType === 'application/pdf' ? { url, filename: response.filename || FALLBACK_NAME } : null;
}

function pdfName(text: string): string | null {
  let name = text;
  try {
    name = decodeURIComponent(text);
  } catch {
    /* a lone percent sign: the text is used as it is */
  }
  name = name.trim();
  if (!/\.pdf$/i.test(name)) return null;
  return name.replaceAll('\\', '/').split('/').at(-1) || FALLBACK_NAME;
}

export class PdfResponseStore {
  #byPage = new Map<number, PdfResponse>();
  #listeners = new Set<() => void>();

  /** Ignores a late server response to an older navigation. */
  apply = (message: PdfResponse): void => {
    const known = this.#byPage.get(message.webContentsId);
    if (known && message.navigationId < known.navigationId) return;
    if (known?.navigationId === message.navigationId && sameFile(known.document, message.document)) return;
    this.#byPage.set(message.webContentsId, message);
    for (const listener of [...this.#listeners]) listener();
  };

  documentFor(webContentsId: number): PdfFile | null {
    return this.#byPage.get(webContentsId)?.document ?? null;
  }

  /** Empty for other pages. */
  fileName(webContentsId: number): string {
    const file = this.documentFor(webContentsId);
    return file?.mimeType === 'application/pdf' ? file.filename : '';
  }

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };
}

const sameFile = (a: PdfFile | null, b: PdfFile | null) => a?.mimeType === b?.mimeType && a?.filename === b?.filename;

export const pdfResponses = new PdfResponseStore();

/** `idOf` finds the page: the tab's own, or the popup in use over it. */
export function usePdfResponse(tabId: string | null, idOf: typeof webContentsIdOf): PdfFile | null {
  return useSyncExternalStore(pdfResponses.subscribe, () => pdfResponses.documentFor(idOf(tabId)));
}
