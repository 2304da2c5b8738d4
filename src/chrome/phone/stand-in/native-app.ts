/**
 * Simulates the phone's app during development: it keeps tabs, apps, and groups in memory, shows pages in frames, and sends its lists
 * like the real one.
 */
import type { Native, NativeDockRecord, NativeTabRecord } from '../../host/phone/native.ts';

/**
 * Keeps the state of a simulated phone app in the variables of one function and answers the
 * frame's calls on it. A call on the native object is first reported to the screen, then carried
 * out by the method of that name. Changes reach the frame through update, which computes the value
 * of each named event afresh and hands it to the listener, while pages and the drawer are driven
 * through Screen. A tab's `way` lists its addresses and `at` is the position in it, so the current
 * address is way[at], not the url it started with.
 */
type Tab = NativeTabRecord & { id: string; way: string[]; at: number };
type Site = { appId: string; title: string; icon: string; url: string };
export type Call = [method: string, ...args: unknown[]];

/**
 * What the caller has to do on the screen. A null tab means that none is left to show. When a tab
 * closes, drop comes before the show of its successor.
 */
export type Screen = {
  /** Shows the active tab's page at this address. */
  show(tab: { id: string; url: string } | null): void;
  reload(): void;
  drop(tabId: string): void;
  openDrawer(open: boolean): void;
  called(call: Call): void;
};

const SITES = ['Notes', 'Tasks', 'Calendar', 'Drawings', 'Chat'];

/**
 * The service origin has to be an absolute address, as the URL constructor throws on anything
 * else.
 */
