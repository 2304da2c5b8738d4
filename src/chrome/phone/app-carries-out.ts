/**
 * The phone's app owns the tabs, apps, and groups. What the frame would change in them becomes a request, and becomes visible once the
 * app has sent its new lists.
 */
import type { ChromePatch, ChromeState } from '../state/types.ts';

type Dock = Pick<ChromeState, 'tabs' | 'apps' | 'groups' | 'activeTabId' | 'activeAppId'>;
export type RoutedCommand = {
  command: string;
  args: Record<string, unknown>;
  /** Where the new tab belongs. The app opens it outside all groups, and is asked to move it once it exists. */
  group?: string;
};

const UNGROUPED = 'ungrouped';
const ownerOf = ({ app, group }: ChromeState['tabs'][number]): string => app ?? group ?? UNGROUPED;
const idsOf = (list: { id: string }[]): string[] => list.map(({ id }) => id);
const added = <T extends { id: string }>(before: T[], after: T[] = []): T | undefined => {
  const known = new Set(idsOf(before));
  return after.find(({ id }) => !known.has(id));
};
const isReordered = (before: { id: string }[], after: { id: string }[] | undefined): boolean =>
  after !== undefined && (before.length !== after.length || after.some(({ id }, index) => id !== before[index]?.id));

/**
 * The request that a patch becomes. The first change below that the patch contains is what the user did; the rest of the patch follows from
 * it. Null if the patch only concerns the frame.
 */
export function actionToInvoke(now: Dock, patch: ChromePatch): RoutedCommand | null {
  if (patch.tabPatch) return null;
  const { tabs, apps, groups, activeAppId, activeTabId } = patch;
  const app = added(now.apps, apps);
  if (app) return app.startUrl ? { command: 'navigate', args: { id: '', url: app.startUrl } } : null;
  if (activeAppId && activeAppId !== now.activeAppId && now.apps.some(({ id }) => id === activeAppId))
    return { command: 'open-app', args: { appId: activeAppId } };
  const tab = added(now.tabs, tabs);
  if (tab) {
    if (tab.app && tab.url && tab.app === activeAppId && now.apps.some(({ id }) => id === tab.app))
      return { command: 'open-app', args: { appId: tab.app } };
    const group = tab.group ? { group: tab.group } : {};
    return tab.url
      ? { command: 'navigate', args: { id: tab.id, url: tab.url }, ...group }
      : { command: 'new-tab', args: {}, ...group };
  }
  const closed = tabs && added(tabs, now.tabs);
  if (closed) return { command: 'close-tab', args: { id: closed.id } };
  const group = added(now.groups, groups);
  if (group) {
    const { id, title, icon, color } = group;
    return { command: 'create-group', args: { title, icon, color, tabId: tabs?.find((one) => one.group === id)?.id } };
  }
  const owners = new Map(now.tabs.map((one) => [one.id, ownerOf(one)]));
  const moved = tabs?.find((one) => owners.get(one.id) !== ownerOf(one));
  if (moved) return { command: 'move-tab', args: { tabId: moved.id, appId: ownerOf(moved) } };
  if (isReordered(now.apps, apps)) return { command: 'reorder-apps', args: { ids: idsOf(apps!) } };
  if (isReordered(now.tabs, tabs)) return { command: 'reorder-tabs', args: { ids: idsOf(tabs!) } };
  if (activeTabId && activeTabId !== now.activeTabId) return { command: 'select-tab', args: { id: activeTabId } };
  return null;
}
