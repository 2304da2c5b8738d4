/** The records that the main process and the chrome page exchange and store. The rules for them are in the other files of this folder. */
import type { ChromeConfig } from './chrome-config.ts';

export type { ChromeConfig };

/** Neither field set: the default identity. */
export type WindowIdentity = { privateSessionId?: string; profileId?: string };

export type ChromeTab = {
  id: string;
  app: string | null;
  group: string | null;
  url: string;
  title: string;
  loading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  hibernated: boolean;
  crashed: boolean;
  favicon?: string;
  cachedUrl?: string;
  /** The address that the user sent the tab to, until a page from there has loaded, or for as long as none can. */
  goingTo?: string;
  /** The addresses behind the current one, oldest first, and those ahead, nearest first. */
  backStack?: string[];
  fwdStack?: string[];
  /** The page is the response to a form. Its address alone leads elsewhere, often to the form as if it had never been sent. */
  posted?: true;
  /** Where a saved page was saved, and under which name. */
  savedUrl?: string;
  savedTitle?: string;
  badge?: number;
};

export type SplashColors = {
  bgLight: string;
  bgDark: string;
  inkLight: string;
  inkDark: string;
  waitLight: string;
  waitDark: string;
};

export type DockApp = {
  id: string;
  type: 'pwa';
  title: string;
  icon?: string;
  startUrl?: string;
  scope?: string;
  order: number;
  pinned: boolean;
  selectedTabId: string | null;
  badge?: number;
  splash?: SplashColors;
};

export type TabGroup = {
  id: string;
  title: string;
  icon?: string;
  color?: string;
  order: number;
  chatConversationId?: string;
  chatConversationTitle?: string;
};

export type SplitView = {
  left: string;
  right: string | null;
  ratio: number;
  /** The tab that came last, and the one whose pane it took. */
  newest?: { id: string; insteadOf: string };
};

export type DockStructure = { tabs: ChromeTab[]; apps: DockApp[]; groups: TabGroup[] };

/** A list for a receiver that has most of it: known records are sent as ids only. */
export type SentList<T> = (T | string)[];
export type SentDock = { tabs: SentList<ChromeTab>; apps: SentList<DockApp>; groups: SentList<TabGroup> };

/** What chrome-session.json keeps. */
export type SessionPayload = DockStructure & {
  activeTabId: string | null;
  activeAppId: string | null;
  split: SplitView | null;
  dockRevision?: number;
  /** The last `dockVersion` whose lists the window applied, on which its changes are based. */
  dockVersion?: number;
};

/** The data of "set-session". Records that main has from this window's last write, or has sent it since, need not be repeated. */
export type SessionWrite = Omit<SessionPayload, keyof DockStructure> & SentDock;

/**
 * Main's message to a window about the shared dock, on "vantle:state". The revision counts changes to its structure, the version every
 * change. Records that the window has already received need not be repeated. `renamed` maps ids assigned by this window to the ones their
 * tabs, apps, and groups have now.
 */
export type DockPatch = Partial<SentDock> & {
  dockRevision: number;
  dockVersion: number;
  renamed?: Record<string, string>;
};

/**
 * Answer to "set-session". `dockVersion` is the first version that contains the written changes; if others changed the dock meanwhile, main
 * sends the lists of that version as well. After any other answer, the change is not stored yet.
 */
export type SessionReply =
  | { ok: true; dockRevision: number; dockVersion: number }
  | { ok: false; reason: 'rate-limited'; limit: number; windowMs: number }
  | { ok: false; reason: 'unknown-records' };

export type SidebarSide = 'left' | 'right';
export type SidebarMode = 'full' | 'min' | 'top';
export type SectionMode = 'icons' | 'large' | 'small';

export type TranslationRules = {
  targetLanguage: string;
  alwaysLanguages: string[];
  neverLanguages: string[];
  alwaysSites: string[];
  neverSites: string[];
};

export type PanelPos = 'bottom' | 'left' | 'right';
export type PanelState = {
  kind: string;
  pos: PanelPos;
  size: number;
  /** The user has made the panel so large that the page has little room. */
  isLarge?: boolean;
};

export type WindowViewState = {
  activeTabId?: string;
  visibleTabIds?: string[];
  split?: SplitView | null;
  sidebar?: { side: SidebarSide; mode: SidebarMode; autohide: boolean; width: number };
  fullscreen?: boolean;
  panel?: PanelState | null;
};

export type ToastAction = { id: string; label: string; primary?: boolean };
export type Toast = {
  id: string;
  kind: 'info' | 'success' | 'update' | 'download';
  title: string;
  meta?: string;
  state?: 'progressing' | 'completed' | 'failed';
  pct?: number;
  downloads?: unknown[];
  actions?: ToastAction[];
  lifetime: 'auto' | 'sticky';
  durationMs?: number;
};

