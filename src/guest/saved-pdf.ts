import { report } from './report.ts';

/** In the engine's viewer for PDF files: tells that its own button has finished saving the file with the user's changes (seen in 156). */
export function tellSavedPdf(): void {
  addEventListener('load', () => report('quib:pdf-opened'));
  let what: unknown = null;
  addEventListener('save', (event) => (what = (event as CustomEvent).detail));
  addEventListener('save-completed-for-testing', () => {
    if (what !== 'ORIGINAL') report('quib:pdf-saved');
  });
}
