/*
 * Checks how stepRows marks rows across two changes of a list, with each state written as text
 * such as "b:exit".
 */
import { expect, test } from 'vitest';
import { stepRows } from './transitions.tsx';

const items = (ids: string) => [...ids].map((id) => ({ id }));
const shown = (rows: ReturnType<typeof stepRows>) =>
  rows.map(({ item, cls }) => item.id + (cls && `:${cls}`)).join(' ');

test('rows animate in and out in place, and can return while leaving', () => {
  const start = items('abc').map((item) => ({ item, cls: '' as const }));
  const without = stepRows(start, items('acd'));
  expect(shown(without)).toBe('a b:exit c d:enter');
  // Coming back while leaving clears b's mark, whereas d keeps its unfinished "enter".
  expect(shown(stepRows(without, items('abcd')))).toBe('a b c d:enter');
});
