import { createChatShare } from '../../../shared/chat-share.ts';
import { UNGROUPED_SECTION } from '../../../shared/chrome-config.ts';
import { splitWith, swapPanes } from '../../../shared/split.ts';
import { tell } from '../../bridge/vantle.ts';
import { SPELL_PREFIX } from '../../content/context-menu-params.ts';
import {
  appHomeUrl,
  appTabId,
  closeApp,
  closeTab,
  demoteAppToTab,
  hibernateGroup,
  hibernateTab,
  makeAppFromTab,
  moveTabToGroup,
  removeGroup,
  selectApp,
  selectTab,
  ungroupedTabs,
} from '../../state/app-model.ts';
import { type RunCommand, useCommand } from '../../state/commands.ts';
import { verdicts } from '../../state/pwa-verdict-cache.ts';
import { navRef, webContentsIdOf } from '../../state/refs.ts';
import { tabById, useDispatch, useGetState } from '../../state/store-context.ts';
import type { ChromeState, ContextMenuParams, ContextMenuRequest, Dispatch, DockSlice } from '../../state/types.ts';
import { sectionModeFromMenuId, useSections } from '../../ui/use-sections.ts';

type Context = { state: ChromeState; dock: DockSlice; dispatch: Dispatch; run: RunCommand };
type Picks = Record<string, () => void>;

/** Carries out a row of a context menu. A target that is gone by then makes the pick do nothing. */
export function useContextPick(): (request: ContextMenuRequest, id: string) => void {
  const dispatch = useDispatch();
  const getState = useGetState();
  const run = useCommand();
  const { setMode } = useSections();
  return ({ kind, targetId = '', page }, id) => {
    const state = getState();
    const { tabs, apps, groups, activeTabId, activeAppId } = state;
    const context: Context = { state, dispatch, run, dock: { tabs, apps, groups, activeTabId, activeAppId } };
    if (id === 'site-perms') {
      // The dialog is about the site in front, so the one that was meant comes there.
      const front =
        kind === 'tab' ? selectTab(context.dock, targetId) : kind === 'app' ? selectApp(context.dock, targetId) : {};
      return dispatch({ ...front, ui: { sitePerms: true } });
    }
    if (kind === 'chrome' && page) return pickChrome(page, id);
    if (kind === 'page' && page) return pickPage(context, page, id);
    if (!targetId) return;
    const mode = kind === 'section' ? sectionModeFromMenuId(id) : null;
    if (mode) return setMode(targetId, mode);
    const picks =
      kind === 'tab'
        ? tabPicks(context, targetId)
        : kind === 'app'
          ? appPicks(context, targetId)
          : kind === 'chat'
            ? {}
            : sectionPicks(context, targetId);
    if (kind === 'tab' && id.startsWith('group:') && !Object.hasOwn(picks, id))
      dispatch(moveTabToGroup(context.dock, targetId, id.slice('group:'.length)));
    else if (Object.hasOwn(picks, id)) picks[id]?.();
  };
}

function pickChrome({ misspelledWord }: ContextMenuParams, id: string): void {
  if (id.startsWith(SPELL_PREFIX))
    tell('chrome-edit', { action: 'replace-misspelling', word: id.slice(SPELL_PREFIX.length) });
  else if (id === 'spell-add') tell('spell-add-word', { word: misspelledWord });
  const action = (['cut', 'copy', 'paste', 'select-all'] as const).find((edit) => edit === id);
  if (action) tell('chrome-edit', { action });
}

function pickPage({ state, dispatch, run }: Context, page: ContextMenuParams, id: string): void {
  const nav = navRef.current;
  const picks: Picks = {
    back: () => nav?.back(),
    forward: () => nav?.forward(),
    reload: () => nav?.reload(),
    find: () => run('find'),
    reader: () => run('reader'),
    print: () => printTab(state.activeTabId),
    'discuss-chat': () => shareTab(state, dispatch, state.activeTabId, page.selectionText),
    cut: () => nav?.edit('cut'),
    copy: () => nav?.edit('copy'),
    paste: () => nav?.edit('paste'),
    'generate-password': () => {
      if (page.passwordGenerationSuggestion)
        vantle.passwords.generateFromSuggestion(page.passwordGenerationSuggestion).catch(() => {});
    },
    'copy-link': () => tell('clipboard-write', page.linkURL),
    'copy-image-url': () => tell('clipboard-write', page.srcURL),
    'copy-image': () => nav?.copyImageAt(page.x, page.y),
    'download-image': () => nav?.downloadURL(page.srcURL),
    'spell-add': () => tell('spell-add-word', { word: page.misspelledWord }),
  };
  if (id.startsWith(SPELL_PREFIX)) nav?.replaceMisspelling(id.slice(SPELL_PREFIX.length));
  else if (Object.hasOwn(picks, id)) picks[id]?.();
}

