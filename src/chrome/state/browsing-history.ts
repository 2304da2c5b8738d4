/** Visited pages and recently closed tabs of this identity, and the history of each open tab. */
import { closedSafeUrl, historySafeUrl } from '../../shared/history-url.ts';
import type { Past } from '../../shared/past.ts';
import type { ChromeTab } from '../../shared/records.ts';
import {
  type ClosedFormState,
  type ClosedTabNavigation,
  type ClosedTabScroll,
  navigated,
  normalizeClosedFormState,
  normalizeClosedNavigation,
  normalizeClosedTabScroll,
} from './closed-navigation.ts';
import { HISTORY_STORAGE_KEY, HistoryKeeper } from './history-keeper.ts';
import {
  CLOSED_LIMIT,
  HISTORY_LIMIT,
  HISTORY_RETENTION_MS,
  type HistoryEntry,
  type HistoryStoreData,
  type RecentlyClosedEntry,
} from './history-record.ts';
import { historyStorage } from './history-storage.ts';
import { indexOf } from './page-index.ts';
import { type PageStorage, pageStorage } from './storage.ts';
import { TabPlaces } from './tab-places.ts';

export type { HistoryEntry, RecentlyClosedEntry } from './history-record.ts';
export type HistoryImportEntry = { url: string; title: string; lastVisitedAt: number; visitCount: number };
/**
 * The three counts add up to the number of candidates. The IDs are what rollbackImport needs to
 * undo the import.
 */
export type ImportCounts = { added: number; addedIds: string[]; duplicates: number; rejected: number };
type ClosedTab = Pick<ChromeTab, 'id' | 'url' | 'title' | 'favicon' | 'group' | 'posted'>;

const FUTURE_MS = 24 * 3_600_000;

/**
 * The stored lists are read from the keeper and altered only by handing it a description of the
 * change. What open tabs have shown stays in memory here, keyed by tab ID, and enters the stored
 * list when the tab closes. A closed tab then exists twice: cleaned in the keeper, and with its
 * full addresses in this window. The entry's ID joins the two again.
 */
export class BrowsingHistoryStore {
  readonly #keeper: HistoryKeeper;
  readonly #now: () => number;
  readonly #places: TabPlaces | null;
  readonly #listeners = new Set<() => void>();
  /** The history of each open tab, stored only when the tab closes. */
  readonly #tabNavigation = new Map<string, ClosedTabNavigation>();
  /** Closed tabs with their full addresses, for this window only. The stored addresses contain no secrets. */
  readonly #closedWhole = new Map<string, { url: string; navigation: ClosedTabNavigation }>();

  /** `places`: how far the last run's tabs were scrolled. */
  constructor(storage: PageStorage | null, now: () => number = Date.now, places: TabPlaces | null = null) {
    this.#places = places;
    this.#keeper = new HistoryKeeper(storage, now, () => this.#tellListeners());
    this.#now = now;
  }

  read(): HistoryStoreData {
    return this.#keeper.read();
  }

  /** Reports changes from all of the identity's windows. */
  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  // Visits

  recordNavigation(page: { url: string; title?: string }): HistoryEntry | null {
    // Compared after cleaning, so addresses that differ only in dropped parts count as one page.
    const url = historySafeUrl(page.url);
    if (!url) return null;
    const now = this.#now();
    const old = this.read().history.find((entry) => entry.url === url);
    // A known page keeps its ID. Without a new title it keeps the old one too, whereas an empty
    // title replaces it.
    const entry = {
      id: old?.id ?? newId('h', now),
      url,
      title: cleanTitle(page.title ?? old?.title ?? ''),
      lastVisitedAt: now,
      visitCount: (old?.visitCount ?? 0) + 1,
    };
    this.#keeper.change({ visit: entry });
    return entry;
  }

  updateTitle(rawUrl: string, rawTitle: string): void {
    const url = historySafeUrl(rawUrl);
    const title = cleanTitle(rawTitle);
    const entry = url && this.read().history.find((other) => other.url === url);
    // Time and count stay, since a new title isn't a visit. An unchanged title never reaches the
    // keeper.
    if (entry && entry.title !== title) this.#keeper.change({ visit: { ...entry, title } });
  }

  search(query = '', limit = 100): HistoryEntry[] {
    const { history } = this.read();
    if (!query.trim()) return history.slice(0, limit);
    return [...indexOf(history).matches(query).take(limit)].map(({ page }) => page);
  }

  remove(id: string): void {
    this.#forget(this.read().history.filter((entry) => entry.id === id));
  }