export type UpdateStatus = {
  status: 'idle' | 'checking' | 'available' | 'up-to-date' | 'downloading' | 'downloaded' | 'installing' | 'error';
  version?: string;
  checkedAt?: number;
  percent?: number;
  bytesPerSecond?: number;
  message?: string;
};

export type DownloadRecord = {
  id: string;
  name: string;
  path: string;
  received: number;
  total: number;
  state: 'progressing' | 'completed' | 'failed' | 'cancelled';
  /** Readable text: why the download failed, or where the file is if not in the downloads folder. */
  reason?: string;
  startedAt: number;
  finishedAt?: number;
};

export type AccountMenu = {
  loggedIn: boolean;
  userId?: string;
  name?: string;
  creditsUsd?: number;
  subscribed?: boolean;
  billingState?: 'ok' | 'funded' | 'lowBalance' | 'outOfBalance';
  searchEngineId?: string;
};

/** The content of the main menu. Private windows get nothing that belongs to an account. */
export type MenuInfo = {
  version: string;
  searchQueryUrl: string;
  zoomPct: number;
  isDefaultBrowser: boolean;
  /** The operating system: "linux", "darwin", or "win32". */
  platform: string;
  account: AccountMenu | null;
  accountAvailable?: false;
  localOnly?: true;
  reason?: string;
};
export type AdblockStats = { enabled: boolean; active: boolean; blocked: number };

export type ListedAccount = { userId: string; localId: string; name: string | null; current: boolean };
/** `rpId` identifies the site. Times are in milliseconds. */
export type Passkey = {
  credentialId: string;
  rpId: string;
  userName: string;
  userDisplayName: string;
  createdAt: number;
  lastUsed: number;
};
/** A password suggested for the page's field; main keeps it until it is requested. */
export type PasswordSuggestion = { webContentsId: number; requestId: string };
export type CatalogSite = { appId: string; title: string; icon?: string; url: string };
export type ClosedWindow = { id: string; tabIds: string[]; view: WindowViewState; closedAt: number };

export type SitePermState = 'allow' | 'block' | 'ask';
export type SitePerms = { origin: string; perms: { perm: string; state: SitePermState }[] };

/** CPU and memory use. Tabs of one site can share a process; each then shows all of its use, which counts once in the totals. */
export type ViewMetrics = { tabId: string; pid: number | null; cpu: number; memMb: number; shared: boolean };
export type Metrics = {
  views: ViewMetrics[];
  totals: { cpu: number; memMb: number; gpuCpu: number; gpuMemMb: number; live: number };
};

export type ToolServer = { name: string; status: string; transport: string; toolCount?: number };
export type Tool = {
  name: string;
  category: string;
  description: string;
  installed: boolean;
  version: string | null;
  /** The tool can be downloaded. */
  available: boolean;
  /** The system has one, which is used while none is installed. */
  inSystem: boolean;
};

/** How an extension has changed its button. Null means as in its manifest. */
export type ExtensionActionState = {
  badgeText: string;
  badgeColor: string | null;
  title: string | null;
  icon: string | null;
  popup: string | null;
};
export type ExtensionDigest = {
  defaultTitle: string | null;
  defaultIcon: string | null;
  defaultPopup: string | null;
  permissions: string[];
  host_permissions: string[];
  content_matches: string[];
  /** The extension has a background page, which can access all tabs whatever else its manifest says. */
  reachesTabs: boolean;
};
export type InstalledExtension = { id: string; name: string; enabled: boolean; version: string; origin: string };
export type ExtensionListState = {
  installed: InstalledExtension[];
  states: Record<string, ExtensionActionState>;
  manifests: Record<string, ExtensionDigest>;
};

/** Data that the chrome page reads before its first render; the engine defines it as the global `vantleBoot`. */
export type ChromeBoot = {
  identity: WindowIdentity;
  /** The only partition in which this window may open guests. */
  partition: string;
  settings: import('./settings.ts').Settings;
  /** Maximum number of live guests from QUIB_MAX_LIVE_TABS: empty for the default, "0" for no limit. */
  maxLive: string;
  /** The operating system: "linux", "darwin", or "win32". */
  os: string;
  theme: 'light' | 'dark';
  /** What the window will show first, if known: that page loads while the frame is still loading. */
  first?: FirstPage | undefined;
};
export type FirstPage = {
  /** Absent if the window shows two pages side by side, or none. */
  url?: string;
  /** The tab that has shown it before. */
  tabId?: string;
  config: ChromeConfig;
  panel: PanelState | null;
  fullscreen: boolean;
  /** The user had this page open here when the window closed or the browser ended. */
  isRestored: boolean;
  /** The frame's last appearance, as markup. */
  picture?: string;
};
