/** Answers a freshly loaded chrome page with its whole state. Runs again after each reload. */
import type { ChromeConfig, ChromeTab, FirstPage, SplitView } from '../../shared/records.ts';
import { reconcileSplit } from '../../shared/split.ts';
import { switchValue } from '../app/launch-targets.ts';
import { dockRecoveryMessage, dockScopeFor, hibernateRestoredTabs, withOpenedTab } from '../dock/index.ts';
import { applyConfigPatch, configForShell } from '../configuration/chrome-config.ts';
import type { ShellWindowContext } from './context.ts';
import { loadThemeSource, themeStatePatch } from '../configuration/preferences.ts';
import { resolveWindowViewState } from './window-state.ts';
import { commandBlock } from './block.ts';
import { openSeeds } from './open-seeds.ts';

export const ready = commandBlock({
  ready: (context) => {
    // In one go: nothing may change the dock between what the window is told here and what main notes that it was told.
    context.win.contents.send('vantle:state', initialState(context));
    // After the state, which would take back the tabs that these open.
    context.pageReady();
    context.shell.prompts.showAgain(context);
    return null;
  },
});

function initialState(context: ShellWindowContext): Record<string, unknown> {
  const { shell, win, shellContentsId, view, isPrivate, profileState, localId, isIdentityPrimary } = context;
  const { state, windows, platform, userData, argv, settings, searchEngine } = shell;
  const config = startingConfig(context);

  const scope = dockScopeFor(context);
  const opened = takeOpenedUrl(context);
  const openedTab = opened ? withOpenedTab(scope, opened) : null;
  const { tabs, apps, groups } = scope.current;
  const activeTabId =
    openedTab ??
    activeTab(
      context,
      tabs.map(({ id }) => id),
      scope.view.activeTabId,
    );
  const active = tabs.find(({ id }) => id === activeTabId);
  const seeds = openSeeds(switchValue(argv, 'open'), active, settings);
  // Before any tab is put to sleep, since a pane whose tab sleeps would be dropped.
  const split = openedTab ? null : splitOf(context, tabs, activeTabId, scope.view.split);
  scope.join(shellContentsId);

  const visits = context.visits.splice(0); // the page saves them anew
  let recovery: string | null = null;
  if (!isPrivate && !profileState && isIdentityPrimary && !state.dockRecoveryNotified && scope.store) {
    recovery = dockRecoveryMessage(scope.store);
    state.dockRecoveryNotified = recovery !== null;
  }
  return {
    primaryWindow: !isPrivate && windows.isPrimary(win),
    privateWindow: isPrivate,
    profile: profileState && { id: profileState.id, name: profileState.name },
    dockRevision: scope.revision,
    dockVersion: scope.version,
    ...(recovery && {
      toasts: [
        {
          id: 'dock-recovery',
          kind: 'info',
          title: 'Dock recovered',
          state: 'completed',
          meta: recovery,
          actions: [],
          lifetime: 'sticky',
        },
      ],
    }),
    ...themeStatePatch(loadThemeSource(userData), platform.theme.dark),
    config,
    ...(visits.length > 0 && { visits }),
    // Only what is set: whoever was quick has opened something already, and that stays open.
    ui: {
      ...(!isPrivate && { account: state.lastAccountValue.get(localId) ?? null }),
      searchQueryUrl: searchEngine.prefix,
      panel: view.panel ?? null,
      fullscreen: view.fullscreen === true,
      ...seeds.ui,
    },
    apps: apps.map((app) => (active && app.id === active.app ? { ...app, selectedTabId: active.id } : app)),
    activeAppId: active?.app ?? null,
    tabs: hibernateRestoredTabs(tabs, activeTabId, split),
    groups,
    activeTabId,
    split: seeds.split ?? split,
  };
}

/** What `initialState` will most likely make the window show. The page drops it should it be wrong. */
export function firstPage(context: ShellWindowContext): FirstPage | undefined {
  const { view } = context;
  const {
    current: { tabs },
    view: last,
  } = dockScopeFor(context);
  const opened = context.opts.externalUrl ?? context.opts.initialUrl;
  const activeTabId = activeTab(
    context,
    tabs.map(({ id }) => id),
    last.activeTabId,
  );
  const active = tabs.find(({ id }) => id === activeTabId);
  const url = opened ?? (active?.cachedUrl || active?.url);
  if (!url || (!opened && splitOf(context, tabs, activeTabId, last.split))) return undefined;
  return {
    url,
    config: applyConfigPatch(configForShell(context), view.sidebar ?? {}),
    panel: view.panel ?? null,
    fullscreen: view.fullscreen === true,
  };
}

/** The address the window was opened for. A reload must not open it again. */
function takeOpenedUrl({ opts }: ShellWindowContext): string | undefined {
  const url = opts.externalUrl ?? opts.initialUrl;
  delete opts.externalUrl;
  delete opts.initialUrl;
  return url;
}

function startingConfig(context: ShellWindowContext): ChromeConfig {
  let config = configForShell(context);
  if (context.view.sidebar) config = applyConfigPatch(config, context.view.sidebar);
  if (context.shell.argv.includes('--open=rail')) config = applyConfigPatch(config, { mode: 'min' });
  context.config = config;
  return config;
}

/** The tab the window showed before, else the one that the identity's first window shows. */
function activeTab(
  { shell, win, view, profileState }: ShellWindowContext,
  tabIds: string[],
  last: string | null,
): string | null {
  const primary = shell.windows.primary(profileState?.id);
  const shown = primary && primary !== win ? shell.contextOf(primary)?.visibleTabIds[0] : null;
  return resolveWindowViewState(view, tabIds, shown ?? last).activeTabId ?? null;
}

function splitOf(
  { opts: { restoredVisibleTabIds: shown = [] } }: ShellWindowContext,
  tabs: ChromeTab[],
  activeTabId: string | null,
  last: SplitView | null,
): SplitView | null {
  const [left, right] = shown;
  const split = left && right ? { left, right, ratio: 0.5 } : last;
  return reconcileSplit({ tabs, activeTabId, split });
}
