/** `vantle`, built on what the phone's app offers, so that the frame can use it as it uses our main process. */
import type { ExtensionListState } from '../../../shared/records.ts';
import type { Host } from '../host.ts';
import { appsPatch, attributePushes, groupsPatch, isDockApp, isGroup, tabsPatch } from './dock-patches.ts';
import { KeptConfig } from './kept-config.ts';
import type { Native, NativeAdblockStatus, NativeDockRecord, NativePendingPush, NativeTabRecord } from './native.ts';
import { mapInvoke } from './native-calls.ts';
import { applyOriginMigration } from './old-address.ts';
import { replaceMobileBookmarks, replaceMobileHistory, replaceMobileRecentlyClosed } from './pushed-lists.ts';

/** Receives what the app reports about the chat's conversations. It isn't validated here but in the frame's code for conversations. */
export type ChatNews = { conversations?(raw: unknown): void; actionResult?(raw: unknown): void };
type Patch = Record<string, unknown>;
type Fields = Record<string, any>;

/** The app has a single data store, so accounts can't be kept separate on a phone. */
export const MOBILE_IDENTITY_STATUS = {
  mode: 'default-only',
  namedProfiles: false,
  privateBrowsing: false,
  guestBrowsing: false,
  reason: 'native-storage-partitioning-unavailable',
} as const;
const NO_ACCOUNTS = {
  ok: false,
  error: 'Switching accounts is not available on mobile yet.',
  mobile: MOBILE_IDENTITY_STATUS,
};
const NO_TRANSLATION = {
  state: 'unavailable',
  mode: 'on-device-only',
  reason: 'local-page-translation-unavailable',
} as const;

const record = (value: unknown): Fields | null =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Fields) : null;
/**
 * Turns anything but an array into an empty list, so callers can loop without a check. The items
 * themselves aren't examined.
 */
const list = <T>(value: unknown): T[] => (Array.isArray(value) ? value : []);

/**
 * Builds the bridge around state that its closures share: what the app last reported is kept in
 * variables here, and `own` answers from them. That state is filled by the handlers that
 * `subscribe` registers, so before `subscribe` is called those answers are the initial values.
 */
