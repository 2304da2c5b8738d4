/**
 * The moments at which a page writes what it still holds back, since it may be on its way out: nobody sees it any more, its
 * window is being closed, or the main process is about to end the program, of which the engine tells its pages nothing.
 */
const savers = new Set<() => unknown>();

/** Has `save` called at these moments. It may answer a promise, when its work takes longer. */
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
