import { expect, test } from 'vitest';
import {
  advanceClosedTabNavigationReplay,
  beginClosedTabNavigationReplay,
  isClosedTabNavigationReplay,
} from './recently-closed-navigation.ts';

const [a, b, c] = ['https://a.test/', 'https://b.test/', 'https://c.test/'] as const;

test('a reopened tab loads its pages in order, goes back to the one it showed and gets its place in it', () => {
  const form = { url: b, controls: [{ ordinal: 0, kind: 'text', value: 'hello' }] };
  expect(
    beginClosedTabNavigationReplay('t1', { entries: [a, b, c], index: 1, scroll: [null, { x: 0, y: 50 }, null], form }),
  ).toBe(a);
  expect([a, b, c, b].map((url) => advanceClosedTabNavigationReplay('t1', url))).toEqual([
    { kind: 'load', url: b },
    { kind: 'load', url: c },
    { kind: 'back' },
    { kind: 'done', url: b, scroll: { x: 0, y: 50 }, form },
  ]);
  expect(isClosedTabNavigationReplay('t1')).toBe(false);
});

test('a page that leads elsewhere now ends it; one page without a place needs none', () => {
  beginClosedTabNavigationReplay('t1', { entries: [a, b], index: 0 });
  expect(advanceClosedTabNavigationReplay('t1', c)).toEqual({ kind: 'done' });
  expect(beginClosedTabNavigationReplay('t2', { entries: [a], index: 0 })).toBeNull();
  expect(advanceClosedTabNavigationReplay('t2', a)).toBeNull();
});
