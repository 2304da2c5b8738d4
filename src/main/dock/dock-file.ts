/** What dock-store.json holds, and how a damaged or older file is read: whatever can be kept is kept. */

export type DockAppRecord = {
  appId: string;
  type: 'pwa' | 'web' | 'app' | 'group';
  title?: string;
  /** A URL, or the name of a group's icon. */
  icon?: string;
  startUrl?: string;
  scope?: string;
  display?: string;
  /** A group's color, or the color that a web app specifies. */
  themeColor?: string;
  backgroundColor?: string;
  themeColorDark?: string;
  backgroundColorDark?: string;
  foregroundColor?: string;
  foregroundColorDark?: string;
  shortcuts?: unknown[];
  iconSet?: unknown[];
  permissions?: Record<string, unknown>;
  chatConversationId?: string;
  chatConversationTitle?: string;
  brandSig?: string;
  order: number;
  /** Stays in the dock when its last tab closes. */
  pinned: boolean;
  /** The app's last visible tab; empty for none. */
  selectedTabId: string;
  rev: string;
};

export type DockTabRecord = {
  tabId: string;
  appId: string;
  url?: string;
  title?: string;
  favicon?: string;
  /** The address that the tab was created with, until its first navigation. */
  customUrl?: string;
  /** The address and title under which a page was saved. Older versions write neither. */
  savedUrl?: string;
  savedTitle?: string;
  backStack?: string[];
  fwdStack?: string[];
  /** The page is the response to a form, which its address alone doesn't bring back. */
  posted?: true;
  hibernated?: true;
  order: number;
  /** 0 for a tab that was never viewed. */
  lastActive: number;
  rev: string;
};

export type DockLoadRecovery = {
  rejectedApps: number;
  rejectedTabs: number;
  repairedTabs: number;
  repairedSelections: number;
  unreadableFile: boolean;
};

export type PersistedDock = {
  apps: DockAppRecord[];
  tabs: DockTabRecord[];
  currentTabId: string;
  seedVersion: number | null;
  /** See `DockStore.isNew`. */
  isNew: boolean;
  /** False for files from older versions, in which apps could not stay in the dock without a tab. */
  keepsDefaults: boolean;
  recovery: DockLoadRecovery;
};

/** Files with a lower number, or none, get the default apps they are missing. */
export const SEED_VERSION = 3;
export const UNGROUPED_ORDER = 2000;

const APP_TEXTS = [
  'title',
  'icon',
  'startUrl',
  'scope',
  'display',
  'themeColor',
  'backgroundColor',
  'themeColorDark',
  'backgroundColorDark',
  'foregroundColor',
  'foregroundColorDark',
  'brandSig',
] as const;
const TAB_TEXTS = ['url', 'title', 'favicon', 'customUrl', 'savedUrl', 'savedTitle'] as const;

export const noRecovery = (): DockLoadRecovery => ({
  rejectedApps: 0,
  rejectedTabs: 0,
  repairedTabs: 0,
  repairedSelections: 0,
  unreadableFile: false,
});

export function sanitizePersistedDock(value: unknown): PersistedDock {
  const recovery = noRecovery();
  const file = asRecord(value);
  if (!file)
    return {
      apps: [],
      tabs: [],
      currentTabId: '',
      seedVersion: SEED_VERSION,
      isNew: false,
      keepsDefaults: true,
      recovery: { ...recovery, unreadableFile: true },
    };
  recovery.unreadableFile = !Array.isArray(file.apps) || !Array.isArray(file.tabs);

  const apps = readList(file.apps, 'appId', readApp);
  recovery.rejectedApps = apps.rejected;
  const tabs = readList(file.tabs, 'tabId', readTab);
  recovery.rejectedTabs = tabs.rejected;

  const containers = new Map(apps.kept.map((app) => [app.appId, app]));
  for (const tab of tabs.kept) {
    if (containers.has(tab.appId)) continue;
    tab.appId = 'ungrouped';
    recovery.repairedTabs++;
  }
  if (recovery.repairedTabs > 0 && !containers.has('ungrouped')) {
    apps.kept.push({
      appId: 'ungrouped',
      type: 'web',
      order: UNGROUPED_ORDER,
      pinned: false,
      selectedTabId: '',
      rev: '',
    });
  }
  repairSelections(apps.kept, tabs.kept, recovery);

  const wanted = asId(file.currentTabId);
  const current = tabs.kept.some(({ tabId }) => tabId === wanted) ? wanted : (tabs.kept[0]?.tabId ?? '');
  if (wanted && current !== wanted) recovery.repairedSelections++;
  return {
    apps: apps.kept,
    tabs: tabs.kept,
    currentTabId: current,
    seedVersion: asNumber(file.seedVersion),
    isNew: file.isNew === true,
    keepsDefaults: file.keepsDefaults === true,
    recovery,
  };
}

