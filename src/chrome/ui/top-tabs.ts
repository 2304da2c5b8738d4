/** Which website tabs the tab strip of the top bar lists. null means all of them. */
import { UNGROUPED_SECTION } from '../../shared/chrome-config.ts';
import type { ChromeTab, TabGroup } from '../../shared/records.ts';

export const TOP_GROUP_UNGROUPED = UNGROUPED_SECTION;
export const ALL_ROW = 'top-group:all';

export const websiteTabs = (tabs: ChromeTab[]): ChromeTab[] => tabs.filter((tab) => !tab.app);

export function topStripTabs(tabs: ChromeTab[], group: string | null): ChromeTab[] {
  const websites = websiteTabs(tabs);
  return group === null ? websites : websites.filter((tab) => (tab.group ?? TOP_GROUP_UNGROUPED) === group);
}

/** The group that the user has chosen, unless that would hide the active website. */
export function effectiveTopGroup(
  stored: string | null,
  groups: TabGroup[],
  tabs: ChromeTab[],
  activeTabId: string | null,
): string | null {
  const kept = stored === TOP_GROUP_UNGROUPED || groups.some(({ id }) => id === stored) ? stored : null;
  if (kept === null || topStripTabs(tabs, kept).length === 0) return kept;
  const active = tabs.find(({ id }) => id === activeTabId);
  return !active || active.app ? kept : (active.group ?? TOP_GROUP_UNGROUPED);
}

export function tabToActivateForGroup(
  tabs: ChromeTab[],
  group: string | null,
  activeTabId: string | null,
): string | null {
  const listed = topStripTabs(tabs, group);
  return listed.some(({ id }) => id === activeTabId) ? null : (listed[0]?.id ?? null);
}

/** The group for a new tab. undefined means that the tab takes its opener's group. */
export function newTabGroupFor(group: string | null): string | null | undefined {
  if (group === null) return undefined;
  return group === TOP_GROUP_UNGROUPED ? null : group;
}

export function topGroupLabel(group: string | null, groups: TabGroup[]): string {
  if (group === null) return 'All tabs';
  return group === TOP_GROUP_UNGROUPED ? 'Ungrouped' : groups.find(({ id }) => id === group)?.title || 'Group';
}
