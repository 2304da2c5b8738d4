import { Download, Printer } from 'lucide-react';
import { type PdfDocument, pdfDocument, useTabPdfResponse } from '../content/pdf.ts';
import { navRef } from '../state/refs.ts';
import { useStore, useTab } from '../state/store-context.ts';
import { useCommand } from '../state/use-command.ts';
import { IconButton } from '../ui/icon-button.tsx';

export function useActivePdf(): PdfDocument | null {
  const tab = useTab(useStore((state) => state.activeTabId));
  const response = useTabPdfResponse(tab?.id ?? null);
  return tab ? pdfDocument(tab.url, tab.title, response) : null;
}

/** For PDF files, whose built-in viewer has no buttons of its own here. */
export function PdfTools() {
  const pdf = useActivePdf();
  const run = useCommand();
  if (!pdf) return null;
  return (
    <span className="pdf-tools">
      <span className="pdf-label" data-tip={`${pdf.filename} is open in the built-in PDF viewer`}>
        PDF
      </span>
      <IconButton label={`Download ${pdf.filename}`} onClick={() => navRef.current?.downloadURL(pdf.url)}>
        <Download />
      </IconButton>
      <IconButton label={`Print ${pdf.filename}`} onClick={() => run('print')}>
        <Printer />
      </IconButton>
    </span>
  );
}
