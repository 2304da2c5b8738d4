/** The downloads of every identity, oldest first, for as long as the process lives, or the private session. */
import type { DownloadRecord } from '../../shared/records.ts';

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

  /** `profile` is absent for the default identity, here and below. A new download also brings a dismissed notice back. */
  start(profile: string | undefined, { name, total }: Pick<DownloadRecord, 'name' | 'total'>): DownloadRecord {
    const scope = this.#scope(profile);
    const record: DownloadRecord = {
      id: this.#nextId(),
      name,
      path: '', // it lies nowhere yet
      received: 0,
      total,
      state: 'progressing',
      startedAt: this.#now(),
    };
    const oldest =
      profile && scope.records.length >= HISTORY_LIMIT
        ? scope.records.findIndex(({ state }) => state !== 'progressing')
        : -1;
    if (oldest >= 0) scope.records.splice(oldest, 1);
    scope.records.push(record);
    scope.dismissed = false;
    return { ...record };
  }

  update(profile: string | undefined, id: string, change: Change): void {
    const record = this.#scope(profile).records.find((one) => one.id === id);
    if (!record) return;
    Object.assign(record, change);
    if (change.state && change.state !== 'progressing') record.finishedAt = this.#now();
  }

  /** As if it had never been. */
  forget(profile: string | undefined, id: string): void {
    const scope = this.#scope(profile);
    scope.records = scope.records.filter((record) => record.id !== id);
  }

  /** Of any identity: where one of them saved a file, "Open" must never show another's. */
  hasPath(path: string): boolean {
    return [...this.#scopes.values()].some(({ records }) => records.some((record) => record.path === path));
  }

  /** Of any identity. */
  get running(): boolean {
    return [...this.#scopes.values()].some(({ records }) => records.some(({ state }) => state === 'progressing'));
  }

  find(profile: string | undefined, id: unknown): DownloadRecord | null {
    return this.list(profile).find((record) => record.id === id) ?? null;
  }

  list(profile: string | undefined): DownloadRecord[] {
    return this.#scope(profile).records.map((record) => ({ ...record }));
  }

  /** What an earlier run left, for a profile that has downloaded nothing yet. */
  restoreProfile(profile: string, records: Omit<DownloadRecord, 'id'>[]): void {
    const scope = this.#scope(profile);
    if (scope.records.length === 0)
      scope.records = records.slice(-HISTORY_LIMIT).map((record) => ({ ...record, id: this.#nextId() }));
    this.markSeen(profile);
  }

  clearFinished(profile: string | undefined): void {
    const scope = this.#scope(profile);
    scope.records = scope.records.filter(({ state }) => state === 'progressing');
  }

  /** What the notice is about: downloads that run, and those that ended since it was last there. */
  news(profile: string | undefined): DownloadRecord[] {
    const { dismissed, seen } = this.#scope(profile);
    return dismissed ? [] : this.list(profile).filter(({ id }) => !seen.has(id));
  }

  /** The notice went by itself. The list keeps everything. */
  markSeen(profile: string | undefined): void {
    const scope = this.#scope(profile);
    scope.seen = new Set(scope.records.filter(({ state }) => state !== 'progressing').map(({ id }) => id));
  }

  /** The user closed the notice: it stays away until something new is downloaded. */
  dismiss(profile: string | undefined): void {
    this.clearFinished(profile);
    this.#scope(profile).dismissed = true;
  }

  release(profile: string): void {
    this.#scopes.delete(keyOf(profile));
  }

  #scope(profile: string | undefined): Scope {
    const key = keyOf(profile);
    const scope = this.#scopes.get(key) ?? { records: [], dismissed: false, seen: new Set() };
    this.#scopes.set(key, scope);
    return scope;
  }

  #nextId(): string {
    return `dl-${++this.#lastId}`;
  }
}

const keyOf = (profile: string | undefined): string => (profile ? `profile:${profile}` : 'default');
