/**
 * Knows what the service has of this device's dock, so that what there is to send is always the difference: nobody has to
 * remember a change or a closed tab until it went out, and no crash, lost answer or emptied service makes them forget one.
 *
 * The service keeps the documents of each device apart. It drops a push whose number is not above that of the last one it took from
 * this device, since an old one that arrives late would bring back what was closed. It answers with the last one that it took.
 */
import { randomUUID } from 'node:crypto';
import type { PushName } from '../../shared/sync-wire.ts';

/** `rev` differs after every change. */
export type DockDoc = { key: string; rev: string; body: unknown };
export type DockPush = PushName & {
  /** Whether these are all of this device's documents, so that the service drops any others. */
  whole: boolean;
  put: readonly DockDoc[];
  remove: readonly string[];
};

export type LedgerState = {
  /** Identifies the storage and the key that these notes belong to. */
  place: string;
  number: number;
  /** The number of the last push that the service has confirmed. Missing in files of older versions. */
  taken?: number;
  whole: boolean;
  owed: boolean;
  /** The version of each document on the service. Null: it may have any version, or none. */
  revs: [key: string, rev: string | null][];
};

/** Reads the notes from a file. Null if they are invalid; all documents are then sent again. */
export function readLedger(value: unknown): LedgerState | null {
  const { place, number, taken = 0, whole, owed, revs } = (value ?? {}) as Partial<Record<keyof LedgerState, unknown>>;
  const isRev = (entry: unknown) =>
    Array.isArray(entry) && typeof entry[0] === 'string' && (entry[1] === null || typeof entry[1] === 'string');
  const isWhole =
    typeof place === 'string' &&
    Number.isSafeInteger(number) &&
    Number.isSafeInteger(taken) &&
    typeof whole === 'boolean' &&
    typeof owed === 'boolean' &&
    Array.isArray(revs) &&
    revs.every(isRev);
  return isWhole ? (value as LedgerState) : null;
}

type Dock<App, Tab> = { apps: readonly App[]; tabs: readonly Tab[]; currentTabId: string };
type AppDoc = { appId: string; rev: string };
type TabDoc = { tabId: string; rev: string };

export function dockDocs({ apps, tabs, currentTabId }: Dock<AppDoc, TabDoc>): DockDoc[] {
  return [
    ...apps.map((app) => ({ key: `app:${app.appId}`, rev: app.rev, body: app })),
    ...tabs.map((tab) => ({ key: `tab:${tab.tabId}`, rev: tab.rev, body: tab })),
    { key: 'current', rev: currentTabId, body: currentTabId },
  ];
}

export class DockLedger {
  readonly #save: (state: LedgerState) => void;
  readonly #revs: Map<string, string | null>;
  #place: string;
  #number: number;
  #taken: number;
  #whole: boolean;
  #owed: boolean;
  #connected = false;
  #flight: DockPush | null = null;

  /**
   * `save` must have written the notes to disk when it returns. `dockWasRead` is false if the dock's own file was missing or unreadable:
   * what the windows show then must not replace what the service has.
   */
  constructor(saved: LedgerState | null, dockWasRead: boolean, save: (state: LedgerState) => void) {
    this.#save = save;
    this.#place = saved?.place ?? '';
    this.#number = saved?.number ?? 0;
    this.#taken = saved?.taken ?? 0;
    this.#whole = saved?.whole ?? true;
    this.#owed = (saved?.owed ?? false) || !dockWasRead;
    this.#revs = new Map(saved?.revs);
    this.#keep();
  }

  /** Whether the service's copy of the dock must be restored first (`takeBack`). Nothing is sent until then. */
  get owesDock(): boolean {
    return this.#owed;
  }

  /** Call this once the restored dock is on disk. */
  tookBack(): void {
    this.#owed = false;
    this.#whole = true;
    this.#keep();
  }

