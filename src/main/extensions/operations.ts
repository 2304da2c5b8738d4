/** What extensions ask of the browser. Whatever is refused is an error with these words, which their code can catch. */
import type { Contents } from '../../platform/index.ts';
import { fields } from '../shell/index.ts';
import type { AccountExtensions } from './account.ts';
import type { StorageChanges } from './storage.ts';

/** `page` is null for the background page, which may do more. */
export type Caller = { page: Contents | null; url: string | null };
/**
 * Any field may be missing or of any type, so each operation converts or checks what it uses.
 */
type Sent = Record<string, unknown>;
type Operation = (account: AccountExtensions, bundleId: string, payload: Sent, caller: Caller) => unknown;

/**
 * Looks the operation up by name in two tables, first the one open to every caller, then the one
 * for background pages. An unknown name and a name that the caller may not use get different
 * errors. As the function is async, whatever an operation throws reaches the caller as a rejected
 * promise.
 */
export async function dispatch(
  account: AccountExtensions,
  bundleId: string,
  op: unknown,
  payload: unknown,
  caller: Caller,
): Promise<unknown> {
  const name = String(op);
  // The name comes from extension code. With a plain lookup, "constructor" or "toString" would
  // find what every object inherits, so only own keys count.
  const isOpen = Object.hasOwn(FOR_ALL, name);
  if (!isOpen && !Object.hasOwn(FOR_BACKGROUND, name))
    throw new Error(`${name} is not supported by the Quib Extension Runtime (Tier A only)`);
  // A content script that asks for "tabs.query" ends here, while a background page, whose `page`
  // is null, goes on.
  if (!isOpen && caller.page) throw new Error(`${name} is not available in a content script`);
  return (isOpen ? FOR_ALL : FOR_BACKGROUND)[name]!(account, bundleId, fields(payload), caller);
}

/**
 * Null and undefined become an empty text, not "null" or "undefined", while 0 becomes "0". An
 * alarm without a name is thus created, found and cleared under the same empty name.
 */
const text = (value: unknown): string => (value === undefined || value === null ? '' : String(value));

/**
 * Wraps a change to a storage area so that the extension hears of it. The area reports what
 * changed, and the event goes out only if that is not empty, so a `storage.remove` that reports no
 * change stays silent.
 */
const stored =
  (change: (area: ReturnType<AccountExtensions['storage']>, payload: Sent) => StorageChanges): Operation =>
  (account, bundleId, payload) => {
    const changes = change(account.storage(bundleId, payload.area), payload);
    if (Object.keys(changes).length > 0) account.emit(bundleId, 'storage.changed', { area: payload.area, changes });
  };

/**
 * `state` is the field to set and `given` the payload field it comes from: "action.setIcon" reads
 * `path` and sets `icon`. Only that one field is passed to `setAction`, and a missing value is
 * passed as an empty text.
 */
const shown =
  (state: 'badgeText' | 'badgeColor' | 'title' | 'icon' | 'popup', given: string): Operation =>
  (account, bundleId, payload) =>
    account.setAction(bundleId, { [state]: text(payload[given]) });

/**
 * Does nothing but emit the payload, unchanged, to the same extension in the same account. The
 * event can have another name than the operation, as for "action.openPopup".
 */
const passedOn =
  (event: string): Operation =>
  (account, bundleId, payload) =>
    account.emit(bundleId, event, payload);

/**
 * Open to content scripts and background pages alike. Each operation gets the id that the host
 * derived from the caller, never one from the payload, so an extension reaches only its own
 * storage, button and alarms.
 */
const FOR_ALL: Record<string, Operation> = {
  'storage.get': (account, bundleId, { area, keys }) => account.storage(bundleId, area).get(keys ?? null),
  'storage.set': stored((area, { items }) => area.set(items)),
  'storage.remove': stored((area, { keys }) => area.remove(keys)),
  'storage.clear': stored((area) => area.clear()),

  'runtime.sendMessage': (account, bundleId, { message }, { page, url }) =>
    account.toBackground(bundleId, message, { id: bundleId, tab: page && { id: String(page.id), url: page.url }, url }),
  'runtime.reply': passedOn('runtime.reply'),
  'runtime.connect': passedOn('runtime.connect'),
  'runtime.portMessage': passedOn('runtime.portMessage'),
  'runtime.portDisconnect': passedOn('runtime.portDisconnect'),

  'action.setBadgeText': shown('badgeText', 'text'),
  'action.setBadgeBackgroundColor': shown('badgeColor', 'color'),
  'action.setTitle': shown('title', 'title'),
  'action.setIcon': shown('icon', 'path'),
  'action.setPopup': shown('popup', 'popup'),
  'action.openPopup': passedOn('action.openPopupRequested'),

  'alarms.create': ({ alarms }, bundleId, { name, delayInMinutes: delay, periodInMinutes: period }) =>
    alarms.create(bundleId, text(name), { delay, period }),
  'alarms.get': ({ alarms }, bundleId, { name }) =>
    alarms.list(bundleId).find((alarm) => alarm.name === text(name)) ?? null,
  'alarms.getAll': ({ alarms }, bundleId) => alarms.list(bundleId),
  'alarms.clear': ({ alarms }, bundleId, { name }) => alarms.clear(bundleId, text(name)),
  'alarms.clearAll': ({ alarms }, bundleId) => alarms.clearAll(bundleId),
};

/** Additional operations for background pages. Only the first account has them, so `tabs` are that account's tabs. */
const FOR_BACKGROUND: Record<string, Operation> = {
  'tabs.query': ({ tabs }, _bundleId, { active }) => tabs.query(active === true),
  'tabs.create': ({ tabs }, _bundleId, { url, active }) => tabs.create(webAddress(url), active !== false),
  'tabs.update': ({ tabs }, _bundleId, { tabId, url }) => tabs.update(String(tabId), webAddress(url)),
  'tabs.remove': ({ tabs }, _bundleId, { tabIds }) =>
    tabs.remove((Array.isArray(tabIds) ? tabIds : []).map((id) => String(id))),

  'scripting.executeScript'() {
    throw new Error(
      'scripting.executeScript is not implemented yet — it would have to run in the page world, which is not what Chrome does',
    );
  },
  'scripting.insertCSS': ({ tabs }, bundleId, { target, css }) =>
    tabs.insertStyle(bundleId, String(fields(target).tabId), text(css)),
  'scripting.removeCSS': ({ tabs }, bundleId, { target, css }) =>
    tabs.removeStyle(bundleId, String(fields(target).tabId), text(css)),
};

function webAddress(url: unknown): string | undefined {
  if (url === undefined || url === null) return undefined;
  if (!/^https?:\/\//i.test(String(url))) throw new Error(`tab urls must be http or https, got ${url}`);
  return String(url);
}
