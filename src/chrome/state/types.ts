/**
 * The store of a chrome page: everything that its window shows. Records are immutable: a record that has not changed stays the same
 * object.
 */
import type { ReactNode } from 'react';
import type {
  AccountMenu,
  CatalogSite,
  ChromeConfig,
  ChromeTab,
  DockApp,
  DownloadRecord,
  ExtensionListState,
  PanelState,
  SidebarSide,
  SplitView,
  TabGroup,
  Toast,
  UpdateStatus,
} from '../../shared/records.ts';
import type { ContextMenuParams } from '../../shared/bridge/pages.ts';
import type { WindowProfile } from '../../shared/bridge/shell.ts';
import type { CertificateQuestion, ScreenQuestion, PermissionQuestion } from '../../shared/bridge/permissions.ts';
import type { ThreatFeedback } from '../../shared/bridge/threats.ts';
import type { BookmarkFormat, ImportedVisits, ImportFolder, TreeFolder } from '../../shared/import-records.ts';
import type { ImportableSearchEngine } from '../../shared/importable-search-engine.ts';
import type { ChatShare } from '../../shared/chat-share.ts';

export type ChromeState = {
  primaryWindow: boolean;
  privateWindow: boolean;
  profile: WindowProfile | null;
  tabs: ChromeTab[];
  apps: DockApp[];
  groups: TabGroup[];
  activeTabId: string | null;
  activeAppId: string | null;
  theme: 'light' | 'dark';
  themeSource: 'system' | 'light' | 'dark';
  /** The tab whose page is in full screen. */
  fullscreenTabId: string | null;
  split: SplitView | null;
  config: ChromeConfig;
  ui: ChromeUiState;
  downloads: DownloadRecord[];
  toasts: Toast[];
  update: UpdateStatus;
  extensions: ExtensionListState;
};

/** A page to save that no tab shows. */
export type SavedPage = Pick<ChromeTab, 'url' | 'title'>;

/** The dialogs that are about something, and what that is. Each has its own field in `ui`, which holds it while the dialog is open. */
export type DialogAbout = {
  appDialog: { mode: 'new' } | { mode: 'rename'; appId: string };
  appStore: true;
  bookmarkImportReview: BookmarkImportReview;
  chatRemove: { id: string; title: string };
  chatSettings: { id: string; title: string };
  /** `tabId` is the tab it came from. */
  /** `webContentsId` belongs to the page itself, which may be a popup over its tab. */
  chatShareDialog: ChatShare & { tabId: string; webContentsId: number };
  clearData: { host: string };
  extensions: true;
  favoritePicker: { tabId: string } | { popup: SavedPage };
  groupChatDialog: { groupId: string };
  groupDialog:
    | { mode: 'new'; tabId: string; saves?: true }
    | { mode: 'new'; popup: SavedPage }
    | { mode: 'edit'; groupId: string };
  groupTabChatDialog: { groupId: string };
  newChat: true;
  protection: true;
  reader: ReaderView;
  sitePerms: true;
  threatFeedback: ThreatFeedback;
};

/** What is open over the frame. null, false, and undefined mean closed. */
export type ChromeUiState = { [Name in keyof DialogAbout]?: DialogAbout[Name] | null } & {
  cmdk: boolean;
  /** Whether the main menu is open. A name opens it at the row with that name, including the row's submenu. */
  quibMenu: boolean | string;
  fullscreen: boolean;
  revealSide: SidebarSide | null;
  find: boolean;
  /** The tab in which the last search found nothing. */
  findsNothing: string | null;
  contextMenu: ContextMenuRequest | null;
  /** The open panel. A brief one isn't reopened at the next start. */
  panel: (PanelState & { isBrief?: true }) | null;
  /** What the panel has yet to share with the chat. */
  chatShare: ChatShare | null;
  /** The rail's menu of conversations. */
  chatMenu: boolean;
  /** Whether anything was imported in the last review of another browser's data. */
  hasImported?: boolean;
  /** The name of a dialog that isn't about anything in particular. */
  dialog: string | null;
  permission: PermissionQuestion | null;
  displayMedia: ScreenQuestion | null;
  certPrompt: CertificateQuestion | null;
  account: AccountMenu | null;
  /** Address prefix of the chosen search engine, from the main process. */
  searchQueryUrl?: string;
} & PhoneUiState;

