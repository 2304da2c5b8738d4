import { popupOf } from './refs.ts';
import { tabById } from './store-context.ts';
import type { ChromeState, DialogAbout } from './types.ts';

/** What the star saves: the active tab's page, or the popup in use over it. Null for apps and for pages that aren't from the web. */
export function pageToSave({ tabs, activeTabId }: ChromeState): DialogAbout['favoritePicker'] | null {
  const tab = tabById(tabs, activeTabId);
  const popup = popupOf(activeTabId); // for example, a page opened from an email that the user wants to keep
  const page = popup ?? (tab?.app ? null : tab);
  if (!tab || !page || !/^https?:$/.test(URL.parse(page.url)?.protocol ?? '')) return null;
  return popup ? { popup: { url: popup.url, title: popup.title } } : { tabId: tab.id };
}