function readApp(raw: Record<string, unknown>, appId: string, position: number): DockAppRecord {
  const type = (['pwa', 'web', 'app', 'group'] as const).find((kind) => kind === raw.type) ?? 'web';
  const app: DockAppRecord = {
    appId,
    type,
    order: asNumber(raw.order) ?? position,
    pinned: raw.pinned === true,
    selectedTabId: asId(raw.selectedTabId),
    rev: asText(raw.rev),
  };
  for (const key of APP_TEXTS) if (typeof raw[key] === 'string') app[key] = raw[key];
  for (const key of ['shortcuts', 'iconSet'] as const) if (Array.isArray(raw[key])) app[key] = raw[key].slice(0, 100);
  const permissions = asRecord(raw.permissions);
  if (permissions) app.permissions = permissions;
  if (type !== 'group') return app;
  const id = cleanText(raw.chatConversationId, 160);
  if (id) app.chatConversationId = id;
  const title = cleanText(raw.chatConversationTitle, 120);
  if (title) app.chatConversationTitle = title;
  return app;
}

function readTab(raw: Record<string, unknown>, tabId: string, position: number): DockTabRecord {
  const tab: DockTabRecord = {
    tabId,
    appId: asId(raw.appId),
    order: asNumber(raw.order) ?? position,
    lastActive: asNumber(raw.lastActive) ?? 0,
    rev: asText(raw.rev),
  };
  for (const key of TAB_TEXTS) if (typeof raw[key] === 'string') tab[key] = raw[key];
  for (const key of ['backStack', 'fwdStack'] as const) {
    if (Array.isArray(raw[key])) tab[key] = raw[key].filter((url) => typeof url === 'string').slice(0, 250);
  }
  for (const key of ['posted', 'hibernated'] as const) if (raw[key] === true) tab[key] = true;
  return tab;
}

function readList<T>(
  value: unknown,
  key: string,
  read: (raw: Record<string, unknown>, id: string, position: number) => T,
): { kept: T[]; rejected: number } {
  const entries = Array.isArray(value) ? value : [];
  const seen = new Set<string>();
  const kept: T[] = [];
  entries.forEach((entry, position) => {
    const raw = asRecord(entry);
    const id = asId(raw?.[key]);
    if (!raw || !id || seen.has(id)) return;
    seen.add(id);
    kept.push(read(raw, id, position));
  });
  return { kept, rejected: entries.length - kept.length };
}

function repairSelections(apps: DockAppRecord[], tabs: DockTabRecord[], recovery: DockLoadRecovery): void {
  const owners = new Map(tabs.map(({ tabId, appId }) => [tabId, appId]));
  for (const app of apps) {
    if (!app.selectedTabId || owners.get(app.selectedTabId) === app.appId) continue;
    app.selectedTabId = tabs.find(({ appId }) => appId === app.appId)?.tabId ?? '';
    recovery.repairedSelections++;
  }
}

const asRecord = (value: unknown): Record<string, unknown> | null =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : null;
const asId = (value: unknown): string => (typeof value === 'string' && value.length <= 200 ? value : '');
const asText = (value: unknown): string => (typeof value === 'string' ? value : '');
const asNumber = (value: unknown): number | null => (Number.isFinite(value) ? (value as number) : null);

/** Removes invisible characters and those that change the text direction. */
const cleanText = (value: unknown, limit: number): string =>
  asText(value)
    .replace(/[\u0000-\u001f\u007f\u202a-\u202e]/g, '')
    .trim()
    .slice(0, limit);
