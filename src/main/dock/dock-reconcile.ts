/** Brings an identity's durable dock in line with the dock that its windows show. Only records that differ are touched. */
import { dockStructure, ownerOf, UNGROUPED_APP_ID } from '../../shared/dock.ts';
import type { ChromeTab, DockApp, SessionPayload, TabGroup } from '../../shared/records.ts';
import { type DockAppRecord, UNGROUPED_ORDER } from './dock-file.ts';
import type { DockStore } from './dock-store.ts';

/**
 * Puts groups behind apps in one shared order: a group with order 2 is stored as 1002, after an
 * app whose order is below 1000.
 */
const GROUP_ORDER_BASE = 1000;

/**
 * Both kinds of container must bring these four fields. The rest is optional, since an app has no
 * chat fields and a group has no start page.
 */
type Container = Pick<DockAppRecord, 'appId' | 'type' | 'order' | 'pinned'> & Partial<DockAppRecord>;

/**
 * Works in a fixed sequence: containers are put before the tabs that name them as owner, and
 * unwanted containers go after their tabs were moved or closed. Session tabs are also put before
 * stale ones are closed, because closing the last tab of the store opens the default apps.
 */
export function reconcileDockStore(
  store: DockStore,
  session: Pick<SessionPayload, 'tabs' | 'apps' | 'activeTabId'> & { groups?: TabGroup[] },
): void {
  const { tabs, apps, groups } = dockStructure(session);
  const wanted = new Map<string, Container>(
    [...apps.map(fromApp), ...groups.map(fromGroup)].map((container) => [container.appId, container]),
  );
  // A tab can briefly outlive its app and must not disappear from the file because of that.
  const ownerId = (tab: ChromeTab) => (wanted.has(ownerOf(tab)) ? ownerOf(tab) : UNGROUPED_APP_ID);
  // The ungrouped container is wanted just while some tab falls back to it. Otherwise a stored one
  // is removed below like any other container that is no longer listed.
  if (tabs.some((tab) => ownerId(tab) === UNGROUPED_APP_ID)) {
    wanted.set(UNGROUPED_APP_ID, { appId: UNGROUPED_APP_ID, type: 'web', order: UNGROUPED_ORDER, pinned: false });
  }

  for (const container of wanted.values()) putContainer(store, container);
  for (const tab of tabs) putTab(store, tab, ownerId(tab), tab.id === session.activeTabId);
  const ids = new Set(tabs.map(({ id }) => id));
  for (const { tabId } of store.tabs) if (!ids.has(tabId)) store.closeTab(tabId);
  for (const { appId } of store.apps) if (!wanted.has(appId)) store.removeApp(appId);
  for (const container of wanted.values()) store.createApp(container); // restores groups removed with their last tab but still listed

  // Equal orders keep the sequence of the map, so an app comes before a group with the same
  // number.
  const order = [...wanted.values()].sort((a, b) => a.order - b.order).map(({ appId }) => appId);
  if (store.apps.some(({ appId }, position) => appId !== order[position])) store.reorderApps(order);
  store.arrangeTabs(tabs.map(({ id }) => id));
  const active = session.activeTabId;
  // An active id that names no tab of the session is ignored, and the store's own selection stays.
  if (active && active !== store.currentTabId && ids.has(active)) store.selectTab(active);
}

/** Updates the store when only pages changed: the titles, addresses, and icons of tabs. */
export function updateDockStore(store: DockStore, tabs: ChromeTab[], known: ChromeTab[]): void {
  // Compares by object identity and position, so both lists must have the same tabs in the same
  // places, and an unchanged tab must be the same object. A tab that the store lacks is skipped,
  // not created. Passing the stored owner means that no tab moves here.
  tabs.forEach((tab, position) => {
    const stored = tab === known[position] ? undefined : store.getTab(tab.id);
    if (stored) putTab(store, tab, stored.appId, false);
  });
}

function fromApp({ id, title, icon, startUrl, scope, order, pinned }: DockApp): Container {
  return { appId: id, type: 'pwa', title, icon, startUrl, scope, order, pinned };
}

function fromGroup({ id, title, icon, color, chatConversationId, chatConversationTitle, order }: TabGroup): Container {
  return {
    appId: id,
    type: 'group',
    title,
    icon,
    themeColor: color,
    chatConversationId,
    chatConversationTitle,
    order: GROUP_ORDER_BASE + order,
    pinned: false,
  };
}

const APP_CONTENT = ['title', 'icon', 'scope'] as const;
const GROUP_CONTENT = ['title', 'icon', 'scope', 'themeColor', 'chatConversationId', 'chatConversationTitle'] as const;

/**
 * Creates a missing container, and otherwise writes content and pinning separately, each just when
 * it differs. The ungrouped container has no content to update.
 */
function putContainer(store: DockStore, container: Container): void {
  const stored = store.getApp(container.appId);
  if (!stored) return void store.createApp(container);
  if (container.appId === UNGROUPED_APP_ID) return;
  const keys = container.type === 'group' ? GROUP_CONTENT : APP_CONTENT;
  const { startUrl } = container; // an app keeps its first start page; one without may find it in its manifest
  const foundStart = startUrl && !stored.startUrl ? { startUrl } : null;
  // A missing value and an empty string count as equal. If one key differs, the whole set of keys
  // is passed on, including those that are undefined.
  if (foundStart || keys.some((key) => (stored[key] ?? '') !== (container[key] ?? ''))) {
    store.setAppContent(container.appId, {
      ...Object.fromEntries(keys.map((key) => [key, container[key]])),
      ...foundStart,
    });
  }
  if (stored.pinned !== container.pinned) store.setPinned(container.appId, container.pinned);
}

/**
 * Creates the tab if the store lacks it, in the background unless it is the active one. For a
 * known tab, the owner and the page are checked separately, so a mere move causes no navigation.
 */
function putTab(store: DockStore, tab: ChromeTab, appId: string, active: boolean): void {
  const { id, url, title, favicon, backStack = [], fwdStack = [], posted, savedUrl, savedTitle } = tab;
  const page = { url, title, favicon, backStack, fwdStack, posted, savedUrl, savedTitle };
  const stored = store.getTab(id);
  if (!stored) return void store.createTab({ tabId: id, appId, customUrl: url, ...page, background: !active });
  if (stored.appId !== appId) store.moveTab(id, appId);
  // A stored tab without a url is compared by its customUrl, so a tab still at its first address
  // is not written again.
  const home = stored.url ?? stored.customUrl ?? '';
  if (
    home !== url ||
    (stored.title ?? '') !== title ||
    (stored.favicon ?? '') !== (favicon ?? '') ||
    stored.posted !== posted ||
    stored.savedUrl !== savedUrl ||
    stored.savedTitle !== savedTitle ||
    !sameAddresses(stored.backStack, backStack) ||
    !sameAddresses(stored.fwdStack, fwdStack)
  )
    store.navigateTab(id, page);
}

/**
 * A stored tab without a stack equals one with an empty stack. The sequence counts: the same
 * addresses in another order are a difference.
 */
const sameAddresses = (stored: string[] = [], next: string[]): boolean =>
  stored.length === next.length && stored.every((url, position) => url === next[position]);
