/**
 * The page API of an earlier frame, which consisted of separate views and popups that each talked to the main process. Hosts that still
 * have them lay the script `older-chrome-api` into their pages, where this table becomes the global `browser`, and answer its channels.
 * None of our windows does either.
 */
import type { DownloadRecord, UpdateStatus } from './records.ts';

/**
 * One entry of the list that `onDockApps` passes to its callback. Only `appId` is required, so
 * code that reads an entry must cope with each of the other fields being absent.
 */
export type SidebarApp = {
  appId: string;
  title?: string;
  icon?: string;
  order?: number;
  /** Open. */
  warm?: boolean;
  /** Running a task. */
  task?: boolean;
  pinned?: boolean;
  badge?: number;
};
/**
 * One entry of the list from `onTabs`, and of `tabs` in `__state`. Its `id` is a number like the
 * one that `switchTab` and `closeTab` take, while `app` is a string that links it to a
 * `SidebarApp`.
 */
export type SidebarTab = {
  id: number;
  /** The `appId` that it belongs to. */
  app: string;
  active?: boolean;
  title?: string;
  url?: string;
  favicon?: string;
  canGoBack?: boolean;
  canGoForward?: boolean;
  /** Its page accepts reports about itself. */
  hasFeedbackCallback?: boolean;
};
/**
 * Every field is optional, so an empty object is valid too, and the reader has to choose what
 * applies when one is absent.
 */
export type SidebarConfig = {
  role?: 'full' | 'rail' | 'topbar';
  side?: 'left' | 'right';
  /** The sidebar floats over the content. */
  autohide?: boolean;
  /** Distance from the window's left edge to the view's. */
  offsetX?: number;
};
export type MediaInUse = { video?: boolean; audio?: boolean; speaker?: boolean };
/** `pct` goes up to 100. */
export type SidebarDownload = Pick<DownloadRecord, 'id' | 'name' | 'received' | 'total' | 'state'> & { pct?: number };
/** The position of a control in its window. */
export type PopupAnchor = { left: number; right: number; bottom: number };

/**
 * Describes a call that is answered; nothing is sent here. `record` turns the arguments of the
 * method into the one value for the channel, and its parameters become those of the method.
 * Without `record`, `Given` is an empty list and the method takes no arguments. `as const`
 * matters: if `kind` were just a string, `Member` would give requests the result void instead of a
 * promise.
 */
const request = <Given extends unknown[] = []>(channel: string, record?: (...given: Given) => unknown) => ({
  kind: 'request' as const,
  channel,
  record,
});
/**
 * Like `request`, but without an answer to wait for, so the method returns void. Here `record` is
 * required.
 */
const message = <Given extends unknown[]>(channel: string, record: (...given: Given) => unknown) => ({
  kind: 'message' as const,
  channel,
  record,
});
/** `ask` is a request whose answer counts as the first event. */
const listener = <News = unknown>(channel: string, read = (news: unknown) => news as News, ask?: string) => ({
  kind: 'listener' as const,
  channel,
  read,
  ask,
});
/**
 * These requests share one channel and are told apart by `action`, which the type therefore
 * demands. For example, `switchTab(7)` is recorded as `{ action: 'switch', id: 7 }`.
 */
const control = <Given extends unknown[]>(record: (...given: Given) => { action: string }) =>
  request('browser:control', record);
/**
 * As a `read` function, it drops whatever came with the event, so the callback learns only that it
 * happened.
 */
const nothing = () => {};
/**
 * For methods whose single argument already is the record. It is typed as unknown, so the compiler
 * accepts any value from the caller.
 */
const same = (given: unknown) => given;

/**
 * Holds descriptions only; the methods are made from them elsewhere. Some entries share a channel
 * and differ just in their record: `dockBadges` gives `{}` and `setDockBadges` gives `{ on }`.
 * Where `extra` or `opts` is spread last, a key of the same name replaces the argument before it,
 * and leaving it out adds nothing. The type given to a `listener` is a cast without a check at run
 * time. `onUpdateStatus` passes undefined to keep the default `read` and still name its `ask`
 * channel.
 */