export function installVantleShim(native: Native, target: object = globalThis, chat: ChatNews = {}): Host['bridge'] {
  let feedback: { capable: boolean; host: string; shot?: string } = { capable: false, host: '' };
  let extensions: ExtensionListState = { installed: [], states: {}, manifests: {} };
  let adblock: NativeAdblockStatus | null = null;
  const config = new KeptConfig();
  const policyListeners = new Set<(policy: any) => void>();
  // Built anew at each call, so that the command `threat-policy` and the listeners both get the
  // latest status.
  const policy = () => ({ status: threatStatus(adblock), mobileAdblock: adblock });

  /** Commands that are answered here, since the app has already sent the answer or isn't involved. */
  const own: Record<string, (input: Fields) => unknown> = {
    'accounts-list': () => ({ accounts: [], currentLocalId: null, mobile: MOBILE_IDENTITY_STATUS }),
    'accounts-add': () => NO_ACCOUNTS,
    'accounts-switch': () => NO_ACCOUNTS,
    'accounts-sign-out': () => NO_ACCOUNTS,
    'sites-catalog': () => (native.sitesList ? native.sitesList() : void native.sitesRefresh?.()),
    'ext-list': () => extensions,
    'threat-policy': policy,
    'feedback-capable': () => ({ capable: feedback.capable, host: feedback.host }),
    'feedback-shot': () => ({ uri: feedback.shot ?? null }),
    'capture-webview': () => feedback.shot,
    'capture-chat-share': () => feedback.shot,
    'page-translation-info': ({ targetLanguage }) => ({
      sourceLanguage: '',
      host: '',
      targetLanguage: typeof targetLanguage === 'string' ? targetLanguage : 'en',
      availability: NO_TRANSLATION.state,
      mobileMode: NO_TRANSLATION.mode,
      mobileReason: NO_TRANSLATION.reason,
    }),
  };
  // Answers from `own` first, and otherwise translates the command into a method of the app and
  // its arguments. A command without a translation, or one whose method this app lacks, gives
  // null.
  const call = (command: string, argument: unknown): unknown => {
    // Looks at own keys only. Otherwise a command called `toString` would find the method that
    // every object inherits.
    if (Object.hasOwn(own, command)) return own[command]!(record(argument) ?? {});
    // The kept config learns of the change first, and then the command goes on to the app like the
    // others.
    if (command === 'set-chrome-config') config.changed(record(argument) ?? {});
    const [method, ...args] = mapInvoke(command, argument) ?? [];
    const run = method && native[method];
    if (typeof run !== 'function') return null;
    try {
      // The method is called on `native`, because taking it out as `run` loses its `this`.
      const answer = run.apply(native, args);
      return command === 'feedback-submit' ? { ok: true } : answer;
    } catch {
      return null; // responds as if the app didn't have the command
    }
  };

  // Registers with the app and turns its separate reports into patches for the frame. Tabs, dock
  // and pushes arrive in no fixed order, so the latest of each is kept and `tellDock` combines
  // them again after every report.
  const subscribe = (tell: (patch: any) => void): (() => void) => {
    let tabs: NativeTabRecord[] | null = null;
    let dock: NativeDockRecord[] | null = null;
    let pushes: NativePendingPush[] = [];
    const tellDock = () => {
      // Until the first tabs arrive, the pushes are matched against an empty list. The result
      // holds counts by app and by tab, and the pushes that the app is told to clear.
      const found = attributePushes(pushes, tabs ?? []);
      if (found.clear.length > 0) native.clearPushes?.(found.clear);
      // A count of zero or none returns the item itself, including any badge it already has.
      const counted = <T extends object>(item: T, count: number | undefined): T =>
        count ? { ...item, badge: count } : item;
      const patch: Patch = {};
      // Holds only what is known so far. Before the dock has been reported, the patch has no apps
      // or groups, rather than empty ones that would look like a real answer.
      if (dock) {
        const records = dock.map((entry) => (isDockApp(entry) ? counted(entry, found.apps.get(entry.appId)) : entry));
        Object.assign(patch, appsPatch(records), groupsPatch(records));
        if (config.heard(records.filter(isGroup))) patch.config = config.current;
      }
      // Tabs wait for the dock if the app can report one, since `tabsPatch` needs its records. An
      // app without `onDockApps` would never end that wait, so its tabs go out at once with an
      // empty dock.
      if (tabs && (dock || !native.onDockApps)) {
        const counts = tabs.map((tab) => counted(tab, found.tabs.get(String(tab.id))));
        // The active app is named only if the dock has it as an app. If the active tab belongs to
        // something else, or no tab is active, `activeAppId` is null.
        const owner = String(tabs.find(({ active }) => active)?.app);
        const isApp = dock?.some((entry) => entry.appId === owner && isDockApp(entry));
        Object.assign(patch, tabsPatch(counts, dock ?? []), { activeAppId: isApp ? owner : null });
      }
      tell(patch);
    };
    // The frame gets the kept config before any handler is registered, so it doesn't depend on the
    // app's first report.
    tell({ config: config.current });
    native.onTabs?.((value) => {
      tabs = value;
      tellDock();
    });
    native.onDockApps?.((value) => {
      dock = value;
      tellDock();
    });
    // The arrow passes on the value alone. `replaceMobileBookmarks` has a second parameter, the
    // current time, which an extra argument from the app would otherwise set.
    native.onBookmarks?.((value) => replaceMobileBookmarks(value));
    native.onHistory?.((value) => replaceMobileHistory(value));
    native.onRecentlyClosed?.((value) => replaceMobileRecentlyClosed(value));
    native.onPendingPushes?.((value) => {
      pushes = list(value);
      tellDock();
    });
    native.onChatConversations?.((value) => chat.conversations?.(value));
    native.onChatActionResult?.((value) => chat.actionResult?.(value));
    native.onTheme?.((value) => tell({ theme: value === 'dark' ? 'dark' : 'light' }));
    // `adblock` is this callback's own value here, not the status variable of the same name. It is
    // stored in the kept config as well as told, so that a later patch with `config.current` still
    // contains it.
    native.onAdblockState?.((adblock) => tell({ config: (config.current = { ...config.current, adblock }) }));
    // Something other than an object resets the status to null, and the listeners then get the
    // policy for an unconfigured state.
    native.onAdblockStatus?.((value) => {
      adblock = record(value) as NativeAdblockStatus | null;
      for (const listener of policyListeners) listener(policy());
    });
    native.onExtensionState?.((value) => {
      extensions = (record(value) as ExtensionListState | null) ?? { installed: [], states: {}, manifests: {} };
      tell({ extensions });
    });
    native.onAccountInfo?.((value) => tell({ ui: accountPatch(record(value) ?? {}) }));
    native.onSiteCatalog?.((value) => {
      // An array is the finished catalog. Any other value changes just the status, and the patch
      // leaves `siteCatalog` out.
      if (Array.isArray(value)) tell({ ui: { siteCatalog: value, siteCatalogStatus: 'ready' } });
      else tell({ ui: { siteCatalogStatus: record(value)?.loading === true ? 'loading' : 'error' } });
    });
    native.onFeedbackState?.((value) => {
      const told = record(value);
      // A report without a picture keeps the earlier one, so a change of `capable` alone doesn't
      // lose it. A value that isn't an object drops the picture too.
      const shot = told && (told.shot || feedback.shot);
      feedback = { capable: Boolean(told?.capable), host: told?.host || '', ...(shot && { shot }) };
      if (shot) tell({ ui: { feedbackShot: shot } });
    });
    return () => {};
  };

  // Runs during installation, before `vantle` is set on the target.
  if (native.onOriginMigration) {
    native.onOriginMigration((payload) => {
      try {
        applyOriginMigration(localStorage, payload);
      } catch {} // a page without storage has nothing to take over
    });
  }
  const bridge = {
    // Being async, it turns plain answers into promises, and undefined into null. A promise from
    // the app is awaited here, outside the `try` in `call`, so its rejection reaches the caller.
    invoke: async (command: string, argument?: unknown) => (await call(command, argument)) ?? null,
    subscribe,
    // The listener isn't called with the present policy, just with later ones. For the present one
    // there is the command `threat-policy`.
    onThreatPolicy(listener: (policy: any) => void) {
      policyListeners.add(listener);
      return () => void policyListeners.delete(listener);
    },
    onMediaPlayback(listener: (entries: any[]) => void) {
      native.onMediaPlayback?.((value) => listener(list(value)));
      return () => {};
    },
    getUpdateStatus: async () => null,
    installUpdate: async () => null,
  } as unknown as Host['bridge'];
  Object.assign(target, { vantle: bridge });
  return bridge;
}

