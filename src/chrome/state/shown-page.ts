import type { ChromeTab } from '../../shared/records.ts';

/**
 * The name and address to show for a tab: those of its page, or of the page that the user is waiting for, which has no name or icon yet.
 */
export const shownPage = (tab: ChromeTab): ChromeTab =>
  tab.goingTo && !tab.hibernated ? { ...tab, url: tab.goingTo, title: '', favicon: undefined } : tab;
