/**
 * The last moment at which a page is sure to run: it is out of sight, and may be on its way out. Chromium 150 tells a page that
 * goes with the whole program nothing more than this.
 */
export function whenHidden(save: () => void): () => void {
  const look = () => {
    if (document.visibilityState === 'hidden') save();
  };
  globalThis.document?.addEventListener('visibilitychange', look);
  return () => document.removeEventListener('visibilitychange', look);
}