  /** Removes the visits between two times, both included. Returns what was removed; `importMany` restores it. */
  removeRange(from: number, to: number): HistoryEntry[] {
    return this.#forget(
      this.read().history.filter(({ lastVisitedAt }) => lastVisitedAt >= from && lastVisitedAt <= to),
    );
  }

  /** Returns what was removed, like `removeRange`. */
  clearHistory(): HistoryEntry[] {
    return this.#forget(this.read().history);
  }

  importMany(candidates: HistoryImportEntry[]): ImportCounts {
    const { history } = this.read();
    const now = this.#now();
    const known = new Set(history.map(({ url }) => url));
    // An import only fills free places: with 9999 known pages and a limit of 10,000, one candidate
    // fits.
    const room = Math.max(0, HISTORY_LIMIT - history.length);
    const added: HistoryEntry[] = [];
    let duplicates = 0;
    // Candidates over the limit aren't looked at but count as rejected: with 12,000 candidates,
    // this starts at 2000.
    let rejected = Math.max(0, candidates.length - HISTORY_LIMIT);
    for (const candidate of candidates.slice(0, HISTORY_LIMIT)) {
      const url = historySafeUrl(candidate.url);
      const lastVisitedAt = Math.floor(candidate.lastVisitedAt);
      // A time of NaN fails both comparisons, so such a candidate is rejected.
      const isPlausible = lastVisitedAt >= now - HISTORY_RETENTION_MS && lastVisitedAt <= now + FUTURE_MS;
      // Checked before the room, so a known address counts as a duplicate even when the history is
      // full. With an implausible time it is rejected instead.
      if (url && isPlausible && known.has(url)) duplicates++;
      else if (!url || !isPlausible || added.length >= room) rejected++;
      else {
        // Makes a repeat within the same import a duplicate as well.
        known.add(url);
        // A whole number from 1 to 1,000,000: 0 and NaN become 1, and 2.9 becomes 2.
        const visitCount = Math.min(1_000_000, Math.max(1, Math.floor(candidate.visitCount) || 1));
        added.push({
          id: newId('hi', lastVisitedAt),
          url,
          title: cleanTitle(candidate.title),
          lastVisitedAt,
          visitCount,
        });
      }
    }
    if (added.length > 0) this.#keeper.change({ imported: added });
    return { added: added.length, addedIds: added.map(({ id }) => id), duplicates, rejected };
  }

  rollbackImport(ids: string[]): void {
    const undone = new Set(ids.slice(0, HISTORY_LIMIT));
    this.#forget(this.read().history.filter(({ id }) => undone.has(id)));
  }

  // Closed tabs

  recordClosedTab(tab: ClosedTab): RecentlyClosedEntry | null {
    return this.recordClosedTabs([tab])[0] ?? null;
  }

  /** Remembers closed tabs. Null for a tab that isn't worth remembering. */
  recordClosedTabs(tabs: ClosedTab[]): (RecentlyClosedEntry | null)[] {
    const closedAt = this.#now();
    const entries = tabs.map((tab) => this.#closedEntry(tab, closedAt));
    // The last tab in the list counts as closed last, so it goes first. If there are too many, the
    // first ones in the list are left out.
    const newest = entries
      .filter((entry) => entry !== null)
      .reverse()
      .slice(0, CLOSED_LIMIT);
    if (newest.length > 0) this.#keeper.change({ closed: newest });
    return entries.map((entry) => entry && this.#whole(entry));
  }

  /**
   * Makes the cleaned entry to store and moves the tab's history out of the open tabs, so it must
   * run just once for each closed tab: a second run would find only the address.
   */
  #closedEntry(
    { id, url: address, title, favicon, group, posted }: ClosedTab,
    closedAt: number,
  ): RecentlyClosedEntry | null {
    const url = closedSafeUrl(address);
    if (!url) return null;
    // A tab that reported no navigation has its address as its whole history.
    const way = this.#tabNavigation.get(id) ?? { entries: [address], index: 0 };
    const navigation = normalizeClosedNavigation(way);
    this.#tabNavigation.delete(id);
    const entry = {
      id: newId('c', closedAt),
      url,
      title: cleanTitle(title),
      favicon,
      group,
      closedAt,
      ...(navigation && { navigation }),
      ...(posted && { posted }),
    };
    this.#closedWhole.set(entry.id, { url: address, navigation: way });
    // A map lists its keys in the order they were added, so the oldest go first.
    for (const old of this.#closedWhole.keys()) {
      if (this.#closedWhole.size <= CLOSED_LIMIT) break;
      this.#closedWhole.delete(old);
    }
    return entry;
  }

  /**
   * Puts the full addresses over the stored ones. An entry from another window or an earlier run
   * has none here and stays as it is.
   */
  #whole = (entry: RecentlyClosedEntry): RecentlyClosedEntry => ({ ...entry, ...this.#closedWhole.get(entry.id) });

  recentlyClosed(limit = CLOSED_LIMIT): RecentlyClosedEntry[] {
    // A negative limit would otherwise cut from the end of the list.
    return this.read().recentlyClosed.slice(0, Math.max(0, limit));
  }

  popRecentlyClosed(): RecentlyClosedEntry | null {
    const newest = this.read().recentlyClosed[0];
    return newest ? this.takeRecentlyClosed(newest.id) : null;
  }

  takeRecentlyClosed(id: string): RecentlyClosedEntry | null {
    const entry = this.read().recentlyClosed.find((closed) => closed.id === id);
    if (entry) this.#keeper.change({ reopened: id });
    return entry ? this.#whole(entry) : null;
  }

  clearRecentlyClosed(): void {
    this.#forget(this.read().recentlyClosed);
  }

  // The navigation history of each open tab. A sample counts only while the tab still shows its page.

  recordTabNavigation(tabId: string, past: Past): void {
    this.#tabNavigation.set(tabId, navigated(this.#tabNavigation.get(tabId), past));
  }

  recordTabScroll(tabId: string, url: string, position: unknown): void {
    const navigation = this.#current(tabId, url);
    const scroll = normalizeClosedTabScroll(position);
    if (!navigation || !scroll) return;
    this.#places?.set(tabId, url, scroll);
    const slots = navigation.scroll ?? navigation.entries.map(() => null);
    // Replaced, not altered, since others may hold the old object. The index must lie within the
    // list, or this call throws; there is one slot for each entry, null until the page is sampled.
    this.#tabNavigation.set(tabId, { ...navigation, scroll: slots.with(navigation.index, scroll) });
  }

  recordTabFormState(tabId: string, url: string, sample: unknown): void {
    const navigation = this.#current(tabId, url);
    if (!navigation) return;
    const form = normalizeClosedFormState(sample, url);
    // The old form goes first, so a sample with nothing usable clears it.
    const { form: _, ...rest } = navigation;
    this.#tabNavigation.set(tabId, form ? { ...rest, form } : rest);
  }

  tabNavigation(tabId: string): ClosedTabNavigation | undefined {
    return this.#tabNavigation.get(tabId);
  }

  /** How the tab left the page at exactly this address; null if the tab last showed another page. */
  tabPlace(
    tabId: string,
    url: string,
  ): { url: string; scroll?: ClosedTabScroll | null; form?: ClosedFormState } | null {
    // The last run's position counts only until the tab has a navigation history in this run. It
    // comes without form contents.
    const stored = this.#tabNavigation.has(tabId) ? null : this.#places?.get(tabId, url);
    if (stored) return { url, scroll: stored };
    const navigation = this.#current(tabId, url);
    return navigation && { url, scroll: navigation.scroll?.[navigation.index], form: navigation.form };
  }

  restoreTabNavigation(tabId: string, navigation: ClosedTabNavigation | undefined): void {
    if (navigation) this.#tabNavigation.set(tabId, navigation);
  }

  #current(tabId: string, url: string): ClosedTabNavigation | null {
    const navigation = this.#tabNavigation.get(tabId);
    // The full address must match, fragment included. Without navigation, undefined equals no
    // address, so the result is null.
    return navigation?.entries[navigation.index] === url ? navigation : null;
  }

  #forget<Entry extends { id: string }>(entries: Entry[]): Entry[] {
    if (entries.length > 0) this.#keeper.change({ forgotten: entries.map(({ id }) => id) });
    return entries;
  }

  #tellListeners(): void {
    // A copy, since listeners may subscribe or unsubscribe while being called. One that throws
    // doesn't keep the others from being told.
    for (const listener of [...this.#listeners]) {
      try {
        listener();
      } catch (error) {
        console.error(error);
      }
    }
  }
}

/**
 * Created at the first call, so importing this module doesn't create a store. Callers share one
 * store and with it the open tabs' history.
 */
let shared: BrowsingHistoryStore | undefined;
export const browsingHistory = (): BrowsingHistoryStore =>
  (shared ??= new BrowsingHistoryStore(historyStorage(HISTORY_STORAGE_KEY), Date.now, new TabPlaces(pageStorage())));

/**
 * Control characters go before the spaces are trimmed, so a space that follows one at the start is
 * removed too. The limit of 500 applies to what is left.
 */
const cleanTitle = (title: string) =>
  title
    .replace(/\p{Cc}/gu, '')
    .trim()
    .slice(0, 500);
/**
 * Up to seven random characters after the point, padded when there are fewer: 0.5 is 0.i in base
 * 36 and gives i000000.
 */
const newId = (kind: string, time: number) =>
  `${kind}-${time}-${Math.random().toString(36).slice(2, 9).padEnd(7, '0')}`;
