/**
 * The items of a small app, such as notes or tasks. The service keeps them, so they are the same in every window and on every device.
 * Changes are sent at once. While the service can't be reached, they wait in this browser.
 */
import type { ItemWish, OwnItems } from '../app-items.ts';
import type { ItemChange, ItemNews } from '../items.ts';
import { byId, kept, make, newId } from './app.ts';

type Options<Value> = {
  /** Called when another window or device has changed something. */
  changed(): void;
  /**
   * Called if an item was changed both here and elsewhere, and neither page knew of the other. Returns what it becomes; by default, the
   * change made here wins.
   */
  both?(theirs: Value, mine: Value, id: string): Value;
  /** What new users find. */
  first?: Value;
  /** Earlier versions kept everything in this browser, under this name. `prefix` makes ids unique. */
  earlier: { name: string; read(value: unknown, prefix: string): [id: string, value: Value][] };
};

const PATH = '/items';
const MOVER = 'mover';
const AGAIN_MS = 3000;
const PATIENCE_MS = 10_000;
/** In characters, for the changes in one request. */
const MOST_AT_ONCE = 1_000_000;
/** A request this short is completed even if the page is closed right away. */
const SHORT = 10_000;

export function items<Value>({ changed, both = (_, mine) => mine, first, earlier }: Options<Value>) {
  const given = JSON.parse(byId('items')!.textContent) as OwnItems;
  const { person } = given;
  const saved = new Map(given.items.map((item) => [item.id, item]));
  /** By their key in the browser's storage, where pages that were closed may have left some. */
  const unsaved = new Map<string, ItemChange>();
  const prefix = `unsaved:${person}:`;
  const writer = newId();
  let since = given.version;
  let turn = 0;
  let hasRoom = true;

  const set = (id: string, value: Value | null): void => {
    const key = `${prefix}${writer}:${id}`;
    const change = { id, value, writer, turn: ++turn, was: saved.get(id)?.version ?? 0 };
    unsaved.set(key, change);
    try {
      localStorage.setItem(key, JSON.stringify(change));
      hasRoom = true;
    } catch {
      hasRoom = false;
    }
    void send();
  };

  const take = ({ version, items: news }: ItemNews): void => {
    since = version;
    for (const item of news) saved.set(item.id, item);
    for (const [key, change] of [...unsaved]) {
      const item = saved.get(change.id);
      const isOwn = item?.writer === change.writer;
      const isOnItsWay = !item || (isOwn ? item.turn < change.turn : item.version === change.was);
      if (isOnItsWay) continue;
      unsaved.delete(key);
      localStorage.removeItem(key);
      if (isOwn || change.value === null) continue;
      const [theirs, mine] = [item.value, change.value] as [Value | null, Value];
      const value = theirs === null ? mine : both(theirs, mine, change.id);
      if (JSON.stringify(value) !== JSON.stringify(theirs)) set(change.id, value);
    }
    if (old !== null && ![...unsaved.values()].some((change) => change.writer === mover.value))
      for (const name of [earlier.name, MOVER]) localStorage.removeItem(name);
    if (news.some((item) => item.writer !== writer)) changed();
  };

  const status = make('p', { className: 'unsaved', role: 'status' });
  document.querySelector('main')!.append(status);
  let isSending = false;
  let isAsked = false;
  let again: ReturnType<typeof setTimeout>;
  /** Sends what is unsaved, and asks for what is new. */
  const send = async (): Promise<void> => {
    isAsked = true;
    if (isSending) return;
    isSending = true;
    clearTimeout(again);
    let news: ItemNews | null = null;
    try {
      while (isAsked || unsaved.size > 0) {
        isAsked = false;
        news = await exchange({ person, since, changes: someOf(unsaved.values()) });
        if (!news) break;
        take(news);
      }
    } finally {
      isSending = false;
    }
    const until = hasRoom ? 'Your changes are kept in this browser until then.' : 'Keep this page open until then.';
    status.textContent = unsaved.size > 0 ? `Not saved yet. Trying again… ${until}` : '';
    if (!news) again = setTimeout(send, AGAIN_MS);
  };

  for (const key of Object.keys(localStorage)) {
    const change = key.startsWith(prefix) && kept<ItemChange | null>(key, null).value;
    if (change) unsaved.set(key, change);
  }
  // What an earlier version has left stays here until the service has all of it. A second attempt must look like the first.
  const old = kept<unknown>(earlier.name, null).value;
  const mover = kept(MOVER, writer);
  if (old !== null) {
    mover.save();
    for (const [id, value] of earlier.read(old, mover.value))
      unsaved.set(`${mover.value}:${id}`, { id, value, writer: mover.value, turn: 1, was: 0 });
  }
  if (saved.size + unsaved.size === 0 && first !== undefined) set('first', first);
  if (unsaved.size > 0) void send();
  const hear = (version: number | null) => {
    if (version === null || version > since) void send();
  };
  follow(hear, () => hear(null)); // who signs out while this page is still connecting gets no connection

  return {
    /** In the order in which they were created. */
    all(): Map<string, Value> {
      const all = new Map<string, unknown>();
      for (const { id, value } of [...saved.values(), ...unsaved.values()]) all.set(id, value);
      return new Map([...all].filter((entry): entry is [string, Value] => entry[1] !== null));
    },
    /** Null deletes the item. */
    set,
  };
}

/**
 * Calls `hear` with the newest version, first once there is a connection. Null: somebody has signed out. `lost`: there is no connection, or
 * not any more.
 */
export function follow(hear: (version: number | null) => void, lost = () => {}): void {
  const line = new WebSocket(`wss://${location.host}${PATH}`);
  line.onmessage = ({ data }) => {
    const frame = JSON.parse(data);
    if ('emit' in frame) hear(frame.data);
  };
  line.onclose = () => {
    lost();
    setTimeout(follow, AGAIN_MS, hear, lost);
  };
}

/** Null if there was no proper answer. */
async function exchange(wish: ItemWish): Promise<ItemNews | null> {
  const body = JSON.stringify(wish);
  try {
    const response = await fetch(PATH, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body,
      signal: AbortSignal.timeout(PATIENCE_MS),
      keepalive: body.length < SHORT,
    });
    if (response.status === 401) location.reload(); // somebody has signed out, and the page must not show this anymore
    return response.ok ? await response.json() : null;
  } catch {
    return null;
  }
}

/** As many as fit into one request, but at least one. */
function someOf(changes: Iterable<ItemChange>): ItemChange[] {
  const some: ItemChange[] = [];
  let length = 0;
  for (const change of changes) {
    length += JSON.stringify(change).length;
    if (some.length > 0 && length > MOST_AT_ONCE) break;
    some.push(change);
  }
  return some;
}