export const OLDER_CHROME_API = {
  newTab: control((url: string) => ({ action: 'new-tab', url })),
  newTabHere: control(() => ({ action: 'new-tab-here' })),
  navigate: control((id: number, url: string) => ({ action: 'navigate', id, url })),
  omniSearch: control((id: number | undefined, text: string) => ({ action: 'omni-search', id, text })),
  switchTab: control((id: number) => ({ action: 'switch', id })),
  closeTab: control((id: number) => ({ action: 'close', id })),
  back: control((id: number) => ({ action: 'back', id })),
  forward: control((id: number) => ({ action: 'forward', id })),
  goToIndex: control((id: number, index: number) => ({ action: 'go-to-index', id, index })),
  selectMedia: control((kind: string, deviceId: string) => ({ action: 'select-media', kind, deviceId })),

  action: request('browser:action', (action: string, extra?: object) => ({ action, ...extra })),
  stepDefaultZoom: request('browser:action', (dir: number) => ({ action: 'step-default-zoom', dir })),

  openHome: request('browser:open-home'),
  tabContextMenu: request('browser:tab-context-menu', (id: number) => ({ id })),
  reorderTabs: request('browser:reorder-tabs', (ids: number[]) => ({ ids })),
  moveTabToApp: request('browser:move-tab-to-app', (id: number, appId: string) => ({ id, appId })),

  showPopup: request('browser:show-popup', (id: string, opts?: object) => ({ id, ...opts })),
  hidePopup: request('browser:hide-popup', (id: string) => ({ id })),
  hideAllPopups: request('browser:hide-all-popups'),
  resizePopup: request('browser:resize-popup', (id: string, width: number, height: number) => ({ id, width, height })),
  closePopup: request('browser:close-popup'),
  flyout: request('browser:flyout', (action: string, extra?: object) => ({ action, ...extra })),

  openApp: request('browser:open-app', (appId: string) => ({ appId })),
  openAppUrl: request('browser:open-app', same),
  togglePin: request('browser:pin', (appId: string) => ({ appId })),
  contextMenu: request('browser:contextMenu', (appId: string) => ({ appId })),
  reorderDock: request('browser:reorder-dock', (appIds: string[]) => ({ appIds })),
  setAppIcon: request('browser:set-app-icon', same),
  sitesList: request('browser:sites-list'),

  openBinariesManager: request('browser:open-binaries-manager'),
  openPermissions: request('browser:open-permissions'),
  passkeyList: request('browser:passkey-list'),
  passkeyDelete: request('browser:passkey-delete', (credentialId: string) => ({ credentialId })),
  setSearchEngine: request('browser:set-search-engine', (id: string, queryUrl?: string) => ({ id, queryUrl })),
  dockBadges: request('browser:dock-badges', () => ({})),
  setDockBadges: request('browser:dock-badges', (on: boolean) => ({ on })),
  defaultBrowserStatus: request('browser:default-browser-status'),
  makeDefaultBrowser: request('browser:make-default-browser'),
  tabBarSide: request('browser:tabbar-side', () => ({})),
  setTabBarSide: request('browser:tabbar-side', (side: string) => ({ side })),
  setStripWidth: request('browser:set-strip-width', (width: number) => ({ width })),
  setSidebarWidth: request('browser:set-sidebar-width', (width: number) => ({ width })),

  mcpList: request('browser:mcp-list'),
  mcpCatalog: request('browser:mcp-catalog'),
  mcpAdd: request('browser:mcp-add', same),
  mcpRemove: request('browser:mcp-remove', (name: string) => ({ name })),
  mcpAuth: request('browser:mcp-auth', (name: string) => ({ name })),

  sessionsOpen: request('browser:sessions-open', (anchor?: PopupAnchor) => anchor ?? {}),
  sessionExpand: request('browser:sessions-expand', (sessionId: string) => ({ sessionId })),
  sessionOpenHere: request('browser:session-open-here', same),
  sessionSend: request('browser:session-send', same),
  sessionShutdown: request('browser:session-shutdown', (sessionId: string) => ({ sessionId })),
  sessionRename: request('browser:session-rename', (name: string) => ({ name })),

  feedback: request('browser:feedback-submit', same),
  checkForUpdates: request('check-for-updates'),
  installUpdate: request('install-update'),

  downloadAction: message('browser:download-action', (id: string, actionId: string) => ({ id, actionId })),

  onTabs: listener<SidebarTab[]>('browser:tabs'),
  onHistoryData: listener('browser:history-data'),
  onMedia: listener<MediaInUse>('browser:media'),
  onMediaKind: listener('browser:media-kind'),
  onDockApps: listener<SidebarApp[]>('browser:apps'),
  onTheme: listener<'light' | 'dark'>('browser:theme'),
  onThemeMode: listener<'light' | 'dark' | 'system'>('browser:theme-mode'),
  onAccountInfo: listener('browser:account-info'),
  onWindowState: listener<{ maximized: boolean }>('browser:window-state'),
  onFlyoutData: listener('browser:flyout-data'),
  onZoomLevel: listener('browser:zoom-level'),
  onDefaultZoom: listener('browser:default-zoom'),
  onTooltipText: listener<string>('browser:tooltip-text'),
  onVantleRefresh: listener('browser:vantle-refresh', nothing),
  onDockBadges: listener('browser:dock-badges'),
  onSidebarConfig: listener<SidebarConfig>('browser:sidebar-config'),
  onTabBarSide: listener('browser:tabbar-side'),
  onStripWidth: listener('browser:strip-width'),
  onIconPickerData: listener('browser:icon-picker-data'),
  onSitesList: listener('browser:sites-list-data'),
  onSitesRefresh: listener('browser:apps-refresh', nothing),
  onPopupFrame: listener('browser:popup-frame'),
  onSessionsData: listener('browser:sessions-data'),
  onSessionsBadge: listener('browser:sessions-badge', Boolean),
  onFeedbackReset: listener('browser:feedback-reset', (news) => news ?? { guestCapable: false }),
  onFeedbackShot: listener('browser:feedback-shot', (news) => news ?? null),
  onQuibnetState: listener('browser:quibnet-state'),
  onUpdateStatus: listener<UpdateStatus>('update-status', undefined, 'get-update-status'),
  onDownloads: listener<SidebarDownload[]>('browser:downloads'),
  onOpenDownloads: listener('browser:open-downloads', nothing),
};

