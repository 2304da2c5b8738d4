/** The words of the keyboard, the menus and the palette, and what each one does. */
import { useCallback, useMemo } from 'react';
import { createChatShare } from '../../shared/chat-share.ts';
import { CHAT_APP_ID, chatPanelPosition, DEFAULT_CHAT_PANEL_SIZE } from '../../shared/chrome-config.ts';
import type { ChromeCommand } from '../../shared/keys.ts';
import type { ChromeTab, PanelKind, PanelState } from '../../shared/records.ts';
import { enterSplit, paneOf, survivingTab } from '../../shared/split.ts';
import { tell } from '../bridge/vantle.ts';
import { closeFocusedPopup } from '../content/popup-frame.ts';
import { beginClosedTabNavigationReplay } from '../content/recently-closed-navigation.ts';
import { addTab, appHomeUrl, closeTab, dockOf, hibernateTabs, selectTab } from './app-model.ts';
import { homePage, settings } from './boot-record.ts';
import { browsingHistory } from './browsing-history.ts';
import { importReview } from './import-review.ts';
import { IS_MOBILE } from './platform.ts';
import { navRef, webContentsIdOf } from './refs.ts';
import { tabById, useDispatch, useGetState, useStore } from './store-context.ts';
import type { ChromeState, Dispatch } from './types.ts';

type Context = { state: ChromeState; getState: () => ChromeState; dispatch: Dispatch };
export type RunCommand = (command: string, argument?: string) => void;
export type CommandCtx = {
  run: RunCommand;
  invoke: typeof tell;
  navigate(url: string): void;
  canShowTabInAnotherWindow: boolean;
  canImportBrowserData: boolean;
};

/** Reads the newest state when it runs, so the function stays the same for the life of the page. */
export function useCommand(): RunCommand {
  const getState = useGetState();
  const dispatch = useDispatch();
  return useCallback(
    (command, argument) => {
      if (!Object.hasOwn(commands, command)) return;
      void commands[command as ChromeCommand]({ state: getState(), getState, dispatch }, argument);
    },
    [getState, dispatch],
  );
}

export function useCommandCtx(): CommandCtx {
  const run = useCommand();
  const canImportBrowserData = useStore(isOrdinaryWindow);
  const canShowTabInAnotherWindow = useStore((state) => isOrdinaryWindow(state) && state.activeTabId !== null);
  return useMemo(
    () => ({
      run,
      invoke: tell,
      navigate: (url) => navRef.current?.loadURL(url),
      canShowTabInAnotherWindow,
      canImportBrowserData,
    }),
    [run, canShowTabInAnotherWindow, canImportBrowserData],
  );
}

const isOrdinaryWindow = (state: ChromeState) => !IS_MOBILE && !state.privateWindow && !state.profile;

const commands: Record<ChromeCommand, (context: Context, argument?: string) => unknown> = {
  'new-tab': ({ state, dispatch }, url) => dispatch(addTab(dockOf(state), url || homePage())),
  'reopen-closed-tab': reopenClosedTab,
  'reopen-closed-window': (_, id) => tell('reopen-closed-window', id ? { id } : {}),
  'close-tab': ({ state, dispatch }) =>
    closeFocusedPopup() || (state.activeTabId && dispatch(closeTab(dockOf(state), state.activeTabId))),
  'next-tab': (context) => step(context, 1),
  'prev-tab': (context) => step(context, -1),
  'hibernate-others': ({ state, dispatch }) => {
    dispatch(
      hibernateTabs(
        state,
        state.tabs.filter((tab) => !tab.hibernated && !paneOf(state, tab.id)).map(({ id }) => id),
      ),
    );
  },
  split: (context) => {
    const { state, dispatch } = context;
    if (state.split) closeSplit(context);
    else dispatch({ split: enterSplit(state) });
  },
  'close-split': closeSplit,
  'show-tab-in-window': ({ state }) => {
    if (isOrdinaryWindow(state) && state.activeTabId) tell('show-tab-in-window', { tabId: state.activeTabId });
  },
  'toggle-sidebar-side': () => tell('toggle-chrome-config', { field: 'side' }),
  'toggle-sidebar-mode': () => tell('toggle-chrome-config', { field: 'mode' }),

  back: ({ state }) => (navRef.current ? navRef.current.back() : tell('nav-back', { id: state.activeTabId ?? '' })),
  forward: ({ state }) =>
    navRef.current ? navRef.current.forward() : tell('nav-forward', { id: state.activeTabId ?? '' }),
  stop: ({ state }) => tabById(state.tabs, state.activeTabId)?.loading && navRef.current?.stop(),
  reload: () => (navRef.current ? navRef.current.reload() : tell('nav-reload')),
  'go-home': ({ state }) => {
    const app = state.apps.find(({ id }) => id === activeTab(state)?.app);
    const url = (app && appHomeUrl(app)) ?? homePage();
    if (navRef.current) navRef.current.loadURL(url);
    else tell('navigate', { id: state.activeTabId ?? '', url });
  },

  'command-palette': ({ dispatch }) => dispatch({ ui: { cmdk: true } }),
  'focus-omni': ({ dispatch }) => dispatch({ ui: { cmdk: true } }),
  'toggle-task-manager': panel('taskmgr', 'bottom', 260),
  'toggle-downloads': panel('downloads', 'right', 320),
  'toggle-history': panel('history', 'right', 380),
  'toggle-passwords': panel('passwords', 'right', 400),
  'toggle-inspector': panel('inspect', 'bottom', 320),
  'toggle-sessions': panel('sessions', 'right', 320),
  'toggle-protection': ({ state, dispatch }) => dispatch({ ui: { quibMenu: false, protection: !state.ui.protection } }),
  'toggle-chat': (context) => {
    const { apps, config } = context.state;
    if (!IS_MOBILE) panel('chat', chatPanelPosition(config), DEFAULT_CHAT_PANEL_SIZE)(context);
    else if (apps.some(({ id }) => id === CHAT_APP_ID)) tell('open-app', { appId: CHAT_APP_ID });
    else tell('new-tab', { url: settings().chatUrl });
  },
  'share-chat': ({ state, dispatch }) => {
    const tab = activeTab(state);
    const share = !IS_MOBILE && tab && createChatShare(tab);
    if (share) dispatch({ ui: { chatShareDialog: share } });
  },
  'open-settings': ({ dispatch }) => dispatch({ ui: { dialog: 'settings' } }),
  'open-feedback': async ({ dispatch }) => {
    await vantle.invoke('feedback-precapture').catch(() => {});
    dispatch({ ui: { dialog: 'feedback', threatFeedback: null } });
  },
  'open-media': ({ dispatch }) => dispatch({ ui: { dialog: 'media' } }),
  'import-bookmarks': async ({ dispatch }, sourceId) => {
    if (IS_MOBILE) return;
    const reply = await vantle.invoke('import-bookmarks', sourceId ? { sourceId } : undefined).catch(() => null);
    const review = importReview(reply);
    if (review) dispatch({ ui: { bookmarkImportReview: review } });
  },

  find: ({ dispatch }) => !IS_MOBILE && dispatch({ ui: { find: true } }),
  fullscreen: () => tell('toggle-fullscreen'),
  print: ({ state }) => {
    const webContentsId = webContentsIdOf(state.activeTabId);
    if (webContentsId > 0) tell('print-webview', { webContentsId });
  },
  'picture-in-picture': ({ state }) => !IS_MOBILE && tell('picture-in-picture', { webContentsId: guestOf(state) }),
  'translate-page': ({ state }, target) => {
    const action = target === 'restore' ? 'restore' : 'translate';
    if (!IS_MOBILE) tell('page-translation', { webContentsId: guestOf(state), action, targetLanguage: target });
  },
  reader: toggleReader,
};

