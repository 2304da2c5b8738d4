/** The stored record of visited pages and recently closed tabs: how it is read, what it keeps, and how changes go into it. */
import { host } from '#host';
import { type ClosedTabNavigation, normalizeClosedNavigation } from './closed-navigation.ts';

export type HistoryEntry = { id: string; url: string; title: string; lastVisitedAt: number; visitCount: number };
export type RecentlyClosedEntry = {
  id: string;
  url: string;
  title: string;
  favicon?: string;
  group: string | null;
  closedAt: number;
  navigation?: ClosedTabNavigation;
  posted?: true;
};
export type HistoryStoreData = { version: 1; history: HistoryEntry[]; recentlyClosed: RecentlyClosedEntry[] };

/**
 * A change to the history. Applying one twice, or after a newer one, is harmless, so windows can forward and keep changes as they arrive.
 */
export type HistoryChange = {
  at: number;
  /** A visit, or a new title for a visited page. */
  visit?: HistoryEntry;
  imported?: HistoryEntry[];
  /** Closed tabs, newest first. */
  closed?: RecentlyClosedEntry[];
  /** The ID of a closed tab that was reopened. */
  reopened?: string;
  /** IDs of entries in either list that the user wants forgotten: they must not remain on disk either. */
  forgotten?: string[];
};

const DAY_MS = 24 * 3_600_000;
export const HISTORY_RETENTION_MS = 90 * DAY_MS;
export const HISTORY_LIMIT = 10_000;
const ENTRY_SIZE = 120;
const CLOSED_RETENTION_MS = 30 * DAY_MS;
export const CLOSED_LIMIT = 50;

export function parseHistory(text: string | null): HistoryStoreData {
  const value = parseJson(text) as { version?: unknown; history?: unknown; recentlyClosed?: unknown } | null;
  if (value?.version !== 1) return { version: 1, history: [], recentlyClosed: [] };
  const list = (items: unknown): any[] => (Array.isArray(items) ? items : []);
  return {
    version: 1,
    history: list(value.history).filter(isVisit),
    recentlyClosed: list(value.recentlyClosed).filter(isClosedTab),
  };
}

export function parseChanges(text: string | null): HistoryChange[] {
  const value = parseJson(text);
  return (Array.isArray(value) ? value : []).filter(
    (change) =>
      typeof change?.at === 'number' &&
      (change.visit === undefined || isVisit(change.visit)) &&
      [change.imported ?? [], change.closed ?? [], change.forgotten ?? []].every(Array.isArray) &&
      (change.imported ?? []).every(isVisit) &&
      (change.closed ?? []).every(isClosedTab),
  );
}

export function withChanges(data: HistoryStoreData, changes: HistoryChange[]): HistoryStoreData {
  let visits: HistoryEntry[] = [];
  const settle = () => {
    const history = withVisits(data.history, visits);
    visits = [];
    return { ...data, history };
  };
  for (const change of changes) {
    if (change.visit) visits.push(change.visit);
    else data = withOther(settle(), change);
  }
  return settle();
}

function withOther(
  { history, recentlyClosed }: HistoryStoreData,
  { imported, closed, reopened, forgotten }: HistoryChange,
): HistoryStoreData {
  if (imported) {
    const known = new Set(history.map(({ url }) => url));
    history = [...imported.filter(({ url }) => !known.has(url)), ...history].sort(
      (a, b) => b.lastVisitedAt - a.lastVisitedAt,
    );
  }
  if (closed) {
    const known = new Set(recentlyClosed.map(({ id }) => id));
    recentlyClosed = [...closed.filter(({ id }) => !known.has(id)), ...recentlyClosed];
  }
  if (reopened) recentlyClosed = recentlyClosed.filter(({ id }) => id !== reopened);
  if (forgotten) {
    const ids = new Set(forgotten);
    const stays = ({ id }: { id: string }) => !ids.has(id);
    history = staying(history, stays);
    recentlyClosed = staying(recentlyClosed, stays);
  }
  return { version: 1, history, recentlyClosed };
}

