/** What a phone's app puts into the page as the global `browser`: methods that it may lack, and lists of which it tells. */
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
/** An app ("app", "pwa") or a group ("group"). What is neither holds tabs without showing. */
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
  /** Counts until the user folds or unfolds the group in the frame, which remembers that by itself. */
  collapsed?: boolean;
  chatConversationId?: unknown;
  chatConversationTitle?: unknown;
};
export type NativePendingPush = { id: string; projectId?: string; url: string };

type ListState = 'unconfigured' | 'bundled' | 'current' | 'stale' | 'error';
/** Times in seconds. */
type NativeList = { state: ListState; source: string; version: string; ruleCount: number; generatedAt: number };
export type NativeAdblockStatus = NativeList & { threat?: NativeList & { lastFailure: string | null } };

/** Each is told to one listener, at once and after every change. */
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
  /** All apps in their order. One that is left out is removed. */
  reorderDock?: (ids: string[]) => void;
  /** The drawer has something to show. */
  sidebarRendered?: () => void;
} & { [name: string]: Method | undefined };
