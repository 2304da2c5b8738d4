/** What people on this service write to each other. It has its own file because it grows with every message and contains pictures. */
import { randomUUID } from 'node:crypto';
import { DatabaseSync, type SQLInputValue } from 'node:sqlite';
import type { Account, Store } from './store.ts';

type Person = { id: string; name: string };
/** `ratio` is the picture's width divided by its height. */
export type Share = { title: string; url: string; excerpt?: string; picture?: string; ratio?: number };
/**
 * A conversation as one account sees it. The title, `people`, `pinned` and `unread` differ between
 * members of the same conversation, so it must not be passed on to another one.
 */
export type Chat = {
  id: string;
  title: string;
  /** The name given to the conversation; unnamed ones show their members' names. */
  named: string;
  kind: 'self' | 'pair' | 'group';
  isOwner: boolean;
  /**
   * The other current members, without the viewer and without those who left.
   */
  people: Person[];
  pinned: boolean;
  unread: number;
  /**
   * Null until the first line is written. `by` is null for notes such as “Bob left.”, which nobody
   * wrote.
   */
  last: { text: string; by: string | null; at: number; sent?: string } | null;
};
export type Line = {
  id: number;
  by: string | null;
  at: number;
  text: string;
  share?: Omit<Share, 'picture'>;
  /**
   * The picture itself is not part of a line, which keeps lists small; `picture` fetches it by the
   * line's id.
   */
  hasPicture: boolean;
  /** Set by the sender to detect retries of the same message. */
  sent?: string;
};

/** A request that can't be carried out, with a message for the user. */
export class Refused extends Error {}

const MOST_LINES = 500;
/**
 * Takes the person's id as its first value, and callers append further conditions or an order.
 * People who left still have a row with `gone = 1`, so dropping that condition would give them
 * their old conversations back.
 */
const MINE =
  'SELECT chats.*, pinned, seen, since FROM chats JOIN members ON chat = chats.id WHERE person = ? AND gone = 0';
const JPEG = 'data:image/jpeg;base64,';

type Row = Record<string, never>;
type ChatRow = {
  id: string;
  title: string;
  kind: Chat['kind'];
  owner: string;
  pinned: number;
  /**
   * The id of the newest line this member has read.
   */
  seen: number;
  /**
   * The id of the newest line at the time this member was added; they see only lines with a higher
   * id. It is 0 for those who were there from the start.
   */
  since: number;
};
type LineRow = {
  id: number;
  person: string | null;
  at: number;
  text: string;
  share: string | null;
  pictured: number;
  sent: string | null;
};

/** Only a message's sender gets to see its mark. */
const markOf = (sent: string | null, person: string | null, { userId }: Account): { sent?: string } =>
  sent && person === userId ? { sent: sent.slice(userId.length + 1) } : {};

/**
 * Keeps conversations in SQLite and the callbacks of watching pages in memory. Public methods that
 * take a conversation id first call `#find`, which refuses anyone who isn't a current member, then
 * write, and then wake the people concerned. Database calls are synchronous, so no other request
 * runs between the steps of a method.
 */
export class Chats {
  readonly #store: Store;
  readonly #data: DatabaseSync;
  readonly #watchers = new Map<string, Set<() => void>>();

