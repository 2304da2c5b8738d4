import { expect, test } from 'vitest';
import type { ChromeTab } from '../../shared/records.ts';
import { maxLiveTabs, tabsToEvict } from './live-tabs.ts';
import type { ChromeState } from './types.ts';

const tabs = ['a', 'b', 'c', 'd', 'asleep'].map(
  (id) => ({ id, hibernated: id === 'asleep', crashed: false }) as ChromeTab,
);

type Case = { max: number; mru: string[]; split: ChromeState['split']; inUse?: string[]; drawnIn?: string[] };

test.each<[string, Case, string[]]>([
  ['a tab that was never used is evicted first', { max: 3, mru: ['a', 'b', 'd'], split: null }, ['c']],
  ['then the least recently used', { max: 2, mru: ['a', 'b', 'c', 'd'], split: null }, ['d', 'c']],
  [
    'visible tabs stay, even over the limit',
    { max: 1, mru: [], split: { left: 'a', right: 'b', ratio: 0.5 } },
    ['c', 'd'],
  ],
  [
    'the tab left last stays, even if all others are in use',
    { max: 3, mru: ['a', 'closed', 'b'], split: null, inUse: ['c', 'd'] },
    [],
  ],
  [
    'a tab that was drawn in outlasts others, but not the limit',
    { max: 2, mru: ['a', 'b', 'c', 'd'], split: null, drawnIn: ['b', 'd'] },
    ['c', 'd'],
  ],
  ['no limit', { max: Number.POSITIVE_INFINITY, mru: [], split: null }, []],
])('%s', (_, { max, mru, split, inUse, drawnIn }, evicted) => {
  expect(tabsToEvict({ tabs, activeTabId: 'a', split }, mru, max, inUse, new Set(drawnIn))).toEqual(evicted);
});

test.each([
  ['', 12],
  ['0', Number.POSITIVE_INFINITY],
  ['-1', 12],
  ['many', 12],
  ['7.9', 7],
])('a limit of "%s" means %s', (text, cap) => {
  expect(maxLiveTabs(text)).toBe(cap);
});
