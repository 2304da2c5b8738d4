/**
 * Visited pages and closed tabs as the frame lists them: from this page's own record or, on a phone, from the lists that the app keeps
 * and sends.
 */
import { host } from '#host';
import { browsingHistory, type HistoryEntry, type RecentlyClosedEntry } from './browsing-history.ts';
import { indexOf } from './page-index.ts';

export type PastPages = {
  subscribe(listener: () => void): () => void;
  /** Visited pages, newest first. Like `closed`, returns the same list until the list changes. */
  visited(): HistoryEntry[];
  closed(): RecentlyClosedEntry[];
  search(query: string, limit: number): HistoryEntry[];
  forget(id: string): void;
  forgetClosed(): void;
};

const ownPast: PastPages = {
  subscribe: (listener) => browsingHistory().subscribe(listener),
  visited: () => browsingHistory().read().history,
  closed: () => browsingHistory().read().recentlyClosed,
  search: (query, limit) => browsingHistory().search(query, limit),
  forget: (id) => browsingHistory().remove(id),
  forgetClosed() {
    browsingHistory().clearRecentlyClosed();
    void host.desktop?.tell('forget-closed-tabs');
  },
};

const toldPast = ({ history, recentlyClosed }: NonNullable<typeof host.phone>): PastPages => ({
  subscribe(listener) {
    const stops = [history.subscribe(listener), recentlyClosed.subscribe(listener)];
    return () => {
      for (const stop of stops) stop();
    };
  },
  visited: history.all,
  closed: recentlyClosed.all,
  search: (query, limit) =>
    query.trim()
      ? [...indexOf(history.all()).matches(query).take(limit)].map(({ page }) => page)
      : history.all().slice(0, limit),
  forget: history.remove,
  forgetClosed: recentlyClosed.clear,
});

export const pastPages: PastPages = host.phone ? toldPast(host.phone) : ownPast;