  constructor(store: Store, file: string) {
    this.#store = store;
    this.#data = new DatabaseSync(file);
    // Foreign keys must be on, because deleting a chat relies on the cascade to remove its members
    // and lines. `secure_delete` overwrites deleted content. AUTOINCREMENT never hands out an id
    // twice, so `seen`, `since` and picture addresses can't come to mean a different line. `sent`
    // is unique, but SQLite allows any number of nulls there, which notes need.
    this.#data.exec(`
      PRAGMA journal_mode = WAL;
      PRAGMA synchronous = NORMAL;
      PRAGMA secure_delete = ON;
      PRAGMA foreign_keys = ON;
      CREATE TABLE IF NOT EXISTS chats (id TEXT PRIMARY KEY, title TEXT NOT NULL, kind TEXT NOT NULL, owner TEXT NOT NULL);
      CREATE TABLE IF NOT EXISTS members (
        chat TEXT NOT NULL REFERENCES chats ON DELETE CASCADE, person TEXT NOT NULL,
        pinned INTEGER NOT NULL DEFAULT 0, seen INTEGER NOT NULL DEFAULT 0, gone INTEGER NOT NULL DEFAULT 0,
        since INTEGER NOT NULL DEFAULT 0,
        PRIMARY KEY (chat, person));
      CREATE TABLE IF NOT EXISTS lines (
        id INTEGER PRIMARY KEY AUTOINCREMENT, chat TEXT NOT NULL REFERENCES chats ON DELETE CASCADE, person TEXT, at INTEGER NOT NULL,
        text TEXT NOT NULL, share TEXT, picture BLOB, sent TEXT UNIQUE);
      CREATE INDEX IF NOT EXISTS lines_of_chat ON lines (chat, id);`);
  }

  /** This account's chats, most recent message first. */
  all(me: Account): Chat[] {
    // Line ids grow across all chats, so the highest id marks the latest message. Chats without
    // lines give null and come last, the newest of them first.
    const rows = this.#all<ChatRow>(
      `${MINE} ORDER BY (SELECT max(id) FROM lines WHERE chat = chats.id) DESC, chats.rowid DESC`,
      me.userId,
    );
    // Personal notes are created the first time an account lists its chats. The second call finds
    // them, so this repeats just once.
    if (!rows.some(({ kind }) => kind === 'self')) {
      this.#make('self', me, []);
      return this.all(me);
    }
    return rows.map((row) => this.#describe(row, me));
  }

  /** The latest lines of a conversation, or the latest before a given line. */
  lines(me: Account, id: string, before = Number.MAX_SAFE_INTEGER): Line[] {
    // The query below doesn't look at `gone`, so this call is what keeps out people who left.
    this.#find(me, id);
    // Descending order with a limit picks the newest 500 lines; they are then reversed, so the
    // result runs from oldest to newest. To page back, pass the id of the first line as `before`.
    return this.#all<LineRow>(
      `SELECT id, lines.person, at, text, share, picture IS NOT NULL AS pictured, sent FROM lines JOIN members USING (chat)
       WHERE chat = ? AND members.person = ? AND id > since AND id < ? ORDER BY id DESC LIMIT ?`,
      id,
      me.userId,
      before,
      MOST_LINES,
    )
      .reverse()
      .map(({ id: line, person, at, text, share, pictured, sent }) => ({
        id: line,
        by: person,
        at,
        text,
        ...(share !== null && { share: JSON.parse(share) as Share }),
        hasPicture: pictured === 1,
        ...markOf(sent, person, me),
      }));
  }

  /**
   * Returns null alike for an unknown line, a line without a picture, and one this account may not
   * see.
   */
  picture(me: Account, line: number): Uint8Array | null {
    const [found] = this.#all<{ picture: Uint8Array | null }>(
      'SELECT picture FROM lines JOIN members USING (chat) WHERE id = ? AND members.person = ? AND gone = 0 AND id > since',
      line,
      me.userId,
    );
    return found?.picture ?? null;
  }

  /** Two people share a single conversation, no matter who starts it. */
  start(me: Account, wanted: unknown, title = ''): string {
    const others = this.#people(wanted).filter(({ id }) => id !== me.userId);
    if (others.length === 0) throw new Refused('Choose someone to write to.');
    // A title makes a group even of two people, so `start` with Bob alone finds or makes the pair,
    // while Bob with the title “Lisbon” makes a new conversation.
    const isPair = others.length === 1 && !title;
    // Searches only current memberships. If either of the two has left the old pair, it doesn't
    // match and a new one is made.
    const known = isPair && this.all(me).find(({ kind, people }) => kind === 'pair' && people[0]?.id === others[0]!.id);
    return known ? known.id : this.#make(isPair ? 'pair' : 'group', me, others, title);
  }

  /** `sent` is chosen by the sender, so that a message retried after a connection problem is stored only once. */
  say(me: Account, id: string, { text, share, sent }: { text: string; share?: Share | undefined; sent: string }): void {
    this.#find(me, id);
    const { picture, ...link } = share ?? {};
    // A repeated `sent` breaks the UNIQUE rule and the insert is skipped. The user id in front
    // keeps people apart: two senders may both use the mark “1”. The picture goes into its own
    // column, and one that isn't a JPEG data address is stored as null while the rest of the
    // message is kept.
    const { lastInsertRowid } = this.#run(
      'INSERT OR IGNORE INTO lines (chat, person, at, text, share, picture, sent) VALUES (?, ?, ?, ?, ?, ?, ?)',
      id,
      me.userId,
      Date.now(),
      text,
      share ? JSON.stringify(link) : null,
      picture?.startsWith(JPEG) ? Buffer.from(picture.slice(JPEG.length), 'base64') : null,
      `${me.userId} ${sent}`,
    );
    // Sending also marks what came before as read. After a skipped insert there is no new id, and
    // `max` keeps the mark from moving back.
    this.#run('UPDATE members SET seen = max(seen, ?) WHERE chat = ? AND person = ?', lastInsertRowid, id, me.userId);
    this.#tell(id);
  }

  read(me: Account, id: string): void {
    this.#find(me, id);
    // Changes a row only if something is unread; otherwise a page that calls this at every wake-up
    // would wake itself again and again. In a chat without lines the comparison gives null, so
    // nothing is written.
    const { changes } = this.#run(
      `UPDATE members SET seen = (SELECT max(id) FROM lines WHERE chat = ?1)
       WHERE chat = ?1 AND person = ?2 AND seen < (SELECT max(id) FROM lines WHERE chat = ?1)`,
      id,
      me.userId,
    );
    if (changes) this.#wake(me.userId);
  }

  pin(me: Account, id: string, pinned: boolean): void {
    this.#find(me, id);
    // SQLite has no booleans and node:sqlite won't bind one, hence the number.
    this.#run('UPDATE members SET pinned = ? WHERE chat = ? AND person = ?', Number(pinned), id, me.userId);
    this.#wake(me.userId);
  }

  /** When the owner removes a group, it ends for everyone; others just leave. */
  remove(me: Account, id: string): void {
    const { kind, isOwner } = this.#find(me, id);
    if (kind === 'self') throw new Refused('You can’t delete your notes to yourself.');
    // The owner is whoever started the conversation, and this holds for a pair too.
    if (isOwner) {
      // Must be read before the delete, which removes the member rows as well and would leave
      // nobody to wake.
      const everybody = this.#members(id);
      this.#run('DELETE FROM chats WHERE id = ?', id);
      for (const person of everybody) this.#wake(person);
      return;
    }
    this.#leave(me, id);
    // `#leave` wakes those who remain; the person who left is no longer among them.
    this.#wake(me.userId);
  }

