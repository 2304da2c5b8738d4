/**
 * What people keep in the small apps, item by item: a note, a task, a day, a line. An app may be open in several windows and on several
 * devices, so a change only counts if its page knew the latest state of the item.
 */
import { DatabaseSync } from 'node:sqlite';

/** `version` grows with every change in the app. `writer` is the page that made the last one, and `turn` that change's number there. */
export type Item = {
  id: string;
  version: number;
  writer: string;
  turn: number;
  /** Null if the item was deleted. */
  value: unknown;
};
/** `was`: the version that the page knew, or 0 for a new item. */
export type ItemChange = Omit<Item, 'version'> & { was: number };
/** What has changed since an earlier version, in the order in which the items were created. */
export type ItemNews = { version: number; items: Item[] };
/** One person's items in one app. */
export type ItemPlace = { person: string; app: string };

export class Items {
  readonly #data: DatabaseSync;

  constructor(file = ':memory:') {
    this.#data = new DatabaseSync(file);
    this.#data.exec(`
      PRAGMA journal_mode = WAL;
      PRAGMA synchronous = NORMAL;
      PRAGMA secure_delete = ON;
      CREATE TABLE IF NOT EXISTS items (
        person TEXT NOT NULL, app TEXT NOT NULL, id TEXT NOT NULL, version INTEGER NOT NULL, writer TEXT NOT NULL, turn INTEGER NOT NULL,
        value TEXT NOT NULL, UNIQUE (person, app, id));
      CREATE INDEX IF NOT EXISTS items_by_version ON items (person, app, version);`);
  }

  /** The version of the last change. */
  version({ person, app }: ItemPlace): number {
    const row = this.#data
      .prepare('SELECT max(version) AS version FROM items WHERE person = ? AND app = ?')
      .get(person, app);
    return Number(row?.version ?? 0);
  }

  since({ person, app }: ItemPlace, version: number): ItemNews {
    const rows = this.#data
      .prepare(
        `SELECT id, version, writer, turn, value FROM items WHERE person = ? AND app = ? AND version > ? ORDER BY rowid`,
      )
      .all(person, app, version) as (Omit<Item, 'value'> & { value: string })[];
    return {
      version: this.version({ person, app }),
      items: rows.map((row) => ({ ...row, value: JSON.parse(row.value) })),
    };
  }

  /** Returns whether anything has changed. A change that arrives twice counts once, and one that did not know of another page's does not. */
  change({ person, app }: ItemPlace, changes: readonly ItemChange[]): boolean {
    const before = this.version({ person, app });
    const write = this.#data.prepare(`
      INSERT INTO items (person, app, id, version, writer, turn, value) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7)
      ON CONFLICT DO UPDATE SET version = ?4, writer = ?5, turn = ?6, value = ?7
      WHERE version = ?8 OR (writer = ?5 AND turn < ?6)`);
    let version = before;
    this.#data.exec('BEGIN IMMEDIATE');
    try {
      for (const { id, writer, turn, value, was } of changes)
        version += Number(write.run(person, app, id, version + 1, writer, turn, JSON.stringify(value), was).changes);
      this.#data.exec('COMMIT');
    } catch (error) {
      this.#data.exec('ROLLBACK');
      throw error;
    }
    return version > before;
  }

  forget(person: string): void {
    this.#data.prepare('DELETE FROM items WHERE person = ?').run(person);
    this.#data.exec('PRAGMA wal_checkpoint(TRUNCATE)'); // the log still has what was deleted
  }

  close(): void {
    this.#data.close();
  }
}
