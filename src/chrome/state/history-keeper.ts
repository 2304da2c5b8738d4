/**
 * The history of an identity, held in memory by each of its windows. They tell each other about changes, and one of them, the writer,
 * saves it for all. The whole record can be several megabytes. Writing it takes long, and the engine delays storage when a site writes
 * too much. So while the record is long, a save writes only the latest changes, under a key of the window's own.
 */
import {
  type HistoryChange,
  type HistoryStoreData,
  parseChanges,
  parseHistory,
  pruneHistory,
  withChanges,
} from './history-record.ts';
import type { PageStorage } from './storage.ts';
import { whenLeaving } from './when-leaving.ts';

export const HISTORY_STORAGE_KEY = 'quib-browser-history-v1';
const CHANGES_KEY = `${HISTORY_STORAGE_KEY}.`;
const SAVE_DELAY_MS = 2000;
/** How long other windows keep a change, in case the writer ends before saving it: timers in hidden windows run once a minute. */
const KEEP_MS = 120_000;
const LONG_RECORD = 50_000;
const MOST_CHANGES = 100_000;

export class HistoryKeeper {
  readonly #storage: PageStorage | null;
  readonly #now: () => number;
  readonly #changed: () => void;
  readonly #siblings: BroadcastChannel | null;
  readonly #ownKey = CHANGES_KEY + Math.random().toString(36).slice(2);
  #data: HistoryStoreData | null = null;
  #isWriter = false;
  /**
   * Changes that may not be saved yet, oldest first. Those of a private session are never saved, and a new window of the session gets all
   * of them.
   */
  #fresh: HistoryChange[] = [];
  /** The changes stored under this window's own key. */
  #saved: HistoryChange[] = [];
  /** Keys of other windows whose changes we have taken over. */
  #adopted: string[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(storage: PageStorage | null, now: () => number, changed: () => void) {
    this.#storage = storage?.isLasting ? storage : null;
    this.#now = now;
    this.#changed = changed;
    this.#siblings = storage && new BroadcastChannel(`${storage.name}history`);
    if (!storage) return;
    this.#siblings!.onmessage = ({ data }: MessageEvent<HistoryChange | 'hello'>) => {
      if (data !== 'hello') return this.#take(data);
      for (const change of this.#fresh) this.#siblings!.postMessage(change);
    };
    this.#siblings!.postMessage('hello');
    if (!this.#storage) return;
    whenLeaving(() => {
      this.save(true);
      return storage.written?.();
    });
    if (storage.loaded) storage.loaded.then(() => this.#loaded(storage), console.error);
    else this.#shareSaving(storage);
  }

  read(): HistoryStoreData {
    return (this.#data = pruneHistory(this.#data ?? this.#load(), this.#now()));
  }

  change(change: Omit<HistoryChange, 'at'>): void {
    const dated = { ...change, at: this.#now() };
    this.#siblings?.postMessage(dated);
    this.#take(dated);
  }

  /** Saves pending changes immediately. A window that may be closing saves its own, since the writer may be closing too. */
  save(isLeaving = false): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const storage = this.#storage;
    if (!storage || this.#fresh.length === 0) return;
    if (!this.#isWriter) {
      if (isLeaving) this.#put(this.#ownKey, JSON.stringify(this.#fresh));
      return;
    }
    const changes = latest([...this.#saved, ...this.#fresh]);
    const text = JSON.stringify(changes);
    const isBrief =
      (storage.getItem(HISTORY_STORAGE_KEY)?.length ?? 0) > LONG_RECORD &&
      text.length < MOST_CHANGES &&
      !changes.some(({ forgotten }) => forgotten);
    if (isBrief && this.#put(this.#ownKey, text)) this.#saved = changes;
    else if (this.#putWhole()) {
      this.#saved = [];
      storage.removeItem(this.#ownKey);
    } else return; // the next change tries again
    this.#fresh = [];
    for (const key of this.#adopted.splice(0)) storage.removeItem(key);
  }

  /** Reads the record again once the storage has loaded. Pages visited before that are among the changes. */
  #loaded(storage: PageStorage): void {
    this.#data = null;
    this.#shareSaving(storage);
    this.#changed();
  }

  #load(): HistoryStoreData {
    const text = (key: string) => this.#storage?.getItem(key) ?? null;
    const changes = [...this.#changeKeys().flatMap((key) => parseChanges(text(key))), ...this.#fresh].sort(byTime);
    return withChanges(parseHistory(text(HISTORY_STORAGE_KEY)), changes);
  }

  #take(change: HistoryChange): void {
    if (this.#data) this.#data = withChanges(this.#data, [change]);
    const keepsAll = this.#isWriter || !this.#storage;
    this.#fresh = latest([
      ...(keepsAll ? this.#fresh : this.#fresh.filter(({ at }) => at > change.at - KEEP_MS)),
      change,
    ]);
    this.#saveSoon();
    this.#changed();
  }

  #saveSoon(): void {
    if (this.#isWriter && this.#fresh.length > 0) this.#timer ??= setTimeout(() => this.save(), SAVE_DELAY_MS);
  }

  #shareSaving(storage: PageStorage): void {
    const write = () => {
      this.#isWriter = true;
      this.#adopt(this.#changeKeys());
      return new Promise(() => {}); // the lock is held for the lifetime of the window
    };
    // Pages on phones have no locks, but there is only one window.
    void (navigator.locks?.request(`${storage.name}history`, write) ?? write());
    storage.onChange((key) => {
      if (this.#isWriter && key.startsWith(CHANGES_KEY) && storage.getItem(key) !== null) this.#adopt([key]);
    });
  }

  /**
   * Takes over the changes under other windows' keys, and saves them. Those windows may be about to close when they hide, or are gone like
   * an earlier writer.
   */
  #adopt(keys: string[]): void {
    const changes = keys.flatMap((key) => parseChanges(this.#storage!.getItem(key))).sort(byTime);
    if (this.#data) this.#data = withChanges(this.#data, changes);
    this.#fresh = latest([...changes, ...this.#fresh].sort(byTime));
    this.#adopted.push(...keys.filter((key) => key !== this.#ownKey));
    this.#saveSoon();
  }

  #changeKeys(): string[] {
    return this.#storage?.keys().filter((key) => key.startsWith(CHANGES_KEY)) ?? [];
  }

  /** Writes the whole record. If there is no room for it, drops the oldest visits. */
  #putWhole(): boolean {
    for (
      let data = this.read();
      ;
      data = { ...data, history: data.history.slice(0, Math.floor(data.history.length * 0.9)) }
    ) {
      if (this.#put(HISTORY_STORAGE_KEY, JSON.stringify(data))) {
        this.#data = data;
        return true;
      }
      if (data.history.length === 0) return false;
    }
  }

  #put(key: string, text: string): boolean {
    try {
      this.#storage!.setItem(key, text);
      return true;
    } catch {
      return false;
    }
  }
}

const byTime = (a: HistoryChange, b: HistoryChange) => a.at - b.at;

/**
 * The changes that are still needed. Of several changes to a visited page, the last one says everything, and a page may change its title
 * ten times a second. Entries that were later forgotten are left out, since these changes may end up on disk.
 */
function latest(changes: HistoryChange[]): HistoryChange[] {
  const seen = new Set<string>();
  const forgotten = new Set<string>();
  const stays = ({ id }: { id: string }) => !forgotten.has(id);
  return changes
    .toReversed()
    .flatMap((change) => {
      const { visit, imported, closed } = change;
      for (const id of change.forgotten ?? []) forgotten.add(id);
      if (visit && (seen.has(visit.id) || !stays(visit))) return [];
      if (visit) seen.add(visit.id);
      if (forgotten.size === 0 || !(imported || closed)) return [change];
      return [
        {
          ...change,
          ...(imported && { imported: imported.filter(stays) }),
          ...(closed && { closed: closed.filter(stays) }),
        },
      ];
    })
    .reverse();
}
