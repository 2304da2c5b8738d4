/** The lists that the phone's app keeps and sends as a whole after each change. To remove something from them, the frame asks the app. */
import { bookmarkSafeUrl, historySafeUrl } from '../../../shared/history-url.ts';
import { tell } from '../vantle.ts';

type Page = { id: string; url: string; title: string };
export type PhoneVisit = Page & { lastVisitedAt: number; visitCount: number };
export type PhoneClosedTab = Page & { closedAt: number; group: null };
type PhoneBookmark = Page & { createdAt: number };

const DAY_MS = 24 * 3_600_000;

/**
 * `most` caps how many entries are kept, `days` is the greatest age, and `time` names the field
 * that holds an entry's time, which is also the field the age is measured by.
 */
type Rules<Entry extends Page> = {
  most: number;
  days: number;
  time: keyof Entry & string;
  safeUrl(raw: string): string | null;
  /** Reads what an entry contains besides its page; null rejects the entry. */
  rest?(item: Record<string, unknown>): Omit<Entry, keyof Page> | null;
};

function pushedList<Entry extends Page>({ most, days, time, safeUrl, rest }: Rules<Entry>) {
  let entries: Entry[] = [];
  const listeners = new Set<() => void>();

  // Turns one raw item into an entry, or null if any part is unusable. Nothing is repaired except
  // the title and an overlong id, so one bad item costs only itself and not the whole list.
  const read = (item: unknown, oldest: number): Entry | null => {
    const record = (item ?? {}) as Record<string, unknown>;
    const { id, url: raw, title, [time]: at } = record;
    if (typeof id !== 'string' || !id || typeof raw !== 'string' || typeof title !== 'string') return null;
    // A time exactly at the limit still passes. With 90 days, an entry from 91 days before `now`
    // is dropped.
    if (typeof at !== 'number' || !Number.isFinite(at) || at < oldest) return null;
    const [url, more] = [safeUrl(raw), rest ? rest(record) : {}];
    if (!url || !more) return null;
    return { id: id.slice(0, 200), url, title: cleanTitle(title), [time]: at, ...more } as unknown as Entry;
  };
  return {
    replace(value: unknown, now = Date.now()): void {
      // Anything but an array leaves the old list in place and tells no listener. An empty array
      // does clear the list.
      if (!Array.isArray(value)) return;
      const found = new Map<string, Entry>();
      for (const item of value) {
        // The limit counts accepted entries, not items received. Rejected items and repeated
        // addresses take no place, and what comes first in the app's order wins.
        if (found.size === most) break;
        const entry = read(item, now - days * DAY_MS);
        // Addresses are compared as `safeUrl` returned them, and the first entry for an address is
        // kept.
        if (entry && !found.has(entry.url)) found.set(entry.url, entry);
      }
      // The new array is in place before the listeners run, so they can read it with `all`. They
      // are called from a copy, so a listener added meanwhile waits for the next change.
      entries = [...found.values()];
      for (const listener of [...listeners]) listener();
    },
    /** Returns the same list until the app sends another one. */
    all: (): Entry[] => entries,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

const cleanTitle = (title: string) =>
  title
    .replace(/\p{Cc}/gu, '')
    .trim()
    .slice(0, 500);

const visits = pushedList<PhoneVisit>({
  most: 1000,
  days: 90,
  time: 'lastVisitedAt',
  safeUrl: historySafeUrl,
  // A count of 3.7 becomes 3, and 0.5 rejects the visit.
  rest: ({ lastVisitedAt, visitCount }) =>
    typeof visitCount === 'number' && Number.isFinite(visitCount) && visitCount >= 1
      ? { lastVisitedAt: lastVisitedAt as number, visitCount: Math.min(1_000_000, Math.floor(visitCount)) }
      : null,
});
const closedTabs = pushedList<PhoneClosedTab>({
  most: 50,
  days: 30,
  time: 'closedAt',
  safeUrl: historySafeUrl,
  rest: ({ closedAt }) => ({ closedAt: closedAt as number, group: null }),
});
/**
 * Infinite days put the age limit at minus infinity, so no bookmark is too old. `createdAt` is
 * copied by way of `time`, which is why `rest` isn't needed.
 */
const bookmarks = pushedList<PhoneBookmark>({
  most: 500,
  days: Number.POSITIVE_INFINITY,
  time: 'createdAt',
  safeUrl: bookmarkSafeUrl,
});

export const replaceMobileHistory = visits.replace;
export const replaceMobileRecentlyClosed = closedTabs.replace;
export const replaceMobileBookmarks = bookmarks.replace;

export const mobileHistory = {
  subscribe: visits.subscribe,
  all: visits.all,
  // An empty id sends nothing. The list here stays unchanged until the app sends its new one.
  remove: (id: string) => void (id && tell('mobile-history-remove', { id })),
  clear: () => void tell('mobile-history-clear'),
};

export const mobileRecentlyClosed = {
  subscribe: closedTabs.subscribe,
  all: closedTabs.all,
  reopen: (id: string) => void (id && tell('mobile-recently-closed-reopen', { id })),
  remove: (id: string) => void (id && tell('mobile-recently-closed-remove', { id })),
  clear: () => void tell('mobile-recently-closed-clear'),
};
