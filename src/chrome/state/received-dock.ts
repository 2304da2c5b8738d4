/**
 * Tabs, apps and groups belong to all windows of an identity, but each window has its own pages. What the main process sends
 * is therefore taken over around them: a tab's place and group come from outside, its page's state stays as it is here.
 */
import type { ChromeTab } from '../../shared/records.ts';
import type { StatePatch } from '../bridge/vantle.ts';
import type { ChromePatch, ChromeState } from './types.ts';

/** Ids that the main process is known to have: what is missing there was removed elsewhere, what is missing here was closed here. */
export type KnownDock = Record<'tabs' | 'apps' | 'groups', ReadonlySet<string>>;
type Lists = Pick<ChromeState, 'tabs' | 'apps' | 'groups'>;

export const nothingKnown: KnownDock = { tabs: new Set(), apps: new Set(), groups: new Set() };

/** Of the lists that are given. */
export function knownDock<Given extends Partial<Lists>>(lists: Given): { [Kind in keyof Given & keyof Lists]: ReadonlySet<string> } {
  const sets = Object.entries(lists).map(([kind, list]) => [kind, list && new Set(list.map(({ id }: { id: string }) => id))]);
  return Object.fromEntries(sets.filter(([, ids]) => ids));
}

/** The patch for this window, and whether it still holds changes that the main process has not seen. */
export function receiveDock(state: ChromeState, patch: StatePatch, known: KnownDock): { patch: ChromePatch; unseen: boolean } {
  const { sharedConfig, dockRevision: _, ...received } = patch;
  const next: Exclude<ChromePatch, { tabPatch: object }> = received;
  if (sharedConfig) next.config = { ...state.config, ...sharedConfig };
  const isFirst = state.tabs.length === 0;
  const reconciled = { tabs: keepLocalChanges(state, patch, known, 'tabs'), apps: keepLocalChanges(state, patch, known, 'apps'), groups: keepLocalChanges(state, patch, known, 'groups') };
  const unseen = !isFirst && Object.values(reconciled).some((result) => result?.unseen);

  if (reconciled.groups) next.groups = reconciled.groups.list;
  if (reconciled.apps) {
    const here = new Map(state.apps.map((app) => [app.id, app.selectedTabId]));
    next.apps = 'activeTabId' in patch ? reconciled.apps.list : reconciled.apps.list.map((app) => ({ ...app, selectedTabId: here.get(app.id) || app.selectedTabId }));
  }
  if (reconciled.tabs) {
    const shown = new Set([patch.activeTabId, patch.split?.left, patch.split?.right]);
    const here = new Map(state.tabs.map((tab) => [tab.id, tab]));
    next.tabs = isFirst ? reconciled.tabs.list : reconciled.tabs.list.map((tab) => withLocalPage(tab, here.get(tab.id), shown.has(tab.id)));
    if (!('activeTabId' in patch)) {
      const active = next.tabs.find(({ id }) => id === state.activeTabId) ?? next.tabs[0];
      next.activeTabId = active?.id ?? null;
      next.activeAppId = active?.app ?? null;
    }
  }
  return { patch: next, unseen };
}

/** Entries made here that the main process does not know yet stay; entries closed here do not come back. */
function keepLocalChanges<Kind extends keyof Lists>(
  state: ChromeState, patch: StatePatch, known: KnownDock, kind: Kind,
): { list: ChromeState[Kind]; unseen: boolean } | null {
  const received = patch[kind] as { id: string }[] | undefined;
  if (!received) return null;
  const here = state[kind] as { id: string }[];
  if (state.tabs.length === 0) return { list: received as ChromeState[Kind], unseen: false };
  const hereIds = new Set(here.map(({ id }) => id));
  const receivedIds = new Set(received.map(({ id }) => id));
  const made = here.filter(({ id }) => !receivedIds.has(id) && !known[kind].has(id));
  const stays = received.filter(({ id }) => hereIds.has(id) || !known[kind].has(id));
  // A new entry goes back behind the one it stood behind.
  const list = made.reduce((merged, entry) => {
    const before = here[here.indexOf(entry) - 1]?.id;
    return merged.toSpliced(merged.findIndex(({ id }) => id === before) + 1 || merged.length, 0, entry);
  }, stays);
  return { list: list as ChromeState[Kind], unseen: made.length > 0 || stays.length < received.length };
}

function withLocalPage(tab: ChromeTab, here: ChromeTab | undefined, shown: boolean): ChromeTab {
  const { id, app, group } = tab;
  if (here && !here.hibernated) return app === here.app && group === here.group ? here : { ...here, app, group };
  if (shown) return { ...tab, hibernated: false, crashed: false, canGoBack: false, canGoForward: false };
  // Live in another window perhaps, but not in this one.
  const asleep = {
    id, app, group, url: tab.url, title: tab.title, favicon: tab.favicon, loading: false, canGoBack: false, canGoForward: false,
    hibernated: true, crashed: false, cachedUrl: (tab.hibernated && tab.cachedUrl) || tab.url,
  };
  const isSame = here && (Object.keys(asleep) as (keyof typeof asleep)[]).every((key) => here[key] === asleep[key]);
  return isSame ? here : asleep;
}
