/*
 * Checks the rules for two tabs side by side on plain objects, without a browser. A small set of
 * tabs and two base splits, one full and one with an empty right pane, are passed through the
 * functions, sometimes one after another, as when a routed tab is closed again. `toBe` is used
 * where the same object has to come back.
 */
import { expect, test } from 'vitest';
import type { ChromeTab } from './records.ts';
import {
  clampRatio,
  fillPane,
  otherHalf,
  paneFrameCss,
  paneRect,
  reconcileSplit,
  routeActiveIntoPane,
  splitWith,
  survivingTab,
  swapPanes,
} from './split.ts';

const tab = (id: string, more: Partial<ChromeTab> = {}) =>
  ({ id, title: id, url: `https://${id}.test/`, hibernated: false, crashed: false, ...more }) as ChromeTab;
const tabs = [tab('a'), tab('b'), tab('c'), tab('asleep', { hibernated: true }), tab('crashed', { crashed: true })];
const split = { left: 'a', right: 'b', ratio: 0.3 };
const half = { left: 'a', right: null, ratio: 0.5 };

test('the split ratio stays within its limits, even for invalid input', () => {
  // 0.33333 shows the rounding to four decimals, and NaN the fallback to equal halves.
  expect([0.1, 0.95, 0.33333, Number.NaN].map(clampRatio)).toEqual([0.2, 0.8, 0.3333, 0.5]);
});

test.each([
  ['both panes usable', split, split],
  ['a pane without its tab', { ...split, right: 'gone' }, null],
  ['a sleeping pane', { ...split, right: 'asleep' }, null],
  ['a crashed pane', { ...split, left: 'crashed' }, null],
  ['an empty right pane', half, half],
])('%s', (_, given, kept) => {
  expect(reconcileSplit({ tabs, activeTabId: 'a', split: given })).toEqual(kept);
});

test('a newly active tab fills the empty pane, or else replaces the focused one', () => {
  // Both states get the same split, so only the change of the active tab can have an effect.
  const go = (from: string, to: string, shown: typeof split | typeof half) =>
    routeActiveIntoPane({ activeTabId: from, split: shown }, { activeTabId: to, split: shown });
  expect(go('a', 'c', half)).toMatchObject({ left: 'a', right: 'c' });
  expect(go('b', 'c', split)).toMatchObject({ left: 'a', right: 'c' });
  expect(go('a', 'c', split)).toMatchObject({ left: 'c', right: 'b' });
  // "b" already has a pane, so only the focus moves and the split is returned as it is.
  expect(go('a', 'b', split)).toBe(split);
});

test.each([
  ['one half is closed', 'a', 'c', ['b', 'c'], 'b'],
  ['the half without the focus is closed', 'a', 'a', ['a', 'c'], null],
  ['another tab is picked', 'a', 'c', ['a', 'b', 'c'], null],
  ['something new comes in its place', 'a', 'new', ['b', 'new'], null],
])('the other half after %s', (_, before, after, left, other) => {
  // `left` lists the tabs that remain, so "a" counts as closed only where it is missing from the
  // list.
  const next = { tabs: left.map((id) => tab(id)), activeTabId: after, split };
  expect(otherHalf({ tabs, activeTabId: before, split }, next)).toBe(other);
});

test('after a new tab in one half is closed, the user continues where it was opened', () => {
  // "new" takes the pane of "a", which gives left "new", right "b", and a `newest` that remembers
  // "a".
  const shown = routeActiveIntoPane({ activeTabId: 'a', split }, { activeTabId: 'new', split });
  const previous = { tabs: [...tabs, tab('new')], activeTabId: 'new', split: shown };
  expect(otherHalf(previous, { tabs, activeTabId: 'c', split: shown })).toBe('a');
  // Here "b" is closed, not the newest tab, so the plain rule applies and the other pane's tab,
  // "new", is next.
  expect(
    otherHalf({ ...previous, activeTabId: 'b' }, { tabs: [tab('a'), tab('new')], activeTabId: 'a', split: shown }),
  ).toBe('new');
});

test('panes can be filled, swapped, opened, and closed', () => {
  expect(fillPane({ activeTabId: 'a', split: half }, 'a')).toBe(half);
  expect(fillPane({ activeTabId: 'b', split }, 'c')).toMatchObject({ left: 'a', right: 'c' });
  expect(swapPanes({ split })).toEqual({ left: 'b', right: 'a', ratio: 0.7 });
  expect(survivingTab({ split, activeTabId: 'b' })).toBe('b');
  const opened = splitWith({ tabs, activeTabId: 'a', split: null }, 'asleep');
  // The split survives only because `splitWith` also woke "asleep" in the tabs it returned.
  expect(reconcileSplit({ ...opened, activeTabId: 'a' })).toEqual({ left: 'a', right: 'asleep', ratio: 0.5 });
  expect(splitWith({ tabs, activeTabId: 'a', split }, 'a').split).toEqual(half);
});

test('panes have a gap between them', () => {
  // A ratio of 0.25 gives whole percentages, so the expected strings contain no rounding noise.
  const place = (id: string) =>
    paneFrameCss(paneRect({ split: { ...split, ratio: 0.25 }, activeTabId: 'a' }, id), true);
  expect(place('a')).toEqual({ left: '0%', width: 'calc(25% - 5px)' });
  expect(place('b')).toEqual({ left: 'calc(25% + 5px)', width: 'calc(75% - 5px)' });
  expect(paneRect({ split, activeTabId: 'a' }, 'c').visible).toBe(false);
});
