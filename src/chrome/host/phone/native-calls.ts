/** Which method of the phone's app carries out a command, and with what. */

type Call = [method: string, ...args: unknown[]];
type Input = Record<string, any>;
/**
 * Gets the argument twice: `input` for reading fields, which is an empty record if the argument
 * was not an object, and `raw` as the caller passed it. Null means that there is nothing to call.
 */
type Entry = (input: Input, raw: unknown) => Call | null;

/**
 * Builds an entry that ignores its argument and calls the app's general `action` method with a
 * fixed name.
 */
const action =
  (name: string): Entry =>
  () => ['action', name];
/** The ID that a command is about. Some callers pass the bare ID, others a record that contains it. */
const idOr = (raw: unknown, id: unknown): unknown => id ?? (typeof raw === 'object' ? undefined : raw);
/** Calls a method with the named fields; a missing one becomes an empty string. */
const texts =
  (method: string, ...fields: string[]): Entry =>
  (input) => [method, ...fields.map((field) => input[field] ?? '')];

/**
 * Each entry turns named fields into positional arguments, so the order of the fields given to
 * `texts` is the order in which the method receives them. `create-group` with only the title
 * 'Work' gives `['createGroup', 'Work', '', '', '']`.
 */
const CALLS: Record<string, Entry> = {
  'new-tab': ({ url }, raw) => ['newTab', typeof raw === 'string' ? raw : url],
  'select-tab': ({ id }, raw) => ['switchTab', idOr(raw, id)],
  'close-tab': ({ id }, raw) => ['closeTab', idOr(raw, id)],
  'open-app': ({ appId }, raw) => ['openApp', idOr(raw, appId)],
  // Accepts both forms: 'a' and `{ appId: 'a' }` each give `['togglePin', 'a']`. If both the field
  // and a bare ID are missing, the argument is undefined.
  pin: ({ appId }, raw) => ['togglePin', idOr(raw, appId)],
  // Needs a record with both fields; a bare string would leave the two arguments undefined.
  navigate: ({ id, url }) => ['navigate', id, url],
  'nav-back': ({ id }, raw) => ['back', idOr(raw, id) ?? ''],
  'nav-forward': ({ id }, raw) => ['forward', idOr(raw, id) ?? ''],
  'nav-reload': action('reload'),
  'reorder-apps': ({ ids }) => ['reorderDock', ids],
  'reorder-tabs': ({ ids }) => ['reorderTabs', ids],
  'move-tab': ({ tabId, id, appId }) => ['moveTabToApp', tabId ?? id, appId],
  'create-group': texts('createGroup', 'title', 'icon', 'color', 'tabId'),
  'media-control': texts('mediaToggle', 'tabId'),
  'share-chat': ({ target }) => ['discussInChat', target],
  'open-chat-conversation': texts('openChatConversation', 'conversationId'),
  'chat-action': texts('chatAction', 'type', 'conversationId'),
  'set-group-chat-association': texts('setGroupChatAssociation', 'groupId', 'conversationId', 'title'),
  'mobile-bookmark-add': texts('bookmarkAdd', 'url', 'title'),
  'mobile-bookmark-remove': texts('bookmarkRemove', 'url'),
  'mobile-history-remove': texts('historyRemove', 'id'),
  'mobile-history-clear': texts('historyClear'),
  'mobile-recently-closed-reopen': texts('recentlyClosedReopen', 'id'),
  'mobile-recently-closed-remove': texts('recentlyClosedRemove', 'id'),
  'mobile-recently-closed-clear': texts('recentlyClosedClear'),
  'add-catalog-site': texts('addCatalogSite', 'appId', 'title', 'icon', 'url'),
  'create-site': texts('createSite', 'name', 'icon'),
  'reader-toggle': action('reader'),
  'open-billing': action('open-billing'),
  'open-account': action('open-account'),
  'toggle-theme': action('toggle-theme'),
  'theme-system': action('theme-system'),
  'theme-light': action('theme-light'),
  'theme-dark': action('theme-dark'),
  'close-drawer': action('close-drawer'),
  'open-sessions': texts('sessionsOpen'),
  'set-search-engine': texts('setSearchEngine', 'id', 'queryUrl'),
  'feedback-precapture': texts('feedbackCapture'),
  'feedback-submit': ({ type, message, description, vantleSelf }) => [
    'feedbackSubmit',
    type ?? 'bug',
    message ?? description ?? '',
    vantleSelf !== false,
  ],
  'ext-action-click': ({ bundleId }) => ['extensionCommand', bundleId ?? '', 'action.click'],
  'ext-set-enabled': ({ bundleId, enabled }) => [
    'extensionCommand',
    bundleId ?? '',
    'management.setEnabled',
    enabled === true,
  ],
  'ext-remove': ({ bundleId }) => ['extensionCommand', bundleId ?? '', 'management.remove'],
  'set-chrome-config': ({ adblock }) => (typeof adblock === 'boolean' ? ['setAdblockEnabled', adblock] : null),
};

/**
 * Only looks up and builds the call; carrying it out is left to the caller. Null means either that
 * the command has no entry or that its entry found nothing to do, as when `set-chrome-config`
 * comes without a boolean `adblock`.
 */
export function mapInvoke(command: string, argument: unknown): Call | null {
  // The entries destructure `input`, which would throw on null or undefined, so anything that
  // isn't an object is replaced by an empty record.
  const input = typeof argument === 'object' && argument !== null ? (argument as Input) : {};
  // Checking for an own key keeps names that every object inherits, such as 'toString', from being
  // taken for commands.
  return Object.hasOwn(CALLS, command) ? CALLS[command]!(input, argument) : null;
}