  /** Whether the service has lost pushes that it had confirmed, as after restoring an older copy of its disk under the same name. */
  hasLost(service: string, keyId: string, last: number): boolean {
    return `${service} ${keyId}` === this.#place && last < this.#taken;
  }

  /**
   * Call this when there is a connection and a key to encrypt with, and again when either changes. `service` is the name of the service's
   * storage, a new one whenever it starts empty, and `last` the number of the last push that it accepted.
   */
  connected(service: string, keyId: string, last: number): void {
    this.#connected = true;
    this.#flight = null;
    const place = `${service} ${keyId}`;
    if (place !== this.#place || last > this.#number || last < this.#taken) this.#forget();
    this.#place = place;
    this.#number = Math.max(this.#number, last);
    this.#taken = last;
    this.#keep();
  }

  disconnected(): void {
    this.#connected = false;
    this.#flight = null;
  }

  /** The next push to send, one at a time. Null if there is nothing to send, or no way to send it. */
  take(docs: readonly DockDoc[]): DockPush | null {
    if (!this.#connected || this.#owed || this.#flight) return null;
    const here = new Set(docs.map(({ key }) => key));
    const put = this.#whole ? docs : docs.filter(({ key, rev }) => this.#revs.get(key) !== rev);
    const remove = [...this.#revs.keys()].filter((key) => !here.has(key));
    if (!this.#whole && put.length + remove.length === 0) return null;
    for (const key of [...put.map((doc) => doc.key), ...remove]) this.#revs.set(key, null);
    this.#flight = { id: randomUUID(), number: ++this.#number, whole: this.#whole, put, remove };
    this.#keep();
    return this.#flight;
  }

  /** `last` is the service's answer. False if it did not accept this push: everything is then sent again, after a pause. */
  answered(push: DockPush, last: PushName): boolean {
    if (push !== this.#flight) return true;
    this.#flight = null;
    const taken = last.id === push.id;
    if (taken) {
      this.#taken = push.number;
      this.#whole = false;
      for (const { key, rev } of push.put) this.#revs.set(key, rev);
      for (const key of push.remove) this.#revs.delete(key);
    } else {
      this.#number = Math.max(this.#number, last.number);
      this.#forget();
    }
    this.#keep();
    return taken;
  }

  /** Call this if there was no answer. The service may have accepted the push anyway. */
  failed(push: DockPush): void {
    if (push === this.#flight) this.#flight = null;
  }

  /**
   * Causes everything to be sent again. Also needed if the service has received more from this device than we remember, as after restoring
   * an old copy of our files.
   */
  #forget(): void {
    this.#revs.clear();
    this.#whole = true;
  }

  #keep(): void {
    this.#save({
      place: this.#place,
      number: this.#number,
      taken: this.#taken,
      whole: this.#whole,
      owed: this.#owed,
      revs: [...this.#revs],
    });
  }
}

type Placed = { appId: string; url?: string; customUrl?: string };

/**
 * The dock for a device that lost its file: everything the service has, plus whatever was opened here since. Doesn't duplicate the default
 * apps and their first tabs, which every new dock starts with.
 */
export function takeBack<App extends AppDoc, Tab extends TabDoc & Placed>(
  now: Dock<App, Tab>,
  kept: Dock<App, Tab>,
): Dock<App, Tab> {
  const pageOf = ({ appId, url, customUrl }: Placed) => `${appId} ${url || customUrl}`;
  const ids = new Set([...kept.apps.map(({ appId }) => appId), ...kept.tabs.map(({ tabId }) => tabId)]);
  const pages = new Set(kept.tabs.map(pageOf));
  const tabs = [...kept.tabs, ...now.tabs.filter((tab) => !ids.has(tab.tabId) && !pages.has(pageOf(tab)))];
  const isHere = (id: string) => tabs.some(({ tabId }) => tabId === id);
  return {
    apps: [...kept.apps, ...now.apps.filter(({ appId }) => !ids.has(appId))],
    tabs,
    currentTabId: isHere(now.currentTabId) ? now.currentTabId : kept.currentTabId,
  };
}
