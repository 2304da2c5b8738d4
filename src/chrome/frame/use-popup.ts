import { useSyncExternalStore } from 'react';
import { popupChanges, subscribePopups } from '../content/popup-in-use.ts';
import { type PopupInUse, popupOf } from '../state/refs.ts';

/** The popup that "this page" refers to, or null while that is the tab's own page. */
export function usePopup(tabId: string | null): PopupInUse | null {
  useSyncExternalStore(subscribePopups, popupChanges);
  return popupOf(tabId);
}