  /**
   * Deletes the person's notes and takes them out of their conversations. What they wrote to others stays with those. Returns whether there
   * are any.
   */
  forget(me: Account): boolean {
    // Leaves even the conversations this person owns, instead of deleting them, so that the others
    // keep them.
    for (const { id, kind } of this.all(me)) if (kind !== 'self') this.#leave(me, id);
    this.#run("DELETE FROM chats WHERE kind = 'self' AND owner = ?", me.userId);
    // Removes conversations that the last member has now left, together with their lines. The
    // answer below is then true only if the person's row remains in a conversation that others
    // still use.
    this.#run('DELETE FROM chats WHERE NOT EXISTS (SELECT 1 FROM members WHERE chat = chats.id AND gone = 0)');
    this.#data.exec('PRAGMA wal_checkpoint(TRUNCATE)'); // the log still has what was deleted
    return this.#all('SELECT 1 FROM members WHERE person = ? LIMIT 1', me.userId).length > 0;
  }

  change(me: Account, id: string, { title, add }: { title?: string | undefined; add?: unknown }): void {
    const { kind, people } = this.#find(me, id);
    if (kind === 'self') throw new Refused('You can’t add anyone to your notes.');
    if (title !== undefined) this.#run('UPDATE chats SET title = ? WHERE id = ?', title, id);
    // Holds current members only. Someone who left is not in it and can be added again, which the
    // ON CONFLICT part handles by renewing the old row.
    const known = new Set([me.userId, ...people.map((person) => person.id)]);
    for (const person of this.#people(add).filter((one) => !known.has(one.id))) {
      // New members can't see earlier messages.
      this.#run(
        `INSERT INTO members (chat, person, since) SELECT ?1, ?2, coalesce(max(id), 0) FROM lines WHERE chat = ?1
         ON CONFLICT DO UPDATE SET gone = 0, since = excluded.since, seen = excluded.since`,
        id,
        person.id,
      );
      // A pair with a third person is no longer the private conversation of two, so `start` must
      // not find it as one.
      this.#run("UPDATE chats SET kind = 'group' WHERE id = ?", id);
      // Written after `since` was set, so that the newcomer sees it: if the newest line was 7,
      // `since` is 7 and this note is 8 or later.
      this.#note(id, `${me.name} added ${person.name}.`);
    }
    this.#tell(id);
  }

  /** Calls `hear` whenever there is something new for this account. */
  watch(me: Account, hear: () => void): () => void {
    const set = this.#watchers.get(me.userId) ?? new Set();
    this.#watchers.set(me.userId, set.add(hear));
    return () => void set.delete(hear);
  }

  #describe({ id, title, kind, owner, pinned, seen, since }: ChatRow, me: Account): Chat {
    const members = this.#all<{ person: string; gone: number }>(
      'SELECT person, gone FROM members WHERE chat = ? AND person <> ?',
      id,
      me.userId,
    );
    const names = (among: typeof members) => this.#people(among.map(({ person }) => person));
    const people = names(members.filter(({ gone }) => !gone));
    // When everyone else has left, the former members' names are used, so Ada's chat with Bob is
    // still called “Bob”.
    const called = (people.length > 0 ? people : names(members)).map(({ name }) => name).join(', ');
    const [last] = this.#all<LineRow>('SELECT * FROM lines WHERE chat = ? ORDER BY id DESC LIMIT 1', id);
    // Counts other people's lines after the later of the two marks. Notes have a null person, for
    // which `<>` is never true, so they don't count.
    const [{ unread } = { unread: 0 }] = this.#all<{ unread: number }>(
      'SELECT count(*) AS unread FROM lines WHERE chat = ? AND id > ? AND person <> ?',
      id,
      Math.max(seen, since),
      me.userId,
    );
    return {
      id,
      title: title || (kind === 'self' ? 'Notes to self' : called),
      named: title,
      kind,
      isOwner: owner === me.userId,
      people,
      pinned: pinned === 1,
      unread,
      last: last
        ? {
            text: last.text || (JSON.parse(last.share ?? '{}') as Partial<Share>).title || '',
            by: last.person,
            at: last.at,
            ...markOf(last.sent, last.person, me),
          }
        : null,
    };
  }

  /**
   * Serves as the access check as well as the lookup. A conversation that doesn't exist and one
   * the account isn't in give the same message.
   */
  #find(me: Account, id: string): Chat {
    const [row] = this.#all<ChatRow>(`${MINE} AND chats.id = ?`, me.userId, id);
    if (!row) throw new Refused('This conversation no longer exists.');
    return this.#describe(row, me);
  }

  #make(kind: Chat['kind'], me: Account, others: Person[], title = ''): string {
    const id = randomUUID();
    // The chat must be stored before its members, whose rows refer to it. The values follow the
    // column order of the table.
    this.#run('INSERT INTO chats VALUES (?, ?, ?, ?)', id, title, kind, me.userId);
    for (const person of [me.userId, ...others.map((one) => one.id)])
      this.#run('INSERT INTO members (chat, person) VALUES (?, ?)', id, person);
    this.#tell(id);
    return id;
  }

  /**
   * Keeps the member row and marks it, so that the name can still be used in titles.
   */
  #leave({ userId, name }: Account, id: string): void {
    this.#note(id, `${name} left.`);
    this.#run('UPDATE members SET gone = 1, pinned = 0 WHERE chat = ? AND person = ?', id, userId);
    this.#tell(id);
  }

  #note(chat: string, text: string): void {
    this.#run('INSERT INTO lines (chat, at, text) VALUES (?, ?, ?)', chat, Date.now(), text);
  }

  /**
   * Takes unchecked input: anything but an array gives an empty list, and unknown or repeated ids
   * disappear. The order is that of the store, not of the request.
   */
  #people(ids: unknown): Person[] {
    const wanted = new Set(Array.isArray(ids) ? ids : []);
    return this.#store.people().filter(({ id }) => wanted.has(id));
  }

  #members = (chat: string): string[] =>
    this.#all<{ person: string }>('SELECT person FROM members WHERE chat = ? AND gone = 0', chat).map(
      ({ person }) => person,
    );

  #tell(chat: string): void {
    for (const person of this.#members(chat)) this.#wake(person);
  }

  #wake(person: string): void {
    // Goes through a copy, because a callback may add or remove watchers while this runs.
    for (const hear of [...(this.#watchers.get(person) ?? [])]) hear();
  }

  /**
   * `Found` is a promise by the caller about the selected columns; nothing checks it.
   */
  #all<Found>(sql: string, ...values: SQLInputValue[]): Found[] {
    return this.#data.prepare(sql).all(...values) as Row[] as Found[];
  }

  #run = (sql: string, ...values: SQLInputValue[]) => this.#data.prepare(sql).run(...values);
}
