/** Visited pages and recently closed tabs of this identity, in one stored record that all its windows read and write. */
import { historySafeUrl } from '../../shared/history-url.ts';
import type { ChromeTab } from '../../shared/records.ts';
import {
  type ClosedTabNavigation, navigated, normalizeClosedFormState, normalizeClosedNavigation, normalizeClosedTabScroll,
} from './closed-navigation.ts';
import { type PageStorage, pageStorage } from './storage.ts';

export type HistoryEntry = { id: string; url: string; title: string; lastVisitedAt: number; visitCount: number };
export type RecentlyClosedEntry = {
  id: string; url: string; title: string; favicon?: string; group: string | null; closedAt: number; navigation?: ClosedTabNavigation;
};
export type HistoryImportEntry = { url: string; title: string; lastVisitedAt: number; visitCount: number };
export type ImportCounts = { added: number; addedIds: string[]; duplicates: number; rejected: number };
type ClosedTab = Pick<ChromeTab, 'id' | 'url' | 'title' | 'favicon' | 'group'>;
type HistoryStoreData = { version: 1; history: HistoryEntry[]; recentlyClosed: RecentlyClosedEntry[] };

export const HISTORY_STORAGE_KEY = 'quib-browser-history-v1';
const DAY_MS = 24 * 3_600_000;
const HISTORY_RETENTION_MS = 90 * DAY_MS;
const HISTORY_LIMIT = 10_000;
const CLOSED_RETENTION_MS = 30 * DAY_MS;
const CLOSED_LIMIT = 50;

const empty: HistoryStoreData = { version: 1, history: [], recentlyClosed: [] };

export class BrowsingHistoryStore {
  readonly #storage: PageStorage | null;
  readonly #now: () => number;
  readonly #listeners = new Set<() => void>();
  /** Where each open tab has been; reaches storage only when the tab closes. */
  readonly #tabNavigation = new Map<string, ClosedTabNavigation>();
  /** The record is large and mostly unchanged since the last look, so it is parsed once per text. */
  #parsed: { text: string | null; data: HistoryStoreData } = { text: null, data: empty };

  constructor(storage: PageStorage | null, now: () => number = Date.now) {
    this.#storage = storage;
    this.#now = now;
    storage?.onChange((key) => {
      if (key === HISTORY_STORAGE_KEY) this.#tellListeners();
    });
  }

