import type { ChromeTab } from '../../shared/records.ts';

/** What to call a tab by: the page that it shows, or the one that the user waits for, which has neither name nor icon yet. */
export const shownPage = (tab: ChromeTab): ChromeTab =>
  tab.goingTo && !tab.hibernated ? { ...tab, url: tab.goingTo, title: '', favicon: undefined } : tab;
