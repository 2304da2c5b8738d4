/** Which tabs show a PDF file, by what their servers answered: address and title are what a page likes to say. */
import { useSyncExternalStore } from 'react';
import type { PdfFile } from '../../shared/bridge/pages.ts';
import { webContentsIdOf } from '../state/refs.ts';
import { FALLBACK_NAME, pdfName, pdfResponses } from './pdf-responses.ts';

export type PdfDocument = { url: string; filename: string };

export function pdfDocument(url: string, title: string, response: PdfFile | null): PdfDocument | null {
  if (/^data:application\/pdf[;,]/i.test(url)) return { url, filename: pdfName(title) ?? FALLBACK_NAME };
  return response?.mimeType === 'application/pdf' ? { url, filename: response.filename || FALLBACK_NAME } : null;
}

export function useTabPdfResponse(tabId: string | null): PdfFile | null {
  return useSyncExternalStore(pdfResponses.subscribe, () => pdfResponses.documentFor(webContentsIdOf(tabId)));
}