export function pruneHistory({ history, recentlyClosed }: HistoryStoreData, now: number): HistoryStoreData {
  return {
    version: 1,
    history: staying(history, (entry) => now - entry.lastVisitedAt <= HISTORY_RETENTION_MS, HISTORY_LIMIT),
    recentlyClosed: staying(recentlyClosed, (entry) => now - entry.closedAt <= CLOSED_RETENTION_MS, CLOSED_LIMIT),
  };
}

/** Adds visits to the history. The thousands of old entries are scanned only once, no matter how many visits are new. */
function withVisits(history: HistoryEntry[], visits: HistoryEntry[]): HistoryEntry[] {
  if (visits.length === 0) return history;
  const latest = new Map<string, HistoryEntry>(); // the last visited page is at the end
  for (const visit of visits) {
    const age = ageBetween(visit, latest.get(visit.url));
    if (age > 0) latest.delete(visit.url);
    if (age >= 0) latest.set(visit.url, visit);
  }
  const others: HistoryEntry[] = [];
  for (const old of history) {
    const visit = latest.get(old.url);
    const age = visit ? ageBetween(visit, old) : -1; // if negative, another window has visited the page later
    if (age <= 0) {
      others.push(age === 0 ? visit! : old);
      latest.delete(old.url);
    }
  }
  return latest.size > 0 ? withRoom([...[...latest.values()].reverse(), ...others]) : others;
}

/** Which of two visits to a page is newer. The visit count decides, since clocks go back and imported visits can be in the future. */
const ageBetween = (visit: HistoryEntry, old?: HistoryEntry): number =>
  old ? visit.visitCount - old.visitCount || visit.lastVisitedAt - old.lastVisitedAt : 1;

/** Removes visits if there is no room, oldest first. A site that has created many addresses loses its own, not those of others. */
function withRoom(history: HistoryEntry[]): HistoryEntry[] {
  const sizeOf = ({ url, title }: HistoryEntry) => url.length + title.length + ENTRY_SIZE;
  let size = history.reduce((sum, entry) => sum + sizeOf(entry), 0);
  let count = history.length;
  const isFull = () => count > HISTORY_LIMIT || size > host.historySize;
  if (!isFull()) return history;

  const site = `${new URL(history[0]!.url).origin}/`;
  const own = history.filter(({ url }) => url.startsWith(site));
  const gone = new Set<HistoryEntry>();
  for (let oldest = count - 1; isFull(); count--) {
    while (gone.has(history[oldest]!)) oldest--;
    const entry = own.length > count / 10 ? own.at(-1)! : history[oldest]!;
    if (entry === own.at(-1)) own.pop();
    gone.add(entry);
    size -= sizeOf(entry);
  }
  return history.filter((entry) => !gone.has(entry));
}

/** The entries that stay. If all of them do, this is the same list, so that what was derived from it, such as an index, remains valid. */
function staying<Entry>(list: Entry[], stays: (entry: Entry) => boolean, limit = Infinity): Entry[] {
  return list.length <= limit && list.every(stays) ? list : list.filter(stays).slice(0, limit);
}

function parseJson(text: string | null): any {
  try {
    return JSON.parse(text ?? 'null');
  } catch {
    return null;
  }
}

const hasPage = (entry: any) =>
  typeof entry?.id === 'string' && typeof entry.url === 'string' && typeof entry.title === 'string';
const isVisit = (entry: any) =>
  hasPage(entry) && typeof entry.lastVisitedAt === 'number' && typeof entry.visitCount === 'number';
const isClosedTab = (entry: any) =>
  hasPage(entry) &&
  (entry.group === null || typeof entry.group === 'string') &&
  typeof entry.closedAt === 'number' &&
  (entry.navigation === undefined || normalizeClosedNavigation(entry.navigation) !== null);
