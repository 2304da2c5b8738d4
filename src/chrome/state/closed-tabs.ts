/** Tabs that a patch removes: remembered as recently closed, and brought back by Undo. */
import type { ChromeTab } from '../../shared/records.ts';
import { cancelClosedTabNavigationReplay } from '../content/recently-closed-navigation.ts';
import { closeApp, closeTab, dockOf } from './app-model.ts';
import { browsingHistory, type RecentlyClosedEntry } from './browsing-history.ts';
import { IS_MOBILE } from './platform.ts';
import type { ChromeStore } from './store.ts';
import type { ChromeAction, ChromePatch, ChromeState, DockSlice } from './types.ts';

export type ClosedTabUndo = { value: ChromeTab; index: number }[];

/** Gives what was remembered, by tab. */
export function rememberRemovedTabs(state: ChromeState, patch: ChromeAction): Map<string, RecentlyClosedEntry | null> {
  const removed = (captureClosedTabs(state, tabsOf(patch)) ?? []).map(({ value }) => value);
  if (removed.length === 0) return new Map();
  const entries = browsingHistory().recordClosedTabs(removed);
  return new Map(
    removed.map(({ id }, index) => {
      cancelClosedTabNavigationReplay(id);
      return [id, entries[index] ?? null];
    }),
  );
}

/** A page that closes itself is remembered too, but nobody is offered to undo what they did not do. */
export function closeTabOfPage({ getState, dispatch }: ChromeStore, tabId: string): void {
  const patch = closeTab(dockOf(getState()), tabId);
  if (!IS_MOBILE) rememberRemovedTabs(getState(), patch);
  dispatch(patch);
}

export function captureClosedTabs(
  state: Pick<ChromeState, 'tabs'>,
  next: ChromeTab[] | undefined,
): ClosedTabUndo | null {
  if (!next || next === state.tabs) return null;
  const kept = new Set(next.map(({ id }) => id));
  const removed = state.tabs.map((value, index) => ({ value, index })).filter(({ value }) => !kept.has(value.id));
  return removed.length > 0 ? removed : null;
}

export function restoreClosedTabs(
  { tabs, apps, groups }: Pick<ChromeState, 'tabs' | 'apps' | 'groups'>,
  undo: ClosedTabUndo,
): ChromePatch {
  const restored = undo.reduce(
    (list, { value, index }) => (list.some(({ id }) => id === value.id) ? list : list.toSpliced(index, 0, value)),
    tabs,
  );
  const first = undo[0]?.value;
  return { tabs: restored, apps, groups, ...(first && { activeTabId: first.id, activeAppId: first.app }) };
}

/** What a patch made for `before` closes, closed in a state that has changed since. */
export function closeLater(
  before: ChromeState,
  { tabs = before.tabs, apps = before.apps }: Partial<DockSlice>,
  now: ChromeState,
): DockSlice {
  const missing = <T extends { id: string }>(all: T[], kept: T[]) => {
    const ids = new Set(kept.map(({ id }) => id));
    return all.filter(({ id }) => !ids.has(id));
  };
  const withoutTabs = missing(before.tabs, tabs).reduce((dock, { id }) => closeTab(dock, id), dockOf(now));
  return missing(before.apps, apps).reduce((dock, { id }) => closeApp(dock, id), withoutTabs);
}

export const tabsOf = (action: ChromeAction): ChromeTab[] | undefined =>
  typeof action === 'function' || action.tabPatch ? undefined : action.tabs;
