/*
 * Runs history keepers on storage made of a plain map and checks what survives saving, closing and
 * damage. Most tests take a disk, start one or more windows on it, make changes, save, and then
 * look at the stored text or at what a newly started window reads. All starts of one disk share
 * its values, but each has its own name for locks and messages, so it behaves like a new run of
 * the program. Timing matters: messages between windows and the granting of the writer's lock are
 * asynchronous, so tests wait for them.
 */
import { expect, test, vi } from 'vitest';
import { HISTORY_STORAGE_KEY, HistoryKeeper } from './history-keeper.ts';
import type { PageStorage } from './storage.ts';

const NOW = 1_800_000_000_000;
/**
 * Counts across all disks, since a keeper never gives its lock back. With a repeated name, the
 * next window would wait for that lock forever.
 */
let starts = 0;

/** Storage shared by the windows of all runs of the program. */
function disk({ room = Infinity, stored = 0 } = {}) {
  const values = new Map<string, string>();
  const clock = { now: NOW };
  // Each visit is a millisecond later than the one before, so the order of creation is also the
  // order in time.
  const visit = (name: string | number, title = '') => ({
    id: `h-${name}`,
    url: `https://${name}.test/`,
    title,
    lastVisitedAt: clock.now++,
    visitCount: 1,
  });
  // Reversed because the record lists the newest visit first. A visit takes about 100 characters,
  // so 1000 of them exceed the length from which only changes are written, and 100 do not.
  if (stored > 0)
    values.set(
      HISTORY_STORAGE_KEY,
      JSON.stringify({
        version: 1,
        recentlyClosed: [],
        history: Array.from({ length: stored }, (_, index) => visit(`old-${index}`)).reverse(),
      }),
    );
  const start = async (windows = 1) => {
    const name = `disk-${++starts}`;
    const heard = new Map<HistoryKeeper | null, (key: string) => void>();
    const open = () => {
      let own: HistoryKeeper | null = null;
      const storage: PageStorage = {
        name,
        isLasting: true,
        keys: () => [...values.keys()],
        getItem: (key) => values.get(key) ?? null,
        setItem(key, value) {
          if (value.length > room) throw new Error('no room');
          values.set(key, value);
          // The window that writes is not told, just as browsers report storage changes only to
          // other windows.
          for (const [window, hear] of heard) if (window !== own) hear(key);
        },
        removeItem: (key) => void values.delete(key),
        onChange: (listener) => {
          // The keeper subscribes within its constructor, when "own" is still null. Waiting for
          // the microtask registers it under the finished keeper, so that setItem can recognize
          // it.
          queueMicrotask(() => heard.set(own, listener));
          return () => {};
        },
      };
      return (own = new HistoryKeeper(
        storage,
        () => clock.now,
        () => {},
      ));
    };
    const all = Array.from({ length: windows }, open);
    await vi.waitFor(async () =>
      expect((await navigator.locks.query()).held?.some((lock) => lock.name?.startsWith(name))).toBe(true),
    ); // one window saves for all
    return all as [HistoryKeeper, ...HistoryKeeper[]];
  };
  return { start, values, clock, visit };
}

const names = (keeper: HistoryKeeper) => keeper.read().history.map(({ id }) => id.slice(2));

test.each([0, 1000])('two windows browsing at once lose no visits, with %i already stored', async (stored) => {
  const { start, values, visit } = disk({ stored });
  const [first, second] = (await start(2)) as [HistoryKeeper, HistoryKeeper];
  for (let count = 0; count < 5; count++) {
    first.change({ visit: visit(`a${count}`) });
    second.change({ visit: visit(`b${count}`) });
  }
  const both = ['b4', 'a4', 'b3', 'a3', 'b2', 'a2', 'b1', 'a1', 'b0', 'a0'];
  // Sorted, because this is about no visit being lost, not about their order.
  await vi.waitFor(() =>
    expect([names(first), names(second)].map((list) => list.slice(0, 10).sort())).toEqual([
      both.toSorted(),
      both.toSorted(),
    ]),
  );
  first.save();
  const late = visit('late');
  second.change({ visit: late }); // and both windows close before the first learns of it
  // The message about the late visit has not been delivered yet, so the first window saves without
  // it. The second is not the writer, but as it is leaving, it stores the visit under its own key.
  first.save(true);
  second.save(true);
  const [next] = await start();
  expect(names(next!).slice(0, 11).sort()).toEqual([...both, 'late'].sort());
  expect(names(next!)).toHaveLength(stored + 11);
  next!.save();
  // With a long record, the record stays and the changes lie beside it under one key. A short one
  // is rewritten whole and leaves no other key. The keys of the closed windows are gone in both
  // cases.
  expect([...values.keys()]).toHaveLength(stored > 0 ? 2 : 1);
});