const activeTab = (state: ChromeState): ChromeTab | null => tabById(state.tabs, state.activeTabId);

function guestOf(state: ChromeState): number | undefined {
  const id = webContentsIdOf(state.activeTabId);
  return id > 0 ? id : undefined;
}

function step({ state, dispatch }: Context, by: 1 | -1): void {
  const index = state.tabs.findIndex(({ id }) => id === state.activeTabId);
  const next = state.tabs.at((index + by) % state.tabs.length);
  if (index >= 0 && next && state.tabs.length > 1) dispatch(selectTab(dockOf(state), next.id));
}

function closeSplit({ state, dispatch }: Context): void {
  const surviving = survivingTab(state);
  dispatch({ ...(surviving && selectTab(dockOf(state), surviving)), split: null });
}

function panel(kind: PanelKind, pos: PanelState['pos'], size: number) {
  return ({ state, dispatch }: Context) =>
    dispatch({ ui: { panel: state.ui.panel?.kind === kind ? null : { kind, pos, size } } });
}

function reopenClosedTab({ state, dispatch }: Context, id?: string): void {
  const entry = id ? browsingHistory().takeRecentlyClosed(id) : browsingHistory().popRecentlyClosed();
  if (!entry) return;
  const group = state.groups.some((known) => known.id === entry.group) ? entry.group : null;
  const next = addTab(dockOf(state), entry.url, { group });
  const tab = next.tabs.at(-1)!;
  const first = beginClosedTabNavigationReplay(tab.id, entry.navigation);
  browsingHistory().restoreTabNavigation(tab.id, entry.navigation);
  const reopened = { ...tab, title: entry.title, favicon: entry.favicon, ...(first && { cachedUrl: first }) };
  dispatch({ ...next, tabs: next.tabs.with(-1, reopened) });
}

async function toggleReader({ state, getState, dispatch }: Context, wanted?: string): Promise<void> {
  if (state.ui.reader) return dispatch({ ui: { reader: null } });
  const tabId = wanted || state.activeTabId;
  if (!tabId) return;
  if (tabId !== state.activeTabId) dispatch(selectTab(dockOf(state), tabId));
  if (IS_MOBILE) return tell('reader-toggle');
  const webContentsId = webContentsIdOf(tabId);
  if (webContentsId <= 0) return;
  const page = await vantle.invoke('reader-extract', { webContentsId }).catch(() => null);
  // Another tab may be in front by now.
  if (getState().activeTabId !== tabId) return;
  if (page?.ok && page.content) {
    const { title = '', byline = '', siteName = '', url = '', content, excerpt = '' } = page;
    dispatch({ ui: { reader: { tabId, title, byline, siteName, url, content, excerpt } } });
  } else {
    tell('show-browser-toast', {
      id: 'reader-unavailable',
      title: "This page isn't an article",
      meta: 'Reader mode needs an article-like page.',
    });
  }
}
