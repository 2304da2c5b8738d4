import { Download, Printer } from 'lucide-react';
import { type PdfDocument, pdfDocument, usePdfResponse } from '../content/pdf.ts';
import { usePopup } from './use-popup.ts';
import { idInUse, webContentsIdOf } from '../state/refs.ts';
import { useStore, useTab } from '../state/store-context.ts';
import { useCommand } from '../state/use-command.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { withKeys } from '../ui/keys.ts';

/** The PDF file that the active tab's own page is. */
export function useTabPdf(): PdfDocument | null {
  const tab = useTab(useStore((state) => state.activeTabId));
  const response = usePdfResponse(tab?.id ?? null, webContentsIdOf);
  return tab && pdfDocument(tab.url, tab.title, response);
}

/** The one that is in front, perhaps in a popup. */
export function usePdfInFront(): PdfDocument | null {
  const tab = useTab(useStore((state) => state.activeTabId));
  const page = usePopup(tab?.id ?? null) ?? tab;
  const response = usePdfResponse(tab?.id ?? null, idInUse);
  return page && pdfDocument(page.url, page.title, response);
}

/** For PDF files. The file is saved and printed with what the user has written into it. */
export function PdfTools() {
  const pdf = usePdfInFront();
  const run = useCommand();
  if (!pdf) return null;
  return (
    <span className="pdf-tools">
      <span className="pdf-label" data-tip={`${pdf.filename} is open in the built-in PDF viewer`}>
        PDF
      </span>
      <IconButton
        label={`Download ${pdf.filename}`}
        tip={withKeys(`Download ${pdf.filename}`, 'download-file')}
        onClick={() => run('download-file')}
      >
        <Download />
      </IconButton>
      <IconButton
        label={`Print ${pdf.filename}`}
        tip={withKeys(`Print ${pdf.filename}`, 'print')}
        onClick={() => run('print')}
      >
        <Printer />
      </IconButton>
    </span>
  );
}
