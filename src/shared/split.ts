/** Two tabs side by side. Pure rules, used by the chrome page after every change and by the main process at restore. */
import { comparable } from './comparable.ts';
import type { ChromeTab, SplitView } from './records.ts';

/**
 * The two limits add up to 1, so a ratio within them is still within them after the panes are
 * swapped.
 */
export const MIN_RATIO = 0.2;
export const MAX_RATIO = 0.8;
/**
 * In pixels, and taken from both panes, so the visible gap is twice as wide.
 */
export const PANE_GUTTER = 5;

export type Pane = 'left' | 'right';
export type PaneRect = { visible: boolean; leftPct: number; widthPct: number };
export type SplitState = { tabs: ChromeTab[]; activeTabId: string | null; split: SplitView | null };
type Shown = Pick<SplitState, 'activeTabId' | 'split'>;

/**
 * Rounds to four decimals after limiting. NaN has to be caught first, because `Math.min` and
 * `Math.max` would pass it on; infinite values also become 0.5 rather than a limit.
 */
export function clampRatio(ratio: number): number {
  if (!Number.isFinite(ratio)) return 0.5;
  return Math.round(Math.min(MAX_RATIO, Math.max(MIN_RATIO, ratio)) * 10_000) / 10_000;
}

/**
 * Left is also the answer without a split, with an empty right pane, and when the active tab is in
 * neither pane.
 */
export function focusedPane({ split, activeTabId }: Shown): Pane {
  return split?.right && split.right === activeTabId ? 'right' : 'left';
}

export function paneOf({ split }: { split: SplitView | null }, tabId: string): Pane | null {
  if (!split) return null;
  if (split.left === tabId) return 'left';
  return split.right === tabId ? 'right' : null;
}

export function paneTab({ split }: { split: SplitView | null }, pane: Pane): string | null {
  return split ? split[pane] : null;
}

export function paneMarker(state: { split: SplitView | null }, tabId: string): string | null {
  const pane = paneOf(state, tabId);
  return pane && (pane === 'left' ? '◗' : '◖');
}

/**
 * Percentages of the whole width. A tab outside the split keeps the full width but is not visible.
 */
export function paneRect({ split, activeTabId }: Shown, tabId: string): PaneRect {
  if (!split) return { visible: tabId === activeTabId, leftPct: 0, widthPct: 100 };
  const ratio = clampRatio(split.ratio);
  if (tabId === split.left) return { visible: true, leftPct: 0, widthPct: ratio * 100 };
  if (tabId === split.right) return { visible: true, leftPct: ratio * 100, widthPct: (1 - ratio) * 100 };
  return { visible: false, leftPct: 0, widthPct: 100 };
}

/** Each pane gives up the gutter on its inner edge. */
export function paneFrameCss({ leftPct, widthPct }: PaneRect, isSplit: boolean): { left: string; width: string } {
  if (!isSplit) return { left: `${leftPct}%`, width: `${widthPct}%` };
  // A left edge of 0 identifies the left pane: the right one starts at 20% or more because of the
  // ratio's lower limit.
  return {
    left: leftPct === 0 ? '0%' : `calc(${leftPct}% + ${PANE_GUTTER}px)`,
    width: `calc(${widthPct}% - ${PANE_GUTTER}px)`,
  };
}

/** One unusable pane closes the whole split. */
export function reconcileSplit({ tabs, split }: SplitState): SplitView | null {
  if (!split) return null;
  const showable = (id: string) => tabs.some((tab) => tab.id === id && !tab.hibernated && !tab.crashed);
  // An empty right pane is allowed, but the left one always needs a usable tab.
  if (!showable(split.left) || (split.right && !showable(split.right))) return null;
  const ratio = clampRatio(split.ratio);
  // Returns the same object if the ratio was already valid, so an unchanged split keeps its
  // identity.
  return ratio === split.ratio ? split : { ...split, ratio };
}

/**
 * If one of two pages is closed, the user continues in the other, or in the one whose pane the closed page had taken, for example after
 * Ctrl+T and Ctrl+W. Null if none was closed, or if something new has come to the front.
 */