function tabPicks({ state, dock, dispatch, run }: Context, tabId: string): Picks {
  const tab = tabById(state.tabs, tabId);
  if (!tab) return {};
  const host = hostOf(tab.url);
  return {
    'make-app': () => {
      const verdict = verdicts().verdictFor(tab.url);
      verdicts().unexcludeOrigin(tab.url);
      dispatch(
        makeAppFromTab(dock, tabId, {
          title: verdict?.name || tab.title,
          startUrl: verdict?.startUrl || tab.url,
          scope: verdict?.scope,
          icon: verdict?.icon || tab.favicon,
        }),
      );
    },
    'open-split': () => dispatch(splitWith(state, tabId)),
    'open-new-window': () => tell('open-new-window', { tabId }),
    'make-primary': () => dispatch({ split: null, activeTabId: tabId, activeAppId: tab.app }),
    'swap-panes': () => dispatch({ split: swapPanes(state) }),
    reader: () => run('reader', tabId),
    print: () => printTab(tabId),
    'discuss-chat': () => shareTab(state, dispatch, tabId),
    hibernate: () => dispatch(hibernateTab(state, tabId)),
    'close-tab': () => dispatch(closeTab(dock, tabId)),
    'clear-data': () => {
      if (host) dispatch({ ui: { clearData: { host } } });
    },
    'group-tab-chat': () => {
      if (tab.group) dispatch({ ui: { groupTabChatDialog: { groupId: tab.group } } });
    },
    'group-chat': () => {
      if (tab.group) dispatch({ ui: { groupChatDialog: { groupId: tab.group } } });
    },
    'group:new': () => dispatch({ ui: { groupDialog: { mode: 'new', tabId } } }),
    'group:none': () => dispatch(moveTabToGroup(dock, tabId, null)),
  };
}

function appPicks({ state, dock, dispatch }: Context, appId: string): Picks {
  const app = state.apps.find(({ id }) => id === appId);
  if (!app) return {};
  const tabId = appTabId(state, app);
  const home = appHomeUrl(app);
  return {
    'go-home': () => {
      dispatch(selectApp(dock, appId));
      if (tabId && home) navRef.current?.loadInTab(tabId, home);
    },
    rename: () => dispatch({ ui: { appDialog: { mode: 'rename', appId } } }),
    demote: () => {
      if (home) verdicts().excludeOrigin(home);
      dispatch(demoteAppToTab(dock, appId));
    },
    'hibernate-app': () => {
      if (tabId) dispatch(hibernateTab(state, tabId));
    },
    'open-split': () => {
      if (tabId) dispatch(splitWith(state, tabId));
    },
    'open-new-window': () => {
      if (tabId) tell('open-new-window', { tabId });
    },
    'make-primary': () => dispatch({ ...selectApp(dock, appId), split: null }),
    'close-app': () => {
      if (home) {
        verdicts().forgetOrigin(home);
        verdicts().excludeOrigin(home);
      }
      dispatch(closeApp(dock, appId));
    },
  };
}

function sectionPicks({ state, dock, dispatch }: Context, key: string): Picks {
  return {
    'group-tab-chat': () => dispatch({ ui: { groupTabChatDialog: { groupId: key } } }),
    'group-chat': () => dispatch({ ui: { groupChatDialog: { groupId: key } } }),
    'hibernate-all': () => {
      if (key !== UNGROUPED_SECTION) return dispatch(hibernateGroup(dock, key));
      let { tabs } = state;
      for (const tab of ungroupedTabs(state))
        if (!tab.hibernated) ({ tabs } = hibernateTab({ tabs, activeTabId: state.activeTabId }, tab.id));
      dispatch({ tabs });
    },
    edit: () => dispatch({ ui: { groupDialog: { mode: 'edit', groupId: key } } }),
    delete: () => dispatch(removeGroup(dock, key)),
  };
}

export function printTab(tabId: string | null): void {
  const webContentsId = webContentsIdOf(tabId);
  if (webContentsId > 0) tell('print-webview', { webContentsId });
}

function shareTab(state: ChromeState, dispatch: Dispatch, tabId: string | null, excerpt?: string): void {
  const tab = tabById(state.tabs, tabId);
  const share = tab && createChatShare({ title: tab.title, url: tab.url, excerpt });
  if (share) dispatch({ ui: { chatShareDialog: share } });
}

export const hostOf = (url: string): string | null => URL.parse(url)?.hostname || null;
