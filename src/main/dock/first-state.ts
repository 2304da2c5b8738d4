/** The dock as a window first shows it: which tabs there are, which of them it shows, and which may sleep. */
import type { ToldState } from '../../shared/bridge/shell.ts';
import type { ChromeTab, FirstPage, SplitView } from '../../shared/records.ts';
import { reconcileSplit } from '../../shared/split.ts';
import { isInCall, isLive } from '../media/index.ts';
import { notifiers } from '../notices/index.ts';
import { permissionState } from '../permissions/index.ts';
import { perShell, resolveWindowViewState, type ShellWindowContext, siteLife } from '../shell/index.ts';
import { dockRecoveryMessage } from './dock-snapshot.ts';
import { dockScopeFor, hibernateRestoredTabs, withOpenedTab } from './docks.ts';

const toldOfRecovery = perShell(() => false);

export function dockState(context: ShellWindowContext): ToldState {
  const scope = dockScopeFor(context);
  const opened = takeOpenedUrl(context);
  const openedTab = opened ? withOpenedTab(scope, opened) : null;
  // On a busy machine, the window may ask again before it gets the answer, and must stay on this address.
  if (openedTab) context.view = { ...context.view, activeTabId: openedTab, split: null };
  const { tabs, apps, groups } = scope.current;
  const activeTabId = openedTab ?? activeTab(context, tabs, scope.view.activeTabId);
  const active = tabs.find(({ id }) => id === activeTabId);
  // Before any tab is hibernated, since a pane with a hibernated tab would be dropped.
  const split = openedTab ? null : splitOf(context, tabs, activeTabId, scope.view.split);
  scope.join(context.shellContentsId);
  return {
    dockRevision: scope.revision,
    dockVersion: scope.version,
    ...recoveryNotice(context),
    apps: apps.map((app) => (active && app.id === active.app ? { ...app, selectedTabId: active.id } : app)),
    activeAppId: active?.app ?? null,
    tabs: hibernateRestoredTabs(tabs, [
      activeTabId,
      split?.left,
      split?.right,
      ...tabsAtWork(context, tabs),
      ...notifyingTabs(context, tabs),
    ]),
    groups,
    activeTabId,
    split,
  };
}

/** The address that `dockState` will most likely make the window show. */
export function firstAddress(context: ShellWindowContext): Partial<FirstPage> {
  const {
    current: { tabs },
    view: last,
  } = dockScopeFor(context);
  const opened = context.opts.externalUrl ?? context.opts.initialUrl;
  if (opened) return { url: opened };
  const activeTabId = activeTab(context, tabs, last.activeTabId);
  const active = tabs.find(({ id }) => id === activeTabId);
  const url = active?.cachedUrl || active?.url;
  const isShown = url && !active.posted && !splitOf(context, tabs, activeTabId, last.split);
  return isShown ? { url, tabId: active.id } : {};
}

/** What apps have started survives an engine crash but ends with their last page, so reload those pages at once. */
const tabsAtWork = ({ shell, identity }: ShellWindowContext, tabs: ChromeTab[]) =>
  siteLife
    .of(shell)
    .lostPages(identity)
    .map((address) => tabs.findLast(({ url }) => url === address)?.id); // dock apps come first in the list and are usually asleep

/** An alarm whose page is asleep would be missed. One window is enough. */
function notifyingTabs(context: ShellWindowContext, tabs: ChromeTab[]): string[] {
  const { shell, identity, win } = context;
  if (shell.windows.primary(identity.id) !== win) return [];
  const urls = notifiers.of(shell, identity).among(tabs.map(({ url }) => url));
  const isAllowed = (url: string) => permissionState(context, 'notifications', url) === 'allow';
  return tabs.filter(({ url }) => urls.includes(url) && isAllowed(url)).map(({ id }) => id);
}

/** Shown once, in the default identity's first window. */
function recoveryNotice(context: ShellWindowContext): Pick<ToldState, 'toasts'> {
  const { shell, identity, isIdentityPrimary } = context;
  const { store } = dockScopeFor(context);
  if (identity.kind !== 'default' || !isIdentityPrimary || toldOfRecovery.of(shell) || !store) return {};
  const meta = dockRecoveryMessage(store);
  if (meta === null) return {};
  toldOfRecovery.set(shell, true);
  return {
    toasts: [
      {
        id: 'dock-recovery',
        kind: 'info',
        title: 'Dock recovered',
        state: 'completed',
        meta,
        actions: [],
        lifetime: 'sticky',
      },
    ],
  };
}

/** The address the window was opened for. Cleared, since a reload must not open it again. */
function takeOpenedUrl({ opts }: ShellWindowContext): string | undefined {
  const url = opts.externalUrl ?? opts.initialUrl;
  delete opts.externalUrl;
  delete opts.initialUrl;
  return url;
}

/**
 * The tab the window showed before, else the one in the identity's first window. But not one with a call, unless the window was opened for
 * it: a second page could join it again, and many sites then end the first one.
 */
function activeTab(
  { shell, win, view, identity, opts }: ShellWindowContext,
  tabs: ChromeTab[],
  last: string | null,
): string | null {
  const primary = shell.windows.primary(identity.id);
  const shown = primary && primary !== win ? shell.contextOf(primary)?.visibleTabIds[0] : null;
  const others = shell.platform.contents.all().filter(({ window }) => window !== win);
  const without = (isTaken: typeof isLive) => {
    const urls = others.filter((page) => isTaken(shell, page)).map(({ url }) => url);
    return tabs.filter(({ url }) => !urls.includes(url)).map(({ id }) => id);
  };
  const free = without(isLive);
  const wanted = [shown ?? last, ...free].find((id) => id && free.includes(id));
  const tabIds = opts.forTab ? tabs.map(({ id }) => id) : without(isInCall);
  return resolveWindowViewState(view, tabIds, wanted).activeTabId ?? null;
}

/** The split view of this window. Older files have one for the whole identity, which goes to its first window. */
function splitOf(
  { view, opts: { restoredVisibleTabIds: shown = [] }, isIdentityPrimary }: ShellWindowContext,
  tabs: ChromeTab[],
  activeTabId: string | null,
  last: SplitView | null,
): SplitView | null {
  const [left, right] = shown;
  const before = left && right ? { left, right, ratio: 0.5 } : isIdentityPrimary ? last : null;
  return reconcileSplit({ tabs, activeTabId, split: view.split === undefined ? before : view.split });
}
