/**
 * Every command that the chrome page may send to the main process, with what it takes and what it answers. The chrome page,
 * the bridge script and the main process are built from this one table and refuse whatever is not in it.
 */
import type {
  AdblockStats,
  CatalogSite,
  ChromeConfig,
  ClosedWindow,
  DownloadRecord,
  ExtensionListState,
  ListedAccount,
  MenuInfo,
  Metrics,
  Passkey,
  SessionReply,
  SessionWrite,
  SitePerms,
  SitePermState,
  Tool,
  ToolServer,
  WindowViewState,
} from '../records.ts';
import { type AnswerOf, type ArgumentsOf, declared, type Refused } from './declared.ts';

type Done = { ok: true };
type Outcome = { ok: boolean };
type Failed = { ok: false; error: string };
/** Names a visited page of the calling window. */
type Guest = { webContentsId: number };

/** Nobody answers it yet, apart from windows in which it is refused. Whoever brings the capability declares it. */
const unanswered = declared<() => Refused | null>();

export const VANTLE_COMMANDS = {
  // Tabs, apps and the dock
  'new-tab': declared<(tab: { url: string }) => null>(),
  'select-tab': unanswered,
  'close-tab': unanswered,
  'open-app': declared<(app: { appId: string }) => null>(),
  navigate: declared<(to: { id: string; url: string }) => null>(),
  'reorder-apps': unanswered,
  'reorder-tabs': unanswered,
  'move-tab': unanswered,
  'rename-app': unanswered,
  pin: unanswered,
  'sites-catalog': declared<() => CatalogSite[]>(),
  /** A data URL. */
  'fetch-icon': declared<(icon: { url: string }) => string | Refused | null>(),

  // Guest content, page tools, chat and the phone's menu rows
  'guest-navigate': unanswered,
  'guest-reload': unanswered,
  'guest-back': unanswered,
  'guest-forward': unanswered,
  'guest-snapshot': unanswered,
  /** A data URL. Without a live page it is the picture taken last. */
  'capture-webview': declared<(tab: Guest & { tabId: string }) => string | null>(),
  'capture-chat-share': declared<(page: Guest) => string | null>(),
  'chat-extraction-authorize': unanswered,
  'chat-extraction-preview': unanswered,
  'share-chat': unanswered,
  'remember-thumb': declared<(tab: Guest & { tabId: string }) => null>(),
  'add-site': unanswered,
  'reader-toggle': unanswered,
  'open-billing': unanswered,
  'open-account': unanswered,
  'toggle-theme': unanswered,
  'theme-system': unanswered,
  'theme-light': unanswered,
  'theme-dark': unanswered,
  'close-drawer': unanswered,
  'create-site': unanswered,
  'add-catalog-site': unanswered,
  'open-sessions': unanswered,
  'create-group': unanswered,
  'open-chat-conversation': unanswered,
  'chat-action': unanswered,
  'set-group-chat-association': unanswered,
  'print-webview': declared<(page: Guest) => Outcome>(),
  'picture-in-picture': declared<(page: Partial<Guest>) => null>(),
  'page-translation':
    declared<(page: Partial<Guest> & { action: 'translate' | 'restore'; targetLanguage?: string }) => null>(),
  'page-translation-info': unanswered,
  'media-control-list': unanswered,
  'media-control': declared<(page: (Guest | { tabId: string }) & { action: 'toggle' }) => null>(),
  'spell-add-word': declared<(add: { word: string }) => Outcome>(),
  /** Works on the focused field of the chrome page. */
  'chrome-edit':
    declared<
      (
        edit: { action: 'cut' | 'copy' | 'paste' | 'select-all' } | { action: 'replace-misspelling'; word: string },
      ) => Outcome
    >(),
  'reader-extract':
    declared<
      (page: Guest) =>
        | {
            ok: true;
            content: string;
            title?: string;
            byline?: string;
            siteName?: string;
            url?: string;
            excerpt?: string;
          }
        | Refused
    >(),

  // Shell and content layers of the phone
  'show-shell': unanswered,
  'show-content': unanswered,

  // Window, chrome configuration, accounts, imports and the phone's lists
  /** Where the pointer is within the window. */
  'cursor-point': declared<() => { x: number; y: number; width: number; height: number } | null>(),
  'window-close': declared<() => null>(),
  'leave-answer': declared<(answer: { id: number; word: LeaveWord }) => null>(),
  'window-minimize': declared<() => null>(),
  'window-maximize': declared<() => null>(),
  'toggle-fullscreen': declared<() => null>(),
  'zoom-step': declared<(step: { dir: 1 | -1 }) => { zoomPct: number }>(),
  /** Answers with the whole configuration. */
  'set-chrome-config': declared<(change: Partial<ChromeConfig>) => ChromeConfig>(),
  'set-window-view-state':
    declared<(view: Omit<WindowViewState, 'activeTabId'> & { activeTabId: string | null }) => Done>(),
  /** "drag-start" and "drag-drop" come from the two windows of a drag; without a mode the user is asked for the window. */
  'show-tab-in-window':
    declared<
      (tab: {
        tabId: string | null;
        mode?: 'drag-start' | 'drag-drop';
      }) => (Done & { destinationContentsId?: number }) | Refused
    >(),
  'open-new-window': declared<(showing?: { tabId: string }) => Done>(),
  'recently-closed-windows-list': declared<() => ClosedWindow[]>(),
  /** The newest one when none is named. */
  'reopen-closed-window':
    declared<(window?: { id?: string }) => (Done & { missingTabs: number; restoredTabId: string | null }) | Refused>(),
  'remove-closed-window': declared<(window: { id: string }) => Done | Refused>(),
  'clear-closed-windows': declared<() => Done | Refused>(),
  'adblock-stats': declared<() => AdblockStats>(),
  'toggle-chrome-config': declared<(toggle: { field: 'side' | 'mode' | 'autohide' }) => null>(),
  'set-theme': declared<(theme: 'light' | 'dark' | 'system') => null>(),
  'set-search-engine': declared<(engine: { queryUrl: string }) => Done | Refused>(),
  'make-default-browser': declared<() => { ok: boolean; isDefault: boolean }>(),
  'menu-info': declared<() => MenuInfo>(),
  'accounts-list': declared<() => { accounts: ListedAccount[]; currentLocalId: string }>(),
  'accounts-switch': declared<(account: { localId: string }) => Done | Failed>(),
  'accounts-add': declared<() => Done & { localId: string }>(),
  /** The window's own account when none is named. */
  'accounts-sign-out': declared<(account?: { localId: string }) => (Done & { switchedTo: string | null }) | Failed>(),
  'accounts-delete-data': declared<(account: { id: string }) => Done | (Failed & { partial?: boolean })>(),
  'browser-data-onboarding-status': unanswered,
  'browser-data-onboarding-dismiss': unanswered,
  'browser-data-sources': unanswered,
  /** What another browser's files hold is looked at by whoever shows it. */
  'import-bookmarks': declared<(from?: { sourceId: string }) => unknown>(),
  'bookmark-import-notify': unanswered,
  'mobile-bookmark-add': unanswered,
  'mobile-bookmark-remove': unanswered,
  'mobile-history-remove': unanswered,
  'mobile-history-clear': unanswered,
  'mobile-recently-closed-reopen': unanswered,
  'mobile-recently-closed-remove': unanswered,
  'mobile-recently-closed-clear': unanswered,
  'refresh-account': declared<() => Done | (Refused & { account: null; available: false; localOnly: true })>(),
  /** The window's whole state comes on "vantle:state". */
  ready: declared<() => null>(),

  // Metrics
  'read-metrics': declared<(pages: { views: { tabId: string; webContentsId: number; live: boolean }[] }) => Metrics>(),

  // Diagnostics
  'demo-toast': declared<(toast: { kind: string }) => null>(),
  'show-browser-toast': declared<(toast: { id: string; title: string; meta?: string }) => null>(),

  // Navigation on the phone
  'nav-back': declared<(tab: { id: string }) => null>(),
  'nav-forward': declared<(tab: { id: string }) => null>(),
  'nav-reload': unanswered,

  // Layout
  'guest-frames': unanswered,

  // Clipboard
  'clipboard-write': declared<(text: string) => Refused | null>(),

  // Permissions, certificates, threats and site permissions
  'permission-respond': declared<(answer: { id: number; allow: boolean }) => Outcome>(),
  'cert-respond': declared<(answer: { id: number; trust: boolean; remember: boolean }) => Outcome>(),
  'threat-policy': declared<() => { rules: unknown[]; status: string }>(),
  'threat-warning': declared<() => { blocked: boolean; verdict: null }>(),
  'threat-report-mistake': declared<() => Outcome & { reason?: string }>(),
  'threat-report-dismiss': declared<() => Outcome>(),
  'site-permissions-list': declared<() => { sites: SitePerms[] }>(),
  'site-permissions-get': declared<(site: { origin: string }) => { site: SitePerms | null }>(),
  'site-permissions-set':
    declared<(decision: { origin: string; permission: string; state: SitePermState }) => Done | Refused>(),

  // Extensions and site data
  'ext-action-click': unanswered,
  'ext-list': declared<() => ExtensionListState>(),
  'ext-set-enabled': unanswered,
  'ext-remove': unanswered,
  /** All sites when none is named. */
  'site-permissions-reset': declared<(site?: { origin?: string }) => Done | Refused>(),
  'clear-site-data':
    declared<
      (site: {
        domain: string;
        subdomains: boolean;
        types: string[];
        /** Visited origins, since the engine cannot tell which subdomains have stored something. */
        origins?: string[];
      }) => (Done & { hosts: string[] }) | { ok: false; reason?: string }
    >(),

  // Feedback
  'feedback-capable': unanswered,
  'feedback-precapture': unanswered,
  'feedback-shot': unanswered,
  'feedback-submit': unanswered,

  // Toasts
  'toast-action': declared<(button: { id: string; actionId: string }) => null>(),

  // Downloads
  'list-downloads': declared<() => DownloadRecord[]>(),
  'download-action': declared<(act: { action: DownloadAction; id?: string }) => Refused | null>(),

  // Media pickers
  'media-list':
    declared<() => { devices: unknown[]; inUse: Record<string, unknown>; prefs: Record<string, unknown> }>(),
  /** Takes the id of the preferred device of each kind, "" for none, and answers with all preferences. */
  'media-set-pref': declared<(devices: Record<string, string>) => Record<string, unknown>>(),
  'display-media-respond': declared<(answer: { id: number; sourceId?: string }) => { ok: boolean; cancelled?: true }>(),

  // Cross-device sessions and the session write
  'sessions-list':
    declared<
      () => { sessions: unknown[]; selfId: string | null; enabled: boolean; localOnly?: true; reason?: string }
    >(),
  'sessions-open-here': unanswered,
  'sessions-send-tab': unanswered,
  'sessions-shutdown': unanswered,
  'sessions-snapshot': unanswered,
  /** Changes of the browsing history. The window gets them back, as `visits` of its state, when its page starts anew. */
  'keep-visits': declared<(kept: { changes: { at: number }[] }) => null>(),
  'set-session': declared<(session: SessionWrite) => SessionReply | null>(),

  // Token and passkeys
  'quib-token': declared<() => string | null>(),
  'passkey-list':
    declared<() => { passkeys: Passkey[]; available: boolean; sync?: boolean; profileLocal?: true; reason?: string }>(),
  'passkey-delete': declared<(passkey: { credentialId: string }) => { ok: boolean; reason?: string }>(),

  // Sync key management
  'sync-set-passphrase': unanswered,
  'sync-recover-passphrase': unanswered,
  'sync-destroy-key': unanswered,

  // Updates
  'check-for-updates': unanswered,
  'get-update-status': unanswered,
  'install-update': unanswered,

  // Downloadable tools
  'binaries-list': declared<() => { tools: Tool[] }>(),
  'binaries-install': declared<(tool: { name: string }) => Outcome>(),
  'binaries-delete': declared<(tool: { name: string }) => Done | Failed>(),

  // MCP servers
  'mcp-list': declared<() => { servers: ToolServer[] }>(),
  'mcp-remove': declared<(server: { name: string }) => Done | Refused>(),
};

export type VantleCommand = keyof typeof VANTLE_COMMANDS;
export type CommandArguments<Command extends VantleCommand> = ArgumentsOf<(typeof VANTLE_COMMANDS)[Command]>;
export type CommandAnswer<Command extends VantleCommand> = AnswerOf<(typeof VANTLE_COMMANDS)[Command]>;

/** What the chrome page says of the pages of a window that is to close. */
export type LeaveWord = 'heard' | 'asking' | 'stay' | 'leave';
export type DownloadAction = 'open' | 'showInFolder' | 'openFolder' | 'clear' | 'dismiss';

export function isVantleCommand(text: string): text is VantleCommand {
  return Object.hasOwn(VANTLE_COMMANDS, text);
}
