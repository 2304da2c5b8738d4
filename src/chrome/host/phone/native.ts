/** What a phone's app puts into the page as the global `browser`: methods, any of which may be missing, and lists that it sends. */
export type NativeTabRecord = {
  id: string | number;
  /** The app or group that the tab belongs to. */
  app?: unknown;
  url: string;
  title?: string;
  favicon?: string;
  canGoBack?: boolean;
  canGoForward?: boolean;
  active?: boolean;
  badge?: number;
};
/** A dock entry: an app ("app", "pwa") or a group ("group"). An entry of any other kind holds tabs but isn't shown. */
export type NativeDockRecord = {
  appId: string;
  type?: string;
  title?: string;
  icon?: string;
  color?: string;
  order?: number;
  pinned?: boolean;
  selectedTabId?: string | null;
  startUrl?: string;
  scope?: string;
  badge?: number;
  /** Whether the group is collapsed. Applies until the user changes it in the frame, which remembers that itself. */
  collapsed?: boolean;
  chatConversationId?: unknown;
  chatConversationTitle?: unknown;
};
export type NativePendingPush = { id: string; projectId?: string; url: string };

type ListState = 'unconfigured' | 'bundled' | 'current' | 'stale' | 'error';
/** Times in seconds. */
type NativeList = { state: ListState; source: string; version: string; ruleCount: number; generatedAt: number };
export type NativeAdblockStatus = NativeList & { threat?: NativeList & { lastFailure: string | null } };

/** Updates from the app. Each kind has one listener, called immediately and after every change. */
type Told = {
  onTabs: NativeTabRecord[];
  onDockApps: NativeDockRecord[];
  onPendingPushes: NativePendingPush[];
  onBookmarks: unknown;
  onHistory: unknown;
  onRecentlyClosed: unknown;
  onChatConversations: unknown;
  onChatActionResult: unknown;
  onTheme: unknown;
  onAdblockState: boolean;
  onAdblockStatus: unknown;
  onExtensionState: unknown;
  onAccountInfo: unknown;
  onSiteCatalog: unknown;
  onFeedbackState: unknown;
  onMediaPlayback: unknown;
  onOriginMigration: unknown;
};
type Method = (...args: unknown[]) => unknown;
export type Native = { [Name in keyof Told]?: (listener: (value: Told[Name]) => void) => void } & {
  sitesList?: () => Promise<unknown>;
  sitesRefresh?: () => void;
  clearPushes?: (ids: string[]) => void;
  /** Puts the apps in this order. An app that is left out is removed. */
  reorderDock?: (ids: string[]) => void;
  /** Tells the app that the drawer has something to show. */
  sidebarRendered?: () => void;
} & { [name: string]: Method | undefined };
