/**
 * A saved page is a tab of a group that remembers the address and the name it was saved with. It can be used like any other tab. When it
 * is closed, it goes back to sleep where it was saved; only removing it deletes it.
 */
import type { ChromeTab, TabGroup } from '../../shared/records.ts';

export const FAVORITES_GROUP_ID = 'g-favorites';

/** Whether the tab is a saved page. If its group is gone or it is ungrouped, it is an ordinary tab. */
export const isSaved = ({ group, savedUrl }: ChromeTab): boolean => group !== null && Boolean(savedUrl);

/** The address that a saved page keeps wherever it is used to go, or that of the page in an ordinary tab. */
export const ownUrl = (tab: ChromeTab): string => (isSaved(tab) ? tab.savedUrl! : tab.url);

/** Whether the user has moved on from a saved page to another one, which isn't saved. */
export const isBeyondSaved = (tab: ChromeTab): boolean => isSaved(tab) && pageOf(tab.url) !== pageOf(tab.savedUrl!);
export const savedPageAt = (tabs: ChromeTab[], url: string): ChromeTab | null =>
  tabs.find((tab) => isSaved(tab) && pageOf(tab.savedUrl!) === pageOf(url)) ?? null;
const pageOf = (url: string) => url.replace(/^https?:\/\/|\/?(#.*)?$/g, '');

/** A saved page that is not open: closing it would change nothing. */
export const isPutAway = (tab: ChromeTab): boolean => isSaved(tab) && tab.hibernated && tab.url === tab.savedUrl;

export const savedHere = (tab: ChromeTab): ChromeTab => ({ ...tab, savedUrl: tab.url, savedTitle: tab.title });

export function inGroup(tab: ChromeTab, group: string | null, groups: TabGroup[]): ChromeTab {
  const moved = { ...tab, group };
  if (group === null) return { ...moved, savedUrl: undefined, savedTitle: undefined };
  return isSaved(tab) || !isFavorites(groups.find(({ id }) => id === group)) ? moved : savedHere(moved);
}

export const isFavorites = (group: Pick<TabGroup, 'id' | 'title'> | undefined): boolean =>
  group !== undefined && (group.id === FAVORITES_GROUP_ID || group.title.trim().toLowerCase() === 'favorites');

/** Saved pages that the user has closed, as opposed to those put to sleep. */
const closed = new WeakSet<ChromeTab>();

export function putAway(tab: ChromeTab): ChromeTab {
  const { savedUrl: url = tab.url, savedTitle } = tab;
  const isElsewhere = URL.parse(url)?.host !== URL.parse(tab.url)?.host;
  const rests = {
    ...tab,
    url,
    title: savedTitle || (url === tab.url ? tab.title : ''),
    ...(isElsewhere && { favicon: undefined }),
    cachedUrl: url,
    goingTo: undefined,
    backStack: undefined,
    fwdStack: undefined,
    posted: undefined,
    loading: false,
    canGoBack: false,
    canGoForward: false,
    crashed: false,
    hibernated: true,
  };
  closed.add(rests);
  return rests;
}

export const wasPutAway = (tab: ChromeTab): boolean => closed.has(tab);
