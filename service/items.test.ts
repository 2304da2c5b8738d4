/*
 * Checks which changes `Items` accepts and what `since` reports afterwards, each test on a fresh
 * database in memory. A change counts if `was` equals the stored version, or if the same writer
 * sends a higher turn. Accepted changes raise the version by one; the others leave the item as it
 * was.
 */
import { expect, test } from 'vitest';
import { type ItemChange, Items } from './items.ts';

const notes = { person: 'ada', app: 'notes' };
const change = (writer: string, turn: number, was: number, value: unknown): ItemChange => ({
  ...{ id: 'note', writer, turn, was, value },
});

test('a change counts if its page knew of the last one, and only once', () => {
  const items = new Items();
  const write = (...given: Parameters<typeof change>) => {
    items.change(notes, [change(...given)]);
    return items.since(notes, 0).items[0]!.value;
  };
  expect(write('a', 1, 0, 'Milk')).toBe('Milk');
  expect(write('a', 3, 0, 'Milk, eggs')).toBe('Milk, eggs'); // the page typed on before it had an answer
  expect(write('a', 2, 0, 'Milk, egg')).toBe('Milk, eggs'); // late
  expect(write('b', 1, 1, 'Bread')).toBe('Milk, eggs'); // from a page that knows only the first version
  expect(write('b', 2, 2, 'Milk, eggs, bread')).toBe('Milk, eggs, bread');
  // Bread made version 3 with writer b, so neither the version 2 known here nor the higher turn of
  // a helps.
  expect(write('a', 4, 2, null)).toBe('Milk, eggs, bread');
  expect(write('a', 5, 3, null)).toBeNull();
});

test('pages learn what has changed since their version, in the order of creation, and only about their own items', () => {
  const items = new Items();
  const first = [1, 2].map((id) => ({ ...change('a', id, 0, id), id: `${id}` }));
  expect(items.change(notes, first)).toBe(true);
  const { version } = items.since(notes, 0);
  items.change(notes, [{ ...change('a', 3, 0, 'new'), id: '3' }]);
  items.change(notes, [{ ...change('a', 4, 1, 'changed'), id: '1' }]);
  // Item 1 has version 4 and item 3 has version 3, yet 1 comes first, because an update keeps its
  // row's place.
  expect(items.since(notes, version).items.map(({ value }) => value)).toEqual(['changed', 'new']);
  // Neither repeat has a turn above the stored one, 4 and 2.
  expect(items.change(notes, first)).toBe(false);
  for (const other of [
    { ...notes, person: 'bob' },
    { ...notes, app: 'tasks' },
  ])
    expect(items.since(other, 0)).toEqual({ version: 0, items: [] });
});