export function createNativeApp(
  screen: Screen,
  { serviceOrigin, tabs: count = 8 }: { serviceOrigin: string; tabs?: number },
) {
  const service = new URL(serviceOrigin).host;
  // One counter for all ids, with a letter in front for the kind: after 8 starting tabs, n1 to n8,
  // the first visit is v9.
  let lastId = 0;
  const catalog: Site[] = SITES.map((title) => {
    const url = `https://${title.toLowerCase()}.${service}/`;
    return { appId: `quib-${title.toLowerCase()}`, title, icon: `${url}icon.png`, url };
  });
  // Apps and groups share this list and are told apart by type, so a tab's `app` can hold the id
  // of either.
  let dock: NativeDockRecord[] = [
    ...catalog
      .slice(0, 3)
      .map(({ url, ...site }, order) => ({ ...site, type: 'pwa', order, pinned: true, startUrl: url, scope: url })),
    { appId: 'g1', type: 'group', title: 'Research', icon: 'code', color: '#1971c2', order: 0 },
  ];
  const samples = [`${serviceOrigin}/home`, `${serviceOrigin}/apps`, `https://search.${service}/?q=tides`];
  // Each third tab starts in the group: with 8 tabs, those at 0, 3 and 6. tabAt can be called
  // above its own line only because it is a function declaration; a const would throw here.
  let tabs: Tab[] = Array.from({ length: count }, (_, index) =>
    tabAt(samples[index % 3]!, index % 3 ? undefined : 'g1'),
  );
  let theme: 'system' | 'light' | 'dark' = 'system';
  let searchUrl = `https://search.${service}/?q=`;
  let visits: { id: string; url: string; title: string; lastVisitedAt: number; visitCount: number }[] = [];
  let closed: { id: string; url: string; title: string; closedAt: number }[] = [];
  let chats: { id: string; title: string; unread: number; pinned?: boolean; lastMessage?: string }[] = [
    { id: 'c1', title: 'Lisbon in May', unread: 2, lastMessage: 'The rooms face the river' },
    { id: 'c2', title: 'Ada', unread: 0, pinned: true },
  ];
  if (tabs[0]) tabs[0].active = true;

  function tabAt(url: string, app?: string): Tab {
    return { id: `n${++lastId}`, url, title: titleOf(url), app, active: false, way: [url], at: 0 };
  }
  const active = () => tabs.find((tab) => tab.active) ?? null;

  const listeners = new Map<string, (value: never) => void>();
  // Without a listener the value is dropped, not queued, since registering sends the current one
  // anyway.
  const tell = (event: string, value: unknown) => listeners.get(event)?.(value as never);
  const dark = matchMedia('(prefers-color-scheme: dark)');
  // Functions rather than values, so that each update reads the lists as they are by then. The
  // keys are also the names under which the frame registers its listeners.
  const values: Record<string, () => unknown> = {
    // Leaves out the inner fields and reports the address reached: a tab with the way [a, b, c] at
    // 1 reports b and can go both back and forward.
    onTabs: () =>
      tabs.map(({ way, at, ...tab }) => ({
        ...tab,
        url: way[at],
        canGoBack: at > 0,
        canGoForward: at < way.length - 1,
      })),
    onDockApps: () => dock,
    // The frame hears only dark or light; 'system' is resolved here.
    onTheme: () => (theme === 'system' ? (dark.matches ? 'dark' : 'light') : theme),
    onAccountInfo: () => ({
      loggedIn: true,
      name: 'Ada Quill',
      creditsUsd: 12.4,
      subscribed: false,
      billingState: 'funded',
      searchEngineId: 'quib-search',
      version: '1.0',
      currentQueryUrl: searchUrl,
    }),
    onSiteCatalog: () => catalog,
    onFeedbackState: () => ({ capable: false, host: service }),
    onHistory: () => visits,
    onRecentlyClosed: () => closed,
    onChatConversations: () => ({ conversations: chats, complete: true }),
    onChatActionResult: () => null,
    onOriginMigration: () => ({}),
    // generatedAt is in seconds, hence the division.
    onAdblockStatus: () => ({
      state: 'bundled',
      source: 'bundled',
      version: '1',
      ruleCount: 84_112,
      generatedAt: Date.now() / 1000,
    }),
  };
  const update = (...events: string[]) => {
    for (const event of events) tell(event, values[event]?.());
  };
  dark.addEventListener('change', () => update('onTheme'));

  // An address visited again moves to the front under a new id instead of appearing twice.
  const visit = (url: string) => {
    visits = [
      { id: `v${++lastId}`, url, title: titleOf(url), lastVisitedAt: Date.now(), visitCount: 1 },
      ...visits.filter((one) => one.url !== url),
    ];
  };
  // Tabs are compared by identity, so the tab has to be the object in the present list, not an
  // older copy. Showing a tab counts as a visit, even when the user only switches to it.
  const show = (tab: Tab | null, keepDrawer = false) => {
    for (const one of tabs) one.active = one === tab;
    screen.show(tab && { id: tab.id, url: tab.way[tab.at]! });
    if (tab) visit(tab.way[tab.at]!);
    if (!keepDrawer) screen.openDrawer(false);
    update('onTabs', 'onHistory');
  };
  const open = (url: string, app?: string) => {
    const tab = tabAt(url, app);
    tabs = [...tabs, tab];
    show(tab);
  };
  const go = (id: unknown, by: number) => {
    const tab = tabs.find((one) => one.id === id) ?? active();
    // Positions before the start and past the end are undefined, so a step too far changes
    // nothing.
    if (!tab?.way[tab.at + by]) return;
    tab.at += by;
    show(tab, true);
  };
  const addApp = (site: Site) => {
    const order = dock.filter(({ type }) => type === 'pwa').length;
    dock = [...dock, { ...site, type: 'pwa', order, startUrl: site.url, scope: site.url }];
    update('onDockApps');
  };
  // Items whose id isn't listed have the index -1 and so come first, in their former order: g1, a,
  // b sorted by [b, a] gives g1, b, a.
  const ordered = <T>(list: T[], ids: string[], idOf: (item: T) => string) =>
    list.toSorted((a, b) => ids.indexOf(idOf(a)) - ids.indexOf(idOf(b)));

  const methods: Record<string, (...args: any[]) => unknown> = {
    newTab: (url) => open(url || `${serviceOrigin}/home`),
    switchTab: (id) => show(tabs.find((tab) => tab.id === id) ?? active()),
    closeTab(id) {
      const index = tabs.findIndex((tab) => tab.id === id);
      const tab = tabs[index];
      // Has to stop here for an unknown id: its index is -1, with which toSpliced would remove the
      // last tab.
      if (!tab) return;
      tabs = tabs.toSpliced(index, 1);
      closed = [{ id: `c${++lastId}`, url: tab.way[tab.at]!, title: tab.title ?? '', closedAt: Date.now() }, ...closed];
      screen.drop(tab.id);
      // The index is applied to the shortened list: the tab before the closed one takes over, or
      // the new first one if the first was closed. With none left, null empties the screen.
      if (tab.active) show(tabs[Math.max(0, index - 1)] ?? null, true);
      update('onTabs', 'onRecentlyClosed');
    },
    // A tab that the app already has is shown again instead of opening a second one. A group has
    // no startUrl, so without tabs nothing happens.
    openApp(appId) {
      const app = dock.find((entry) => entry.appId === appId);
      const tab = tabs.find((entry) => entry.app === appId);
      if (tab) show(tab);
      else if (app?.startUrl) open(app.startUrl, app.appId);
    },
    navigate(id, url) {
      const tab = tabs.find((entry) => entry.id === id);
      if (!tab) return open(url);
      // Cuts off what lay ahead, as browsers do: [a, b, c] at 0, sent to d, becomes [a, d] at 1.
      tab.way = [...tab.way.slice(0, tab.at + 1), url];
      tab.at++;
      tab.title = titleOf(url);
      show(tab);
    },
    back: (id) => go(id, -1),
    forward: (id) => go(id, 1),
    action(name: string) {
      if (name === 'reload') screen.reload();
      if (name === 'close-drawer') screen.openDrawer(false);
      // Starts from the resolved theme, so a toggle from 'system' on a dark device gives 'light'.
      if (name === 'toggle-theme') theme = values.onTheme!() === 'dark' ? 'light' : 'dark';
      if (/^theme-(system|light|dark)$/.test(name)) theme = name.slice(6) as typeof theme;
      update('onTheme');
    },
    // Apps missing from the ids are removed, but groups stay. With a, b and g1, the ids [b] leave
    // g1 at 0 and b at 1.
    reorderDock(ids) {
      const left = dock.filter(({ appId, type }) => type === 'group' || ids.includes(appId));
      dock = ordered(left, ids, ({ appId }) => appId).map((entry, order) => ({ ...entry, order }));
      update('onDockApps');
    },
    reorderTabs(ids) {
      tabs = ordered(tabs, ids, ({ id }) => id);
      update('onTabs');
    },
    moveTabToApp(tabId, appId) {
      // 'ungrouped' stands for no group. The moved tab is a new object, so references to the old
      // one no longer match.
      tabs = tabs.map((tab) => (tab.id === tabId ? { ...tab, app: appId === 'ungrouped' ? undefined : appId } : tab));
      update('onTabs');
    },
    createGroup(title, icon, color, tabId) {
      const appId = `g${++lastId}`;
      dock = [...dock, { appId, type: 'group', title, icon, color, order: dock.length }];
      update('onDockApps');
      // Called directly, not through the native object, so the screen doesn't list it as a call of
      // the frame.
      if (tabId) methods.moveTabToApp!(tabId, appId);
    },
    addCatalogSite: (appId, title, icon, url) => addApp({ appId, title, icon, url }),
    createSite: (title, icon) => addApp({ appId: `a${++lastId}`, title, icon, url: `${serviceOrigin}/home` }),
    discussInChat: (target) => open(target),
    openChatConversation: (id) => open(`https://chat.${service}/${id ? `#${id}` : ''}`),
    chatAction(type, conversationId) {
      chats = chats
        .filter(({ id }) => type !== 'remove' || id !== conversationId)
        .map((chat) => (chat.id === conversationId ? { ...chat, pinned: type === 'pin' } : chat));
      update('onChatConversations');
      // Sent directly, since the value that update would send for this event is null.
      tell('onChatActionResult', { type, conversationId, ok: true });
    },
    setGroupChatAssociation(groupId, id, title) {
      dock = dock.map((one) =>
        one.appId === groupId ? { ...one, chatConversationId: id, chatConversationTitle: title } : one,
      );
      update('onDockApps');
    },
    setSearchEngine(_, queryUrl) {
      searchUrl = queryUrl;
      update('onAccountInfo');
    },
    historyRemove(id) {
      visits = visits.filter((one) => one.id !== id);
      update('onHistory');
    },
    historyClear() {
      visits = [];
      update('onHistory');
    },
    // Opens a new tab at the last address only; the earlier way and the group aren't restored. An
    // unknown id leaves the list as it is.
    recentlyClosedReopen(id) {
      const entry = closed.find((one) => one.id === id);
      closed = closed.filter((one) => one !== entry);
      if (entry) open(entry.url);
      update('onRecentlyClosed');
    },
    recentlyClosedClear() {
      closed = [];
      update('onRecentlyClosed');
    },
    sitesList: async () => {
      update('onSiteCatalog');
      return catalog;
    },
    // These three have no effect of their own, but as keys of this object they are still reported
    // to the screen when called.
    feedbackCapture() {},
    feedbackSubmit() {},
    sidebarRendered() {},
  };

  const native = Object.fromEntries([
    ...Object.entries(methods).map(([name, act]) => [
      name,
      (...args: unknown[]) => {
        screen.called([name, ...args]);
        return act(...args);
      },
    ]),
    ...Object.keys(values).map((event) => [
      event,
      (listener: (value: never) => void) => {
        // One listener per event: a later one replaces the earlier.
        listeners.set(event, listener);
        setTimeout(() => update(event)); // the frame is still rendering for the first time
      },
    ]),
  ]) as Native;
  return { native, tell, start: () => show(active(), true), active };
}

/**
 * The first part of the host name, capitalized, then the parts of the path: the host notes.test
 * with the path /a/b gives "Notes · a · b". The query is ignored, and an address that can't be
 * parsed is treated as a host name.
 */
const titleOf = (address: string): string => {
  const { hostname = address, pathname = '' } = URL.parse(address) ?? {};
  const [name = ''] = hostname.split('.');
  return [name.charAt(0).toUpperCase() + name.slice(1), ...pathname.split('/').filter(Boolean)].join(' · ');
};
