/** What the icons of tabs and apps tell about their pages: a failed one, one that asks something, and one that plays. */
import { host } from '#host';
import type { MediaEntry } from '../../shared/bridge/media.ts';
import { type ContentId, tabIdForWebContents } from './refs.ts';

export type DockFailure = 'network' | 'renderer';
export type DockMedia = { state: 'playing' | 'paused'; webContentsId?: number };
/** Replaced with a new record after each change. */
export type DockStatus = {
  revision: number;
  failures: ReadonlyMap<string, DockFailure>;
  /** Tabs whose page waits for an answer. */
  questions: ReadonlySet<string>;
  media: ReadonlyMap<string, DockMedia>;
};

/**
 * Change it through publish, which replaces the record whole. A map or set altered in place would
 * leave the snapshot's identity and revision as they were.
 */
let status: DockStatus = { revision: 0, failures: new Map(), questions: new Set(), media: new Map() };
/**
 * Kept outside the snapshot, as no listener draws them. They are set and removed together with the
 * failure of the same tab.
 */
const recoveries = new Map<string, () => void>();
const listeners = new Set<() => void>();

export const dockStatusSnapshot = (): DockStatus => status;

export function subscribeDockStatus(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/**
 * A new callback for the same failure also counts as a change, so a caller that creates one on
 * every call notifies all listeners every time.
 */
export function setDockFailure(tabId: string, failure: DockFailure, recover: () => void): void {
  if (status.failures.get(tabId) === failure && recoveries.get(tabId) === recover) return;
  recoveries.set(tabId, recover);
  publish({ failures: new Map(status.failures).set(tabId, failure) });
}

export function clearDockFailure(tabId: string): void {
  if (!status.failures.has(tabId)) return;
  recoveries.delete(tabId);
  publish({ failures: only(status.failures, (id) => id !== tabId) });
}

export function setDockQuestion(tabId: string, isAsking: boolean): void {
  if (status.questions.has(tabId) === isAsking) return;
  const questions = new Set(status.questions);
  if (isAsking) questions.add(tabId);
  else questions.delete(tabId);
  publish({ questions });
}

/**
 * Calling this does not clear the failure. It stays until clearDockFailure runs or the tab is
 * pruned.
 */
export function recoverDockTab(tabId: string): void {
  recoveries.get(tabId)?.();
}

export function pruneDockStatuses(liveTabIds: Iterable<string>): void {
  const live = new Set(liveTabIds);
  for (const id of [...recoveries.keys()]) if (!live.has(id)) recoveries.delete(id);
  const failures = only(status.failures, (id) => live.has(id));
  const media = only(status.media, (id) => live.has(id));
  const questions = status.questions.intersection(live);
  // Pruning can only remove entries, so equal sizes mean equal contents. One publish covers all
  // three, so listeners run once.
  if (failures.size < status.failures.size || questions.size < status.questions.size || media.size < status.media.size)
    publish({ failures, questions, media });
}

/**
 * The entries are the complete list: a tab without an entry loses its media state. If two entries
 * belong to one tab, the later one wins.
 */
export function setDockMedia(entries: MediaEntry[], contentIds: ContentId[]): void {
  const media = new Map<string, DockMedia>();
  for (const { webContentsId, state } of entries) {
    const tabId = tabIdForWebContents(contentIds, webContentsId);
    if (tabId) media.set(tabId, { state, webContentsId });
  }
  publishMedia(media);
}

/** Data from the phone's host is validated, since it comes from outside. */
export function setMobileDockMedia(entries: unknown): void {
  if (!Array.isArray(entries)) return;
  const media = new Map<string, DockMedia>();
  for (const entry of entries.slice(0, 64)) {
    // A null entry would throw when destructured, so it becomes an empty object and fails the
    // check below.
    const { tabId, state } = (entry ?? {}) as { tabId?: unknown; state?: unknown };
    if (typeof tabId === 'string' && tabId && (state === 'playing' || state === 'paused'))
      media.set(tabId.slice(0, 200), { state });
  }
  publishMedia(media);
}

export function toggleDockMedia(tabId: string): void {
  const webContentsId = status.media.get(tabId)?.webContentsId;
  // Entries from the phone carry no webContentsId, so the tab's id is sent in its place.
  host.tell('media-control', { ...(webContentsId ? { webContentsId } : { tabId }), action: 'toggle' });
}

function publishMedia(media: Map<string, DockMedia>): void {
  // The sizes must be compared too. If a and b were playing and now only a is, each new entry
  // still matches, and b's end would be missed.
  const same =
    media.size === status.media.size &&
    [...media].every(
      ([id, { state, webContentsId }]) =>
        status.media.get(id)?.state === state && status.media.get(id)?.webContentsId === webContentsId,
    );
  if (!same) publish({ media });
}

function publish(change: Partial<DockStatus>): void {
  // The new record is in place before listeners run, since they read it through
  // dockStatusSnapshot. They are copied first, so that one subscribing during the loop is not
  // called in the same round.
  status = { ...status, ...change, revision: status.revision + 1 };
  for (const listener of [...listeners]) listener();
}

function only<T>(map: ReadonlyMap<string, T>, keep: (id: string) => boolean): Map<string, T> {
  return new Map([...map].filter(([id]) => keep(id)));
}
