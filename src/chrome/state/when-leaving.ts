/**
 * The moments at which a page saves what it is still holding back, because it may be about to end: it is no longer visible, its window
 * is closing, or the main process is about to end the program, which the engine does not tell its pages.
 */
const savers = new Set<() => unknown>();

/** Registers `save` to be called at these moments. It may return a promise if it takes longer. */
export function whenLeaving(save: () => unknown): () => void {
  savers.add(save);
  return () => void savers.delete(save);
}

/** Saves everything. The main process calls this as the window closes, and waits. */
const saveNow = async (): Promise<void> => void (await Promise.allSettled([...savers].map(async (save) => save())));

if (globalThis.document) {
  Object.assign(globalThis, { quibSaveNow: saveNow });
  addEventListener('beforeunload', saveNow);
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'hidden') void saveNow();
  });
}
