/**
 * Every command that the chrome page may send to the main process. The chrome page, the bridge script and the main
 * process are built from this one list and refuse whatever is not on it.
 */
export const VANTLE_COMMANDS = [
  // Tabs, apps and the dock
  'new-tab', 'select-tab', 'close-tab', 'open-app', 'navigate', 'reorder-apps', 'reorder-tabs', 'move-tab',
  'rename-app', 'pin', 'sites-catalog', 'fetch-icon',
  // Guest content, page tools, chat and the phone's menu rows
  'guest-navigate', 'guest-reload', 'guest-back', 'guest-forward', 'guest-snapshot', 'capture-webview',
  'capture-chat-share', 'chat-extraction-authorize', 'chat-extraction-preview', 'share-chat', 'remember-thumb',
  'add-site', 'reader-toggle', 'open-billing', 'open-account', 'toggle-theme', 'theme-system', 'theme-light',
  'theme-dark', 'close-drawer', 'create-site', 'add-catalog-site', 'open-sessions', 'create-group',
  'open-chat-conversation', 'chat-action', 'set-group-chat-association', 'print-webview', 'picture-in-picture',
  'page-translation', 'page-translation-info', 'media-control-list', 'media-control', 'spell-add-word',
  'chrome-edit', 'reader-extract',
  // Shell and content layers of the phone
  'show-shell', 'show-content',
  // Window, chrome configuration, accounts, imports and the phone's lists
  'cursor-point', 'window-close', 'leave-answer', 'window-minimize', 'window-maximize', 'toggle-fullscreen', 'zoom-step',
  'set-chrome-config', 'set-window-view-state', 'show-tab-in-window', 'open-new-window',
  'recently-closed-windows-list', 'reopen-closed-window', 'remove-closed-window', 'clear-closed-windows',
  'adblock-stats', 'toggle-chrome-config', 'set-theme', 'set-search-engine', 'make-default-browser', 'menu-info',
  'accounts-list', 'accounts-switch', 'accounts-add', 'accounts-sign-out', 'accounts-delete-data',
  'browser-data-onboarding-status', 'browser-data-onboarding-dismiss', 'browser-data-sources', 'import-bookmarks',
  'bookmark-import-notify', 'mobile-bookmark-add', 'mobile-bookmark-remove', 'mobile-history-remove',
  'mobile-history-clear', 'mobile-recently-closed-reopen', 'mobile-recently-closed-remove',
  'mobile-recently-closed-clear', 'refresh-account', 'ready',
  // Metrics
  'read-metrics',
  // Diagnostics
  'demo-toast', 'show-browser-toast',
  // Navigation on the phone
  'nav-back', 'nav-forward', 'nav-reload',
  // Layout
  'guest-frames',
  // Clipboard
  'clipboard-write',
  // Permissions, certificates, threats and site permissions
  'permission-respond', 'cert-respond', 'threat-policy', 'threat-warning', 'threat-report-mistake',
  'threat-report-dismiss', 'site-permissions-list', 'site-permissions-get', 'site-permissions-set',
  // Extensions and site data
  'ext-action-click', 'ext-list', 'ext-set-enabled', 'ext-remove', 'site-permissions-reset', 'clear-site-data',
  // Feedback
  'feedback-capable', 'feedback-precapture', 'feedback-shot', 'feedback-submit',
  // Toasts
  'toast-action',
  // Downloads
  'list-downloads', 'download-action',
  // Media pickers
  'media-list', 'media-set-pref', 'display-media-respond',
  // Cross-device sessions and the session write
  'sessions-list', 'sessions-open-here', 'sessions-send-tab', 'sessions-shutdown', 'sessions-snapshot',
  'set-session',
  // Token and passkeys
  'quib-token', 'passkey-list', 'passkey-delete',
  // Sync key management
  'sync-set-passphrase', 'sync-recover-passphrase', 'sync-destroy-key',
  // Updates
  'check-for-updates', 'get-update-status', 'install-update',
  // Downloadable tools
  'binaries-list', 'binaries-install', 'binaries-delete',
  // MCP servers
  'mcp-list', 'mcp-remove',
] as const;

export type VantleCommand = (typeof VANTLE_COMMANDS)[number];

const known: ReadonlySet<string> = new Set(VANTLE_COMMANDS);

export function isVantleCommand(text: string): text is VantleCommand {
  return known.has(text);
}