/**
 * Translates the app's report into the frame's terms. `generatedAt` is multiplied by 1000, so
 * 1,700,000,000 becomes 1,700,000,000,000. Without a report, fixed values say that nothing is
 * configured.
 */
function threatStatus(adblock: NativeAdblockStatus | null) {
  const threat = adblock?.threat;
  return threat
    ? {
        state: threat.state,
        source: threat.source === 'bundled' ? 'built-in' : threat.source,
        ruleCount: threat.ruleCount,
        lastSuccessAt: threat.generatedAt * 1000,
        lastError: threat.lastFailure,
      }
    : { state: 'unconfigured', source: 'built-in', ruleCount: 3, lastSuccessAt: null, lastError: null };
}

/**
 * Missing fields get defaults. An empty report counts as logged in, because only an explicit false
 * means logged out, but as not subscribed and with 0 credits.
 */
const accountPatch = (info: Fields) => ({
  account: {
    loggedIn: info.loggedIn !== false,
    name: info.name ?? null,
    creditsUsd: info.creditsUsd ?? 0,
    subscribed: Boolean(info.subscribed),
    billingState: info.billingState ?? 'funded',
    searchEngineId: info.searchEngineId,
  },
  menuInfo: { version: info.version ?? '', searchQueryUrl: info.currentQueryUrl ?? '' },
});
