import { afterEach, expect, test, vi } from 'vitest';
import { BrowsingHistoryStore } from './browsing-history.ts';
import { storageFor } from './storage.ts';
import { TabPlaces } from './tab-places.ts';

afterEach(() => void vi.useRealTimers());

test('scroll positions and the places of films are restored after a restart, unless the tab now shows another page', () => {
  vi.useFakeTimers();
  const storage = storageFor({ privateSessionId: 'places' });
  const start = () => new BrowsingHistoryStore(null, Date.now, new TabPlaces(storage));
  const [url, other] = ['https://a.test/long', 'https://a.test/other'];
  const [first, beside] = [start(), start()]; // two windows
  for (const [history, tabId] of [
    [first, 't1'],
    [first, 't2'],
    [beside, 't3'],
    [beside, 't4'],
  ] as const) {
    history.recordTabNavigation(tabId, { entries: [url], index: 0 });
    history.recordTabScroll(tabId, url, { x: 0, y: 700 });
  }
  first.recordTabScroll('t2', url, { x: 0, y: 0, film: [1, 200] });
  beside.recordTabScroll('t4', url, { x: 0, y: 0 });
  vi.runAllTimers();
  const next = start();
  const scrolled = { x: 0, y: 700 };
  expect(['t1', 't2', 't3', 't4'].map((tabId) => next.tabPlace(tabId, url)?.scroll)).toEqual([
    scrolled,
    { x: 0, y: 0, film: [1, 200] },
    scrolled,
    undefined,
  ]);
  expect(next.tabPlace('t1', other)).toBeNull();
});