test('a long history is not rewritten on every visit, but immediately when something is deleted', async () => {
  const { start, values, visit } = disk({ stored: 1000 });
  const before = values.get(HISTORY_STORAGE_KEY);
  const [window] = await start();
  for (let count = 0; count < 50; count++)
    window.change({ visit: { ...visit('secret', `${count} s left`), lastVisitedAt: NOW + 5000 } });
  window.save();
  expect(values.get(HISTORY_STORAGE_KEY)).toBe(before);
  expect([...values.values()].join().match(/s left/g)).toHaveLength(1);
  expect(names((await start())[0])[0]).toBe('secret');
  // A deletion can't wait among the changes, since the deleted text would remain on disk. It
  // forces the whole record to be written and the window's own key to be removed.
  window.change({ forgotten: ['h-secret'] });
  window.save();
  expect([...values.values()].join()).not.toContain('secret');
  expect(JSON.parse(values.get(HISTORY_STORAGE_KEY)!)).toMatchObject({
    version: 1,
    recentlyClosed: [],
    history: { length: 1000 },
  });
});

test('when storage is full, the oldest visits are dropped and the window keeps working', async () => {
  // Each failed attempt drops the oldest tenth, from 101 visits to 90, 81 and so on, until the
  // text fits into 5000 characters.
  const { start, values, visit } = disk({ stored: 100, room: 5000 });
  const [window] = await start();
  window.change({ visit: visit('new') });
  window.save();
  const kept = JSON.parse(values.get(HISTORY_STORAGE_KEY)!).history;
  expect(kept[0].id).toBe('h-new');
  expect(kept.length).toBeGreaterThan(30);
  // Here even an empty record doesn't fit, so saving gives up and the visit remains in memory.
  const none = disk({ room: 0 });
  const [other] = await none.start();
  other.change({ visit: visit('kept') });
  other.save(true);
  expect(names(other)).toEqual(['kept']);
});

test('unreadable history counts as empty, and damaged entries are skipped one by one', async () => {
  const { start, values, visit } = disk();
  for (const [text, kept] of [
    ['{', []],
    ['null', []],
    ['{"version":2}', []],
    [JSON.stringify({ version: 1, history: [{ id: 1 }, visit('good')] }), ['good']],
  ] as const) {
    values.set(HISTORY_STORAGE_KEY, text);
    // Neither entry is a usable change: one has an empty visit and the other is a number. They
    // must not spoil the record beside them.
    values.set(`${HISTORY_STORAGE_KEY}.x`, '[{"at":1,"visit":{}},7]');
    expect(names((await start())[0])).toEqual(kept);
  }
});

test('visits made before the history has loaded are added to it without overwriting anything', async () => {
  const { values, visit } = disk({ stored: 10 });
  const { promise, resolve } = Promise.withResolvers<void>();
  const late = new Map<string, string>();
  const storage: PageStorage = {
    name: 'late',
    isLasting: true,
    loaded: promise,
    keys: () => [...late.keys()],
    getItem: (key) => late.get(key) ?? null,
    setItem: (key, value) => void late.set(key, value),
    removeItem: (key) => void late.delete(key),
    onChange: () => () => {},
  };
  const keeper = new HistoryKeeper(
    storage,
    () => NOW,
    () => {},
  );
  keeper.change({ visit: visit('new') });
  keeper.save();
  // Until the storage has loaded, the keeper doesn't ask to be the writer, so this save does
  // nothing. Otherwise it would put a record with one visit in place of the ten.
  expect([names(keeper), [...late]]).toEqual([['new'], []]);
  // Filled before the promise resolves, because the keeper reads the record again right then.
  for (const [key, value] of values) late.set(key, value);
  resolve();
  await vi.waitFor(() => expect(names(keeper)).toHaveLength(11));
  await vi.waitFor(() => {
    // Repeated on each attempt, since a save does nothing until the lock has been granted.
    keeper.save();
    expect(JSON.parse(late.get(HISTORY_STORAGE_KEY)!).history).toHaveLength(11);
  });
});
