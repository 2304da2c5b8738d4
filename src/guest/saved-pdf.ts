/** In the engine's viewer for PDF files: notes that its own button has saved the file with the user's changes (seen in 156). */
export function noteSavedPdf(): void {
  let what: unknown = null;
  addEventListener('save', (event) => (what = (event as CustomEvent).detail));
  addEventListener('save-completed-for-testing', () => {
    if (what !== 'ORIGINAL') document.documentElement.dataset.saved = 'yes';
  });
}
