/** Tells the frame's buttons which popup they are about. */
import { useSyncExternalStore } from 'react';
import { type PopupInUse, popupOf } from '../state/refs.ts';

let changes = 0;
const listeners = new Set<() => void>();

/** Call this when a popup opens, closes, or navigates, and when the user goes to it or leaves it. */
export function popupsChanged(): void {
  changes++;
  for (const listener of [...listeners]) listener();
}

/** The popup that "this page" refers to, or null while that is the tab's own page. */
export function usePopup(tabId: string | null): PopupInUse | null {
  useSyncExternalStore(subscribe, () => changes);
  return popupOf(tabId);
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
