/**
 * What the devices of an account leave for each other, stored encrypted, as it arrives. It is on the disk before anyone is told that it
 * was accepted, because devices never send again what the service has.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { DatabaseSync, type StatementSync } from 'node:sqlite';
import type { KeyAnchor, PushName } from '../src/shared/sync-wire.ts';

/** A list of documents. `part` separates one device's documents from another's. */
export type Place = { userId: string; collection: string; part: string };
/**
 * The three parts apply in the order `whole`, `remove`, `put`, so an id in both lists ends up
 * stored. `whole` means that the place was emptied first.
 */
export type Change = Place & { whole: boolean; put: [id: string, doc: unknown][]; remove: string[] };

export class Documents {
  readonly #data: DatabaseSync;
  /**
   * Keyed by the SQL text, so values must be bound rather than written into the text, or the map
   * would grow with every new value.
   */
  readonly #statements = new Map<string, StatementSync>();
  readonly #watchers = new Set<(change: Change) => void>();
  /**
   * Waits here until the commit. `change` has to run inside `atOnce`, which is what tells the
   * watchers and empties this list.
   */
  #changes: Change[] = [];

  constructor(file = ':memory:') {
    // Only directories created here get the owner-only mode; existing ones keep theirs.
    if (file !== ':memory:') mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    this.#data = new DatabaseSync(file);
    // With `synchronous = full`, each commit syncs the write-ahead log, so an answer sent after
    // `atOnce` returns speaks of data that is already on the disk.
    this.#data.exec(`
      pragma journal_mode = wal;
      pragma synchronous = full;
      pragma secure_delete = on;
      create table if not exists account (
        userId text primary key, storage text not null, keyId text, epoch integer not null default 0, code text, codeUntil integer
      ) without rowid;
      create table if not exists doc (
        userId text, collection text, part text, id text, doc text not null, primary key (userId, collection, part, id)
      ) without rowid;
      create table if not exists push (
        userId text, sessionId text, id text not null, number integer not null, primary key (userId, sessionId)
      ) without rowid;
      create table if not exists destroyed (userId text, keyId text, primary key (userId, keyId)) without rowid;
    `);
  }

  onChange(listener: (change: Change) => void): () => void {
    this.#watchers.add(listener);
    return () => void this.#watchers.delete(listener);
  }

  /** Runs `work` in a transaction: if it throws, nothing is stored. */
  atOnce<Result>(work: () => Result): Result {
    // Takes the write lock at the start. SQLite does not nest transactions, so `work` must not
    // call `atOnce` itself. It must also be synchronous, since a returned promise would be
    // committed before it settles.
    this.#data.exec('begin immediate');
    try {
      const result = work();
      this.#data.exec('commit');
      const changes = this.#changes;
      // Emptied before the watchers run, so that a change is not announced again by a later
      // transaction. They run over a copy of the set because a watcher may unsubscribe while it is
      // being told, as `DeviceSockets.change` does.
      this.#changes = [];
      for (const change of changes) for (const watcher of [...this.#watchers]) watcher(change);
      return result;
    } catch (error) {
      this.#changes = [];
      // No transaction is open if a watcher threw after the commit, or if SQLite has already
      // rolled back. Another rollback would then fail and hide the first error.
      if (this.#data.isTransaction) this.#data.exec('rollback');
      throw error;
    }
  }

  /** The id of the account's storage, which changes whenever the storage is reset. */
  storage(userId: string): string {
    // Creates the account's row on the first call and keeps the existing id afterwards.
    // `setAnchor` and `setCode` only update, so this has to come before them; the welcome frame
    // sees to that.
    this.#run('insert or ignore into account (userId, storage) values (?, ?)', userId, randomUUID());
    return String(this.#row('select storage from account where userId = ?', userId)?.storage);
  }

  anchor(userId: string): KeyAnchor | null {
    const row = this.#row('select keyId, epoch from account where userId = ?', userId);
    return row?.keyId ? { keyId: String(row.keyId), epoch: Number(row.epoch) } : null;
  }

  isDestroyed(userId: string, keyId: string): boolean {
    return this.#row('select 1 from destroyed where userId = ? and keyId = ?', userId, keyId) !== undefined;
  }

  /** Everything encrypted with the key is deleted too. */
  destroyKey(userId: string): void {
    // Read before `empty`, which clears `keyId`. The row in `destroyed` outlives that, so
    // `keyAnchorClaim` keeps rejecting this key.
    const anchor = this.anchor(userId);
    if (anchor) this.#run('insert or ignore into destroyed values (?, ?)', userId, anchor.keyId);
    this.empty(userId);
  }

  /**
   * The epoch counts claims and survives `empty`: the first key gets 1, and the one claimed after
   * its destruction gets 2.
   */
  setAnchor(userId: string, keyId: string): KeyAnchor {
    this.#run('update account set keyId = ?, epoch = epoch + 1 where userId = ?', keyId, userId);
    return this.anchor(userId)!;
  }

  /**
   * Expired codes are returned too; the caller compares `until` with the clock.
   */
  code(userId: string): { code: string; until: number } | null {
    const row = this.#row('select code, codeUntil from account where userId = ?', userId);
    return row?.code ? { code: String(row.code), until: Number(row.codeUntil) } : null;
  }

  setCode(userId: string, code: string | null, until = 0): void {
    this.#run('update account set code = ?, codeUntil = ? where userId = ?', code, until, userId);
  }

  all({ userId, collection, part }: Place): [id: string, doc: unknown][] {
    const rows = this.#statement('select id, doc from doc where userId = ? and collection = ? and part = ?').all(
      userId,
      collection,
      part,
    );
    return rows.map(({ id, doc }) => [String(id), JSON.parse(String(doc))]);
  }

  get(place: Place, id: string): unknown {
    const { userId, collection, part } = place;
    const row = this.#row(
      'select doc from doc where userId = ? and collection = ? and part = ? and id = ?',
      userId,
      collection,
      part,
      id,
    );
    return row ? JSON.parse(String(row.doc)) : null;
  }

  change(place: Place, { whole = false, put = [], remove = [] }: Partial<Change>): void {
    const { userId, collection, part } = place;
    if (whole) this.#run('delete from doc where userId = ? and collection = ? and part = ?', userId, collection, part);
    for (const id of remove)
      this.#run(
        'delete from doc where userId = ? and collection = ? and part = ? and id = ?',
        userId,
        collection,
        part,
        id,
      );
    for (const [id, doc] of put)
      this.#run('insert or replace into doc values (?, ?, ?, ?, ?)', userId, collection, part, id, JSON.stringify(doc));
    // Queued even if no row was different, for example when a removed id was not there.
    this.#changes.push({ ...place, whole, put, remove });
  }

  lastPush(userId: string, sessionId: string): PushName {
    const row = this.#row('select id, number from push where userId = ? and sessionId = ?', userId, sessionId);
    // Without an earlier push the number is 0, so `dockSync` takes a first push numbered 1 but not
    // one numbered 0.
    return { id: String(row?.id ?? ''), number: Number(row?.number ?? 0) };
  }

  setLastPush(userId: string, sessionId: string, { id, number }: PushName): void {
    this.#run('insert or replace into push values (?, ?, ?, ?)', userId, sessionId, id, number);
  }

  /** Deletes all of the account's data and gives its storage a new id. */
  empty(userId: string): void {
    // The rows in `account` and `destroyed` stay, which keeps the epoch and the destroyed keys. No
    // change is queued, so watchers hear nothing; devices notice the new storage id when they
    // reconnect.
    for (const table of ['doc', 'push']) this.#run(`delete from ${table} where userId = ?`, userId);
    this.#run('update account set storage = ?, keyId = null, code = null where userId = ?', randomUUID(), userId);
  }

  /** Also forgets that there was an account. */
  forget(userId: string): void {
    // Epochs start over and destroyed keys are no longer known. Must be called outside `atOnce`,
    // because the checkpoint below cannot run within a transaction.
    for (const table of ['account', 'doc', 'push', 'destroyed'])
      this.#run(`delete from ${table} where userId = ?`, userId);
    this.#data.exec('pragma wal_checkpoint(truncate)'); // the log still has what was deleted
  }

  close(): void {
    this.#data.close();
  }

  #run(text: string, ...values: (string | number | null)[]): void {
    this.#statement(text).run(...values);
  }

  /**
   * Gives undefined if no row matches, which the callers turn into null or a default.
   */
  #row(text: string, ...values: (string | number)[]) {
    return this.#statement(text).get(...values);
  }

  #statement(text: string): StatementSync {
    const statement = this.#statements.get(text) ?? this.#data.prepare(text);
    this.#statements.set(text, statement);
    return statement;
  }
}
