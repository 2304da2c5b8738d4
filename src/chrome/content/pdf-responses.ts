/** What the servers of PDF files answered. */
import type { PdfFile, PdfResponse } from '../../shared/bridge/pages.ts';

export const FALLBACK_NAME = 'document.pdf';

export function pdfName(text: string): string | null {
  let name = text;
  try {
    name = decodeURIComponent(text);
  } catch {
    /* a lone percent sign: the text as it is */
  }
  name = name.trim();
  if (!/\.pdf$/i.test(name)) return null;
  return name.replaceAll('\\', '/').split('/').at(-1) || FALLBACK_NAME;
}

/** What a server calls the file that it sends: `inline; filename="plan.pdf"`. */
export function namedBy(disposition: string): string | null {
  const [, encoded] = /;\s*filename\*\s*=\s*utf-8'[^']*'([^;]+)/i.exec(disposition) ?? [];
  const [, quoted, plain] = /;\s*filename\s*=\s*(?:"((?:[^"\\]|\\.)*)"|([^;]+))/i.exec(disposition) ?? [];
  return pdfName(encoded ?? quoted?.replace(/\\(.)/g, '$1') ?? plain ?? '');
}

export class PdfResponseStore {
  #byPage = new Map<number, PdfResponse>();
  /** By their servers, which the engine tells to the page's element alone, before the page is there. */
  #names = new Map<number, string>();
  #listeners = new Set<() => void>();

  /** An answer to an older navigation comes too late. */
  apply = (message: PdfResponse): void => {
    const known = this.#byPage.get(message.webContentsId);
    if (known && message.navigationId < known.navigationId) return;
    const filename = this.#names.get(message.webContentsId);
    const document = message.document && filename ? { ...message.document, filename } : message.document;
    if (known?.navigationId === message.navigationId && sameFile(known.document, document)) return;
    this.#byPage.set(message.webContentsId, { ...message, document });
    for (const listener of [...this.#listeners]) listener();
  };

  /** Of the file that is on its way to a page. */
  named(webContentsId: number, name: string | null): void {
    if (name) this.#names.set(webContentsId, name);
    else this.#names.delete(webContentsId);
    const known = this.#byPage.get(webContentsId);
    if (known?.document && name) this.apply(known); // it was there first
  }

  documentFor(webContentsId: number): PdfFile | null {
    return this.#byPage.get(webContentsId)?.document ?? null;
  }

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };
}

const sameFile = (a: PdfFile | null, b: PdfFile | null) => a?.mimeType === b?.mimeType && a?.filename === b?.filename;

export const pdfResponses = new PdfResponseStore();
