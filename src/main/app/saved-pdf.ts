/** Pages that the user saves as a PDF from the print dialog. */
import type { Dialogs, SavePdf } from '../../platform/index.ts';
import { replaceFile } from '../base/files.ts';
import { pdfName } from '../base/file-name.ts';

export const createPdfSaver =
  (saveFile: Dialogs['saveFile'], messageBox: Dialogs['messageBox']): SavePdf =>
  async ({ title, parent, signal, content }) => {
    // Keeps a title from being taken for a path: 'a/b' becomes 'a_b'.
    const name = pdfName(title.replaceAll(/[\\/]/g, '_'));
    const filters = [{ name: 'PDF', extensions: ['pdf'] }];
    const path = await saveFile({ title: 'Save as PDF', name, filters, parent, signal });
    if (path === null || signal.aborted) return false;
    try {
      // The content is requested only once a path is chosen, and inside the `try`, so a failure to
      // produce it is shown to the user just like a failed write.
      await replaceFile(path, await content());
      return true;
    } catch (error) {
      const detail = (error as Error).message;
      await messageBox({ type: 'error', message: 'The PDF was not saved', detail, parent, signal });
      return false;
    }
  };