/** What a phone's app reports of itself. */
type PhoneUiState = {
  menuInfo?: { version: string; searchQueryUrl: string };
  /** The catalog stays here while it is requested again. */
  siteCatalog?: CatalogSite[];
  siteCatalogStatus?: 'loading' | 'ready' | 'error';
  feedbackShot?: string;
};

/** The fields of one tab, or fields of the store, where `ui` is merged one level deep. */
export type ChromePatch =
  | { tabPatch: { id: string; patch: Partial<ChromeTab> } }
  | (Partial<Omit<ChromeState, 'ui'>> & { ui?: Partial<ChromeUiState>; tabPatch?: undefined });

/** A patch, or a function that creates one from the newest state. */
export type ChromeAction = ChromePatch | ((state: ChromeState) => ChromePatch);
export type Dispatch = (action: ChromeAction) => void;

/** What the operations on tabs, apps, and groups read and write. */
export type DockSlice = Pick<ChromeState, 'tabs' | 'apps' | 'groups' | 'activeTabId' | 'activeAppId'>;

/** What commands and menu rows work with. */
export type CommandContext = {
  state: ChromeState;
  getState(): ChromeState;
  dispatch: Dispatch;
  run: RunCommand;
};
export type RunCommand = (command: string, argument?: string) => void;

export type PaneHandle = { closeAll(): void };

export type MenuRow = {
  id: string;
  label: ReactNode;
  icon?: ReactNode;
  /** A second line. */
  description?: string;
  /** At the row's end: a state as text. */
  value?: string;
  /** At the row's end: a shortcut. */
  accel?: string;
  checked?: boolean;
  disabled?: boolean;
  danger?: boolean;
  accent?: boolean;
  /** Shown on hover; for a disabled row, the reason. */
  title?: string;
  /** The rows of a submenu, or what renders a pane in its place. */
  submenu?: MenuItem[] | ((handle: PaneHandle) => ReactNode);
  /** Handles its own pointer events and never picks the row. */
  control?: ReactNode;
  /** What the left and right arrows do on a row with a control. */
  step?: (direction: -1 | 1) => void;
  /** What the control shows, for screen readers. */
  spoken?: string;
  /** What happens when the row is chosen. */
  run?(context: CommandContext): unknown;
  /** Choosing the row keeps the menu open. */
  stays?: boolean;
};
export type MenuHeading = { heading: true; label: ReactNode; value?: string };
export type MenuSeparator = { separator: true };
export type MenuItem = MenuRow | MenuHeading | MenuSeparator;

export type ContextMenuRequest = {
  kind: 'page' | 'chrome' | 'chat' | 'section' | 'group' | 'app' | 'tab';
  x: number;
  y: number;
  targetId?: string;
  items: MenuItem[];
  page?: ContextMenuParams;
  touch?: boolean;
  /** Where the user has pressed before the menu was drawn. */
  pressedAt?: { x: number; y: number };
};

export type ReaderView = {
  tabId: string;
  title: string;
  byline: string;
  siteName: string;
  url: string;
  content: string;
  excerpt: string;
};

/** What the review dialog shows before anything is imported. */
export type BookmarkImportReview =
  | { kind: 'bookmarks'; format: BookmarkFormat; folders: ImportFolder[] }
  | ({
      kind: 'firefox';
      format: 'firefox-places';
      folders: TreeFolder[];
      bookmarkTruncated: number;
    } & ImportedVisits)
  | ({ kind: 'history'; format: 'chromium-history' } & ImportedVisits)
  | { kind: 'settings'; format: 'chromium-preferences'; searchEngine: ImportableSearchEngine };
