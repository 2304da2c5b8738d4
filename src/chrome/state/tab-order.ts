/** The order of the sidebar, which shortcuts follow too: open tabs come before the folders of saved pages. */
import type { ChromeTab, TabGroup } from '../../shared/records.ts';
import { isFavorites, isPutAway } from './saved-tab.ts';
import type { ChromeState } from './types.ts';

/**
 * The sections in sidebar order. Null stands for the tabs without a group. A group's first tab decides what it is: a page saved among open
 * tabs doesn't move them all, nor does a tab opened in a folder.
 */
export function sectionsInOrder(
  groups: TabGroup[],
  tabs: Iterable<Pick<ChromeTab, 'group' | 'savedUrl'>>,
): (TabGroup | null)[] {
  const saves = new Map<string | null, boolean>();
  for (const { group, savedUrl } of tabs) if (!saves.has(group)) saves.set(group, Boolean(savedUrl));
  const sorted = groups.toSorted((a, b) => a.order - b.order);
  const holdsSaved = (group: TabGroup) => saves.get(group.id) === true || isFavorites(group);
  return [...sorted.filter((group) => !holdsSaved(group)), null, ...sorted.filter(holdsSaved)];
}

/** The tabs in sidebar order, without saved pages that aren't open. */
export function tabsInOrder({ tabs, apps, groups }: Pick<ChromeState, 'tabs' | 'apps' | 'groups'>): ChromeTab[] {
  const open = tabs.filter((tab) => !isPutAway(tab));
  const owners = [
    ...apps.toSorted((a, b) => a.order - b.order).map(({ id }) => id),
    ...sectionsInOrder(groups, tabs).map((group) => group?.id ?? null),
  ];
  const places = new Map(owners.map((id, place) => [id, place]));
  const placeOf = ({ app, group }: ChromeTab) => places.get(app ?? group) ?? owners.length;
  return open.toSorted((a, b) => placeOf(a) - placeOf(b));
}
