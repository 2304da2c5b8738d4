/** Windows closed lately: which tabs each showed, never their pages, since the tabs live on in the identity's dock. */
import type { ClosedWindow, WindowViewState } from '../../shared/records.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { resolveWindowViewState, sanitizeTabIds, sanitizeWindowViewState } from '../shell/index.ts';

const MAX_ENTRIES = 25;
const MAX_AGE_MS = 30 * 24 * 3600 * 1000;

/**
 * Keeps no copy in memory: `record`, `take` and `remove` read the whole list and write it back, so
 * entries that `list` leaves out also vanish from the file with the next write.
 */
export class RecentlyClosedWindowStore {
  readonly #file: string;
  readonly #now: () => number;

  constructor(file: string, now: () => number = Date.now) {
    this.#file = file;
    this.#now = now;
  }

  /** Newest first. */
  list(): ClosedWindow[] {
    // Another version, or `windows` that is no array, gives null and so an empty list.
    const stored = readJson(this.#file, (value) => {
      const { version, windows } = value as { version?: unknown; windows?: unknown };
      return version === 1 && Array.isArray(windows) ? (windows as unknown[]) : null;
    });
    const now = this.#now();
    // Filtering comes before the cut, so invalid or expired entries don't use up any of the 25
    // places. An entry exactly 30 days old still counts.
    return (stored ?? [])
      .map(validEntry)
      .filter((entry) => entry !== null && now - entry.closedAt <= MAX_AGE_MS)
      .slice(0, MAX_ENTRIES) as ClosedWindow[];
  }

  save(windows: ClosedWindow[]): void {
    writeJsonAtomic(this.#file, { version: 1, windows: windows.slice(0, MAX_ENTRIES) });
  }

  record(
    value: { tabIds: unknown; view: unknown },
    privacy: { private?: boolean; guest?: boolean } = {},
  ): ClosedWindow | null {
    const tabIds = sanitizeTabIds(value.tabIds);
    if (privacy.private || privacy.guest || tabIds.length === 0) return null;
    const closedAt = this.#now();
    // The random part tells apart windows that close in the same millisecond.
    const id = `w-${closedAt}-${Math.random().toString(36).slice(2, 9)}`;
    const entry = { id, tabIds, view: sanitizeWindowViewState(value.view), closedAt };
    // Putting the new entry in front keeps the order without sorting. With 25 stored, `save` drops
    // the oldest.
    this.save([entry, ...this.list()]);
    return entry;
  }

  /** Removes and returns an entry: the one with this id, or the newest. */
  take(id?: string): ClosedWindow | null {
    const entries = this.list();
    const entry = id === undefined ? entries[0] : entries.find((other) => other.id === id);
    if (!entry) return null;
    // Comparing objects works because `entry` comes from this same array; another `list` call
    // would build new ones.
    this.save(entries.filter((other) => other !== entry));
    return entry;
  }

  remove(id: string): void {
    this.save(this.list().filter((entry) => entry.id !== id));
  }

  clear(): void {
    this.save([]);
  }
}

/** What a reopened window shows, given the tabs that the dock still has. */
export function resolveClosedWindow(
  entry: ClosedWindow,
  dockTabIds: string[],
): { view: WindowViewState; visibleTabIds: string[]; missingTabs: number } {
  const visibleTabIds = entry.tabIds.filter((id) => dockTabIds.includes(id));
  // With tabs a, b, c and a dock of b, d, only b is visible and two are missing. If the dock has
  // just d, three are missing and the view is resolved against d.
  const view = resolveWindowViewState(entry.view, visibleTabIds.length > 0 ? visibleTabIds : dockTabIds);
  return { view, visibleTabIds, missingTabs: entry.tabIds.length - visibleTabIds.length };
}

function validEntry(value: unknown): ClosedWindow | null {
  const { id, tabIds, view, closedAt } = (value ?? {}) as Record<string, unknown>;
  const tabs = sanitizeTabIds(tabIds);
  // `Number.isFinite` is false for strings too, which justifies the cast below.
  if (typeof id !== 'string' || !Number.isFinite(closedAt) || tabs.length === 0) return null;
  return { id: id.slice(0, 200), tabIds: tabs, view: sanitizeWindowViewState(view), closedAt: closedAt as number };
}
