/*
 * Checks the helpers that order task rows, compute the range of history to clear, and order the
 * tabs of another device. They get fixed input, including the current time, so nothing is rendered
 * and no clock is read.
 */
import { expect, test } from 'vitest';
import { inOrder } from './devices/use-devices.ts';
import { clearRange } from './history.tsx';
import { orderTaskRows } from './task-manager.tsx';

test('sleeping tabs come last in the same order, or are left out', () => {
  const row = (name: string, cpu: number, hibernated = false) => ({ id: name, name, cpu, memMb: 0, hibernated });
  // Comparing plain character codes would put Zeta before eta and beta before Álpha, so these
  // names show that case and accents don't decide the order.
  const rows = [row('beta', 1), row('Zeta', 0, true), row('Álpha', 5), row('eta', 0, true)];
  const shown = (key: 'name' | 'cpu', dir: 'asc' | 'desc', all = true) =>
    orderTaskRows(rows, { key, dir }, all)
      .map(({ name }) => name)
      .join(' ');
  // Both sleeping tabs have cpu 0, so they keep their order from `rows`.
  expect(shown('cpu', 'desc')).toBe('Álpha beta Zeta eta');
  expect(shown('name', 'asc')).toBe('Álpha beta eta Zeta');
  expect(shown('name', 'desc', false)).toBe('beta Álpha');
});

test('a time range ends now, and today starts at local midnight', () => {
  // Months count from 0, so this is 3 May, in local time like the expected values.
  const now = new Date(2026, 4, 3, 10, 30).getTime();
  expect(clearRange('hour', now)).toEqual({ from: new Date(2026, 4, 3, 9, 30).getTime(), to: now });
  expect(clearRange('today', now)).toEqual({ from: new Date(2026, 4, 3).getTime(), to: now });
  expect(clearRange('all', now)).toBeNull();
});

test("another device's tabs are listed in the order of its sidebar", () => {
  const tab = (id: string, app: string, order: number) => [id, { id, app, order, url: '', title: '' }] as const;
  // 'loose' has the lowest order but comes last, since the position of its app in `apps` counts
  // before the order within an app.
  const tabs = new Map([tab('loose', 'ungrouped', 1), tab('second', 'group', 3), tab('first', 'group', 2)]);
  const apps = [
    { id: 'group', title: 'Work' },
    { id: 'ungrouped', title: '' },
  ];
  expect(inOrder(tabs, apps).map(({ id }) => id)).toEqual(['first', 'second', 'loose']);
});
