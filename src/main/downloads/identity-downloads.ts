/** The downloads of every identity, oldest first, for as long as the process lives, or the private session. */
import type { DownloadRecord } from '../../shared/records.ts';
import { DEFAULT_LOCAL_ID } from '../identities/index.ts';

export const HISTORY_LIMIT = 200;

type Scope = { records: DownloadRecord[]; dismissed: boolean; seen: Set<string> };
type Change = Partial<Pick<DownloadRecord, 'path' | 'received' | 'total' | 'state' | 'reason'>>;

export class IdentityDownloads {
  readonly #scopes = new Map<string, Scope>();
  readonly #now: () => number;
  #lastId = 0;

  constructor({ now = Date.now } = {}) {
    this.#now = now;
  }

  /** `owner` is an identity's id, here and below. A new download also brings back a dismissed notification. */
  start(owner: string, { name, total }: Pick<DownloadRecord, 'name' | 'total'>): DownloadRecord {
    const scope = this.#scope(owner);
    const record: DownloadRecord = {
      id: this.#nextId(),
      name,
      path: '', // the file is not saved anywhere yet
      received: 0,
      total,
      state: 'progressing',
      startedAt: this.#now(),
    };
    const oldest =
      owner !== DEFAULT_LOCAL_ID && scope.records.length >= HISTORY_LIMIT
        ? scope.records.findIndex(({ state }) => state !== 'progressing')
        : -1;
    if (oldest >= 0) scope.records.splice(oldest, 1);
    scope.records.push(record);
    scope.dismissed = false;
    return { ...record };
  }

  update(owner: string, id: string, change: Change): void {
    const record = this.#scope(owner).records.find((one) => one.id === id);
    if (!record) return;
    Object.assign(record, change);
    if (change.state && change.state !== 'progressing') record.finishedAt = this.#now();
  }

  /** Removes a download from the list as if it had never existed. */
  forget(owner: string, id: string): void {
    const scope = this.#scope(owner);
    scope.records = scope.records.filter((record) => record.id !== id);
  }

  /** Checks all identities: "Open" must never show another identity's file. */
  hasPath(path: string): boolean {
    return [...this.#scopes.values()].some(({ records }) => records.some((record) => record.path === path));
  }

  /** Whether any identity has a running download. */
  get running(): boolean {
    return this.#running().length > 0;
  }

  /** The bytes received so far by all running downloads. */
  get received(): number {
    return this.#running().reduce((sum, { received }) => sum + received, 0);
  }

  #running(): DownloadRecord[] {
    return [...this.#scopes.values()].flatMap(({ records }) => records.filter(({ state }) => state === 'progressing'));
  }

  find(owner: string, id: unknown): DownloadRecord | null {
    return this.list(owner).find((record) => record.id === id) ?? null;
  }

  list(owner: string): DownloadRecord[] {
    return this.#scope(owner).records.map((record) => ({ ...record }));
  }

  /** Restores the list from an earlier run, for a profile without downloads so far. */
  restoreProfile(owner: string, records: Omit<DownloadRecord, 'id'>[]): void {
    const scope = this.#scope(owner);
    if (scope.records.length === 0)
      scope.records = records.slice(-HISTORY_LIMIT).map((record) => ({ ...record, id: this.#nextId() }));
    this.markSeen(owner);
  }

  clearFinished(owner: string): void {
    const scope = this.#scope(owner);
    scope.records = scope.records.filter(({ state }) => state === 'progressing');
  }

  /** The downloads in the notification: running ones, and those that ended since the user last saw it. */
  news(owner: string): DownloadRecord[] {
    const { dismissed, seen } = this.#scope(owner);
    return dismissed ? [] : this.list(owner).filter(({ id }) => !seen.has(id));
  }

  /** The notification closed on its own. The list keeps everything. */
  markSeen(owner: string): void {
    const scope = this.#scope(owner);
    scope.seen = new Set(scope.records.filter(({ state }) => state !== 'progressing').map(({ id }) => id));
  }

  /** The user closed the notification, so it stays hidden until the next download. */
  dismiss(owner: string): void {
    this.clearFinished(owner);
    this.#scope(owner).dismissed = true;
  }

  release(owner: string): void {
    this.#scopes.delete(owner);
  }

  #scope(owner: string): Scope {
    const scope = this.#scopes.get(owner) ?? { records: [], dismissed: false, seen: new Set() };
    this.#scopes.set(owner, scope);
    return scope;
  }

  #nextId(): string {
    return `dl-${++this.#lastId}`;
  }
}