  read(): HistoryStoreData {
    let text: string | null = null;
    try {
      text = this.#storage?.getItem(HISTORY_STORAGE_KEY) ?? null;
    } catch {}
    if (text !== this.#parsed.text) this.#parsed = { text, data: parse(text) };
    return (this.#parsed.data = this.#prune(this.#parsed.data));
  }

  /** A record that finds no room is not stored; the old one stays. */
  write(data: HistoryStoreData): void {
    if (!this.#storage) return;
    const kept = this.#prune(data);
    const text = JSON.stringify(kept);
    try {
      this.#storage.setItem(HISTORY_STORAGE_KEY, text);
    } catch {
      return;
    }
    this.#parsed = { text, data: kept };
    this.#tellListeners();
  }

  /** Hears changes from this window and from the identity's others. */
  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  // Visits

  recordNavigation(page: { url: string; title?: string }): HistoryEntry | null {
    const url = historySafeUrl(page.url);
    if (!url) return null;
    const data = this.read();
    const now = this.#now();
    const old = data.history.find((entry) => entry.url === url);
    const entry = {
      id: old?.id ?? newId('h', now), url, title: cleanTitle(page.title ?? old?.title ?? ''), lastVisitedAt: now,
      visitCount: (old?.visitCount ?? 0) + 1,
    };
    this.write({ ...data, history: [entry, ...data.history.filter((other) => other !== old)] });
    return entry;
  }

  updateTitle(rawUrl: string, rawTitle: string): void {
    const url = historySafeUrl(rawUrl);
    const title = cleanTitle(rawTitle);
    const data = this.read();
    const index = url ? data.history.findIndex((entry) => entry.url === url) : -1;
    const entry = data.history[index];
    if (entry && entry.title !== title) this.write({ ...data, history: data.history.with(index, { ...entry, title }) });
  }

  search(query = '', limit = 100): HistoryEntry[] {
    const wanted = query.trim().toLowerCase();
    const found: HistoryEntry[] = [];
    for (const entry of this.read().history) {
      if (found.length >= limit) break;
      if (!wanted || entry.title.toLowerCase().includes(wanted) || entry.url.toLowerCase().includes(wanted)) found.push(entry);
    }
    return found;
  }

  remove(id: string): void {
    this.#keep((entry) => entry.id !== id);
  }

  /** Both ends included. */
  removeRange(from: number, to: number): void {
    this.#keep(({ lastVisitedAt }) => lastVisitedAt < from || lastVisitedAt > to);
  }

  clearHistory(): void {
    this.#keep(() => false);
  }

  importMany(candidates: HistoryImportEntry[]): ImportCounts {
    const data = this.read();
    const now = this.#now();
    const known = new Set(data.history.map(({ url }) => url));
    const room = Math.max(0, HISTORY_LIMIT - data.history.length);
    const added: HistoryEntry[] = [];
    let duplicates = 0;
    let rejected = Math.max(0, candidates.length - HISTORY_LIMIT);
    for (const candidate of candidates.slice(0, HISTORY_LIMIT)) {
      const url = historySafeUrl(candidate.url);
      const lastVisitedAt = Math.floor(candidate.lastVisitedAt);
      const isPlausible = lastVisitedAt >= now - HISTORY_RETENTION_MS && lastVisitedAt <= now + DAY_MS;
      if (url && isPlausible && known.has(url)) duplicates++;
      else if (!url || !isPlausible || added.length >= room) rejected++;
      else {
        known.add(url);
        const visitCount = Math.min(1_000_000, Math.max(1, Math.floor(candidate.visitCount) || 1));
        added.push({ id: newId('hi', lastVisitedAt), url, title: cleanTitle(candidate.title), lastVisitedAt, visitCount });
      }
    }
    if (added.length > 0) {
      this.write({ ...data, history: [...added, ...data.history].sort((a, b) => b.lastVisitedAt - a.lastVisitedAt) });
    }
    return { added: added.length, addedIds: added.map(({ id }) => id), duplicates, rejected };
  }

  rollbackImport(ids: string[]): void {
    const undone = new Set(ids.slice(0, HISTORY_LIMIT));
    if (this.read().history.some(({ id }) => undone.has(id))) this.#keep(({ id }) => !undone.has(id));
  }

  // Closed tabs

  recordClosedTab(tab: ClosedTab): RecentlyClosedEntry | null {
    return this.recordClosedTabs([tab])[0] ?? null;
  }

  /** Null for a tab that is not worth remembering. All at once, since each write carries the whole record. */
  recordClosedTabs(tabs: ClosedTab[]): (RecentlyClosedEntry | null)[] {
    const closedAt = this.#now();
    const entries = tabs.map((tab) => this.#closedEntry(tab, closedAt));
    const newest = entries.filter((entry) => entry !== null).reverse();
    const data = this.read();
    if (newest.length > 0) this.write({ ...data, recentlyClosed: [...newest, ...data.recentlyClosed] });
    return entries;
  }

  #closedEntry({ id, url: address, title, favicon, group }: ClosedTab, closedAt: number): RecentlyClosedEntry | null {
    const url = historySafeUrl(address);
    if (!url) return null;
    const navigation = normalizeClosedNavigation(this.#tabNavigation.get(id) ?? { entries: [url], index: 0 });
    this.#tabNavigation.delete(id);
    return { id: newId('c', closedAt), url, title: cleanTitle(title), favicon, group, closedAt, ...(navigation && { navigation }) };
  }

  recentlyClosed(limit = CLOSED_LIMIT): RecentlyClosedEntry[] {
    return this.read().recentlyClosed.slice(0, Math.max(0, limit));
  }

  popRecentlyClosed(): RecentlyClosedEntry | null {
    const newest = this.read().recentlyClosed[0];
    return newest ? this.takeRecentlyClosed(newest.id) : null;
  }

  takeRecentlyClosed(id: string): RecentlyClosedEntry | null {
    const data = this.read();
    const entry = data.recentlyClosed.find((closed) => closed.id === id);
    if (!entry) return null;
    this.write({ ...data, recentlyClosed: data.recentlyClosed.filter((closed) => closed !== entry) });
    return entry;
  }

  clearRecentlyClosed(): void {
    this.write({ ...this.read(), recentlyClosed: [] });
  }

  // The way of each open tab. A sample counts only while its page is still the one the tab shows.

  recordTabNavigation(tabId: string, rawUrl: string): void {
    const url = historySafeUrl(rawUrl);
    if (url) this.#tabNavigation.set(tabId, navigated(this.#tabNavigation.get(tabId), url));
  }

  recordTabScroll(tabId: string, rawUrl: string, position: unknown): void {
    const navigation = this.#current(tabId, rawUrl);
    const scroll = normalizeClosedTabScroll(position);
    if (!navigation || !scroll) return;
    const slots = navigation.scroll ?? navigation.entries.map(() => null);
    this.#tabNavigation.set(tabId, { ...navigation, scroll: slots.with(navigation.index, scroll) });
  }

  recordTabFormState(tabId: string, rawUrl: string, sample: unknown): void {
    const navigation = this.#current(tabId, rawUrl);
    if (!navigation) return;
    const shown = navigation.entries[navigation.index]!;
    const captured = (sample ?? {}) as { url?: unknown };
    const capturedAt = typeof captured.url === 'string' ? historySafeUrl(captured.url) : null;
    if (capturedAt && capturedAt !== shown) return;
    const form = normalizeClosedFormState(capturedAt ? { ...captured, url: shown } : sample, shown);
    const { form: _, ...rest } = navigation;
    this.#tabNavigation.set(tabId, form ? { ...rest, form } : rest);
  }

  tabNavigation(tabId: string): ClosedTabNavigation | undefined {
    return this.#tabNavigation.get(tabId);
  }

  restoreTabNavigation(tabId: string, value: unknown): void {
    const navigation = normalizeClosedNavigation(value);
    if (navigation) this.#tabNavigation.set(tabId, navigation);
  }

  #current(tabId: string, rawUrl: string): ClosedTabNavigation | null {
    const navigation = this.#tabNavigation.get(tabId);
    return navigation && navigation.entries[navigation.index] === historySafeUrl(rawUrl) ? navigation : null;
  }

  #keep(stays: (entry: HistoryEntry) => boolean): void {
    const data = this.read();
    this.write({ ...data, history: data.history.filter(stays) });
  }

  #prune({ history, recentlyClosed }: HistoryStoreData): HistoryStoreData {
    const now = this.#now();
    return {
      version: 1,
      history: staying(history, (entry) => now - entry.lastVisitedAt <= HISTORY_RETENTION_MS, HISTORY_LIMIT),
      recentlyClosed: staying(recentlyClosed, (entry) => now - entry.closedAt <= CLOSED_RETENTION_MS, CLOSED_LIMIT),
    };
  }

  #tellListeners(): void {
    for (const listener of [...this.#listeners]) {
      try {
        listener();
      } catch (error) {
        console.error(error);
      }
    }
  }
}

let shared: BrowsingHistoryStore | undefined;
export const browsingHistory = (): BrowsingHistoryStore => (shared ??= new BrowsingHistoryStore(pageStorage()));

function parse(text: string | null): HistoryStoreData {
  let value: any;
  try {
    value = JSON.parse(text ?? 'null');
  } catch {}
  if (value?.version !== 1) return empty;
  const list = (items: unknown): any[] => (Array.isArray(items) ? items : []);
  return {
    version: 1,
    history: list(value.history).filter((entry) =>
      hasPage(entry) && typeof entry.lastVisitedAt === 'number' && typeof entry.visitCount === 'number'),
    recentlyClosed: list(value.recentlyClosed).filter((entry) =>
      hasPage(entry) && (entry.group === null || typeof entry.group === 'string') && typeof entry.closedAt === 'number'
      && (entry.navigation === undefined || normalizeClosedNavigation(entry.navigation) !== null)),
  };
}

/** The same list while all of it stays, so that what was made for it, such as an index, still holds. */
function staying<Entry>(list: Entry[], stays: (entry: Entry) => boolean, limit: number): Entry[] {
  const kept = list.filter(stays).slice(0, limit);
  return kept.length === list.length ? list : kept;
}

const hasPage = (entry: any) => typeof entry?.id === 'string' && typeof entry.url === 'string' && typeof entry.title === 'string';
const cleanTitle = (title: string) => title.replace(/\p{Cc}/gu, '').trim().slice(0, 500);
const newId = (kind: string, time: number) => `${kind}-${time}-${Math.random().toString(36).slice(2, 9).padEnd(7, '0')}`;