export function otherHalf(previous: SplitState, { tabs, activeTabId }: SplitState): string | null {
  const { split, activeTabId: closed } = previous;
  // Only the tab that was active before can count as closed, and only if it was in a full split
  // and the active tab has changed since.
  if (!split?.right || !closed || activeTabId === closed || !paneOf(previous, closed)) return null;
  const isOpen = (id: string) => tabs.some((tab) => tab.id === id && !tab.hibernated);
  // With left "new", right "b" and `newest` recording that "new" replaced "a", closing "new" leads
  // to "a". If "a" is gone or asleep, the other pane's tab is taken instead.
  const last = split.newest?.id === closed ? split.newest.insteadOf : null;
  const other = last && isOpen(last) ? last : split.left === closed ? split.right : split.left;
  const isNew = !previous.tabs.some(({ id }) => id === activeTabId);
  // A tab that went to sleep counts as closed too, since `isOpen` leaves out hibernated tabs.
  return isOpen(closed) || isNew || !isOpen(other) ? null : other;
}

/** A newly active tab outside the split takes a pane: the empty one, or else the one that had the focus. */
export function routeActiveIntoPane(previous: Shown, next: Shown): SplitView | null {
  const { split, activeTabId } = next;
  if (!split || !activeTabId || activeTabId === previous.activeTabId || paneOf(next, activeTabId)) return split;
  if (!split.right) return { ...split, right: activeTabId };
  // The focus has to be read with the previous active tab. The new one is in neither pane, which
  // would always give the left: going from "b" to "c" must replace "b" on the right.
  const pane = focusedPane({ split, activeTabId: previous.activeTabId });
  // The replaced tab is recorded for `otherHalf`. The pane can't be empty here, because an empty
  // right one was filled above.
  return { ...split, [pane]: activeTabId, newest: { id: activeTabId, insteadOf: split[pane]! } };
}

export function fillPane(state: Shown, tabId: string): SplitView | null {
  const { split } = state;
  if (!split || paneOf(state, tabId)) return split;
  // An empty right pane is filled first; otherwise the tab replaces the one in the focused pane.
  return { ...split, [split.right ? focusedPane(state) : 'right']: tabId };
}

export function enterSplit({ split, activeTabId }: Shown): SplitView | null {
  return split ?? (activeTabId ? { left: activeTabId, right: null, ratio: 0.5 } : null);
}

/**
 * The active tab goes left and the given one right, keeping the ratio of an existing split. If
 * both are the same tab, or none is active, the right pane stays empty. The given tab is woken,
 * since `reconcileSplit` would close a split with a sleeping one.
 */
export function splitWith(
  { tabs, split, activeTabId }: SplitState,
  tabId: string,
): { tabs: ChromeTab[]; split: SplitView } {
  const alone = !activeTabId || activeTabId === tabId;
  return {
    tabs: wakeTabs(tabs, tabId),
    split: alone
      ? { left: tabId, right: null, ratio: 0.5 }
      : { left: activeTabId, right: tabId, ratio: split?.ratio ?? 0.5 },
  };
}

export function swapPanes({ split }: { split: SplitView | null }): SplitView | null {
  if (!split?.right) return split;
  // The ratio is the left pane's share, so it is mirrored and each tab keeps its width: 0.3
  // becomes 0.7.
  return { left: split.right, right: split.left, ratio: clampRatio(1 - split.ratio) };
}

export function setRatio({ split }: { split: SplitView | null }, ratio: number): SplitView | null {
  return split && { ...split, ratio: clampRatio(ratio) };
}

export function ratioFromDrag(pointerX: number, card: { left: number; width: number }): number {
  // With the card at 100 and 800 wide, a pointer at 300 gives 0.25. A card without width would
  // mean dividing by zero.
  return card.width > 0 ? clampRatio((pointerX - card.left) / card.width) : 0.5;
}

/** The tab that stays when the split closes. */
export function survivingTab(state: Shown): string | null {
  if (!state.split) return state.activeTabId;
  return paneTab(state, focusedPane(state)) ?? state.split.left;
}

/**
 * Tabs already in a pane are left out. The query and the tab's text both go through `comparable`,
 * so they are matched in the same form.
 */
export function pickerCandidates(state: SplitState, query: string): ChromeTab[] {
  const wanted = comparable(query.trim());
  return state.tabs.filter(
    (tab) => !paneOf(state, tab.id) && comparable(`${tab.title} ${tab.url} ${tab.savedTitle ?? ''}`).includes(wanted),
  );
}

export function wakeTabs(tabs: ChromeTab[], tabId: string): ChromeTab[] {
  // The same array comes back if there is nothing to wake.
  if (!tabs.some((tab) => tab.id === tabId && tab.hibernated)) return tabs;
  return tabs.map((tab) => (tab.id === tabId ? { ...tab, hibernated: false } : tab));
}
