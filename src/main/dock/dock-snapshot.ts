/** The durable dock as the chrome page's records, and the sentence about what a damaged file cost. */
import type { ChromeTab, DockApp, DockStructure, TabGroup } from '../../shared/records.ts';
import type { DockAppRecord, DockTabRecord } from './dock-file.ts';
import type { DockStore } from './dock-store.ts';
import { resolveSplash } from './splash.ts';

export type DockSnapshot = DockStructure & { activeTabId: string | null; activeAppId: string | null };

/**
 * Looks up the owner of each tab and splits the containers by type. The ungrouped container is
 * neither an app nor a group, so it is in no list, and its tabs have neither app nor group. The
 * order of an app or group is its index within its own list: stored groups with orders 1000 and
 * 1004 become 0 and 1.
 */
export function dockSnapshotPatch(apps: DockAppRecord[], tabs: DockTabRecord[], currentTabId: string): DockSnapshot {
  const containers = new Map(apps.map((app) => [app.appId, app]));
  const shown = tabs.map((tab) => toTab(tab, containers.get(tab.appId)));
  return {
    tabs: shown,
    apps: apps.filter(({ type }) => type === 'pwa').map(toApp),
    groups: apps.filter(({ type }) => type === 'group').map(toGroup),
    activeTabId: currentTabId || null,
    activeAppId: shown.find(({ id }) => id === currentTabId)?.app ?? null,
  };
}

/**
 * Returns null after a normal load. An unreadable file takes precedence over the counts, even if
 * some tabs could be kept. Otherwise the nonzero counts are joined: 2 rejected apps and 2 rejected
 * tabs give "skipped 4 malformed Dock records".
 */
export function dockRecoveryMessage({
  hadLoadRecovery,
  loadRecovery,
}: Pick<DockStore, 'hadLoadRecovery' | 'loadRecovery'>): string | null {
  if (!hadLoadRecovery) return null;
  const { unreadableFile, rejectedApps, rejectedTabs, repairedTabs, repairedSelections } = loadRecovery;
  if (unreadableFile)
    return 'The Dock file was unreadable. Safe defaults were loaded; no recovered records were silently discarded.';
  const skipped = rejectedApps + rejectedTabs;
  const details = [
    skipped > 0 && `skipped ${skipped} malformed Dock record${skipped === 1 ? '' : 's'}`,
    repairedTabs > 0 &&
      `moved ${repairedTabs} tab${repairedTabs === 1 ? '' : 's'} with a missing container to Ungrouped`,
    repairedSelections > 0 && `repaired ${repairedSelections} stale selection${repairedSelections === 1 ? '' : 's'}`,
  ];
  return `Valid Dock items were kept; ${details.filter(Boolean).join('; ')}.`;
}

function toApp(app: DockAppRecord, order: number): DockApp {
  const { appId: id, title = '', icon, startUrl, scope, pinned, selectedTabId } = app;
  return {
    id,
    type: 'pwa',
    title,
    icon,
    startUrl,
    scope,
    order,
    pinned,
    selectedTabId: selectedTabId || null,
    splash: resolveSplash(app),
  };
}

/**
 * Empty optional fields are left out entirely, so the record has no key for them instead of an
 * undefined value.
 */
function toGroup(
  { appId: id, title = '', icon, themeColor: color, chatConversationId, chatConversationTitle }: DockAppRecord,
  order: number,
): TabGroup {
  return {
    id,
    title,
    order,
    ...(icon && { icon }),
    ...(color && { color }),
    ...(chatConversationId && { chatConversationId }),
    ...(chatConversationTitle && { chatConversationTitle }),
  };
}

/** An app shows one tab; its other tabs appear among the loose ones. */
function toTab(tab: DockTabRecord, owner: DockAppRecord | undefined): ChromeTab {
  // An empty url also falls back to customUrl, so a tab that has not navigated yet still has an
  // address.
  const { tabId: id, url, customUrl, title = '', favicon, backStack, fwdStack, posted } = tab;
  const { savedUrl, savedTitle, hibernated } = tab;
  // If an app has selected t1, its tab t2 gets neither app nor group and appears loose. While the
  // app has no selection, each of its tabs counts as shown in it.
  const inApp = owner?.type === 'pwa' && (!owner.selectedTabId || owner.selectedTabId === id);
  return {
    id,
    app: inApp ? owner.appId : null,
    group: owner?.type === 'group' ? owner.appId : null,
    url: url || customUrl || '',
    title,
    ...(favicon && { favicon }),
    loading: false,
    canGoBack: !!backStack?.length,
    canGoForward: !!fwdStack?.length,
    ...(backStack?.length && { backStack }),
    ...(fwdStack?.length && { fwdStack }),
    ...(posted && { posted }),
    ...(savedUrl && { savedUrl, savedTitle }),
    hibernated: hibernated === true,
    crashed: false,
  };
}
