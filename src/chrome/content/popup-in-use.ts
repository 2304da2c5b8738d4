/** When the answer to "which popup is in use?" may have changed. */
const listeners = new Set<() => void>();
let changes = 0;

/** Call this when a popup opens, closes, or navigates, and when the user goes to it or leaves it. */
export function popupsChanged(): void {
  changes++;
  for (const listener of [...listeners]) listener();
}

export const popupChanges = (): number => changes;

export function subscribePopups(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