/**
 * Derived from the value, so a new entry gets its method type by itself. Annotating the table with
 * a general type would lose the parameters of the single entries.
 */
type Table = typeof OLDER_CHROME_API;
/**
 * Turns a description into the type of its method. Listeners must be tested first: they have no
 * `record`, which is optional in the second test, so they would match there as well. `onTheme`
 * takes a callback for 'light' or 'dark' and returns nothing that could end the subscription,
 * `switchTab` becomes `(id: number) => Promise<unknown>`, and `downloadAction` returns void.
 */
type Member<Entry> = Entry extends { kind: 'listener'; read: (news: unknown) => infer News }
  ? (callback: (news: News) => void) => void
  : Entry extends { kind: infer Kind; record?: ((...given: infer Given) => unknown) | undefined }
    ? (...given: Given) => Kind extends 'request' ? Promise<unknown> : void
    : never;

/**
 * The methods of the table, plus `__state`, which has no entry there. Code that builds the methods
 * by going through the table must therefore add it separately. It returns its result directly, not
 * as a promise, and `activeId` can be null.
 */
export type OlderChromeApi = { [Name in keyof Table]: Member<Table[Name]> } & {
  /** The last known state of the tabs. */
  __state(): { tabs: SidebarTab[]; activeId: number | null };
};
