/** How many tabs have a page at a time, and which of them go to sleep. */
import type { ChromeTab } from '../../shared/records.ts';
import { bootRecord } from './boot-record.ts';
import type { ChromeState } from './types.ts';

export const DEFAULT_MAX_LIVE_TABS = 12;
/** Without a network, most sleeping tabs can't be opened, so this many times more stay awake. */
const OFFLINE_FACTOR = 3;
const MRU_LIMIT = 200;

export const liveTabs = (tabs: ChromeTab[]): ChromeTab[] => tabs.filter((tab) => !tab.hibernated && !tab.crashed);

/** Parses the cap from the environment; 0 means none. */
export function maxLiveTabs(text: string): number {
  const cap = text.trim() ? Number(text) : DEFAULT_MAX_LIVE_TABS;
  if (cap === 0) return Number.POSITIVE_INFINITY;
  return Number.isFinite(cap) && cap > 0 ? Math.trunc(cap) : DEFAULT_MAX_LIVE_TABS;
}

/** How many tabs may have a page now. */
export const liveTabCap = (): number =>
  maxLiveTabs(bootRecord().maxLive) * (navigator.onLine === false ? OFFLINE_FACTOR : 1);

/** The most recently activated IDs, newest first. */
export const touchMru = (mru: string[], id: string): string[] =>
  [id, ...mru.filter((other) => other !== id)].slice(0, MRU_LIMIT);

type Shown = Pick<ChromeState, 'tabs' | 'activeTabId' | 'split'>;

/**
 * Which tabs go to sleep, least recently used first. Visible tabs and those in use always stay awake, even over the cap. So do those used
 * last: with many tabs in use, a game would otherwise be lost as soon as its player looks at another tab. Tabs that someone has drawn in go
 * to sleep only when no others are left.
 */
export function tabsToEvict(
  { tabs, activeTabId, split }: Shown,
  mru: string[],
  max = DEFAULT_MAX_LIVE_TABS,
  inUse: string[] = [],
  drawnIn: ReadonlySet<string> = new Set(),
): string[] {
  const live = liveTabs(tabs).map(({ id }) => id);
  const cap = Math.max(1, Math.trunc(max));
  const surplus = live.length - cap;
  if (surplus <= 0) return [];
  const usedLast = mru.filter((id) => live.includes(id)).slice(0, Math.ceil(cap / 2));
  const pinned = [activeTabId, split?.left, split?.right, ...inUse, ...usedLast];
  const age = (id: string) => mru.indexOf(id) + 1 || Number.POSITIVE_INFINITY;
  return live
    .filter((id) => !pinned.includes(id))
    .sort((a, b) => Number(drawnIn.has(a)) - Number(drawnIn.has(b)) || (age(a) === age(b) ? 0 : age(b) - age(a)))
    .slice(0, surplus);
}
