/*
 * Exercises the history store through its public methods, with the storage of a private session
 * and a clock that moves only when a test moves it. Each test builds a fresh store, feeds it
 * visits, imports or closed tabs, and checks what it then reads, finds or hands back. The cases
 * include the edges: expiry, a full list, very long addresses and secrets in addresses.
 */
import { expect, test, vi } from 'vitest';
import { mkTab } from './app-model.ts';
import { BrowsingHistoryStore } from './browsing-history.ts';
import { storageFor } from './storage.ts';

const DAY = 86_400_000;
const NOW = 1_800_000_000_000;
/**
 * Gives each store a session of its own, so that no test reads another's visits. The test with a
 * later window reuses the current number to join the same session.
 */
let sessions = 0;

function setUp() {
  // An object, since the store's clock function must see the time that a test sets later.
  const clock = { now: NOW };
  const storage = storageFor({ privateSessionId: `test-${++sessions}` });
  return { history: new BrowsingHistoryStore(storage, () => clock.now), clock };
}

// Login, fragment and secret parameters are dropped, even when written as Code, while q=1 stays.
// Undefined means that nothing is saved.
test.each([
  ['https://ada:pw@site.test/a?q=1&access_token=x#part', 'https://site.test/a?q=1'],
  ['https://site.test/?Code=5&state=6', 'https://site.test/'],
  ['about:blank', undefined],
  ['file:///etc/passwd', undefined],
])('a visit to %s is saved as %s', (url, kept) => {
  const { history } = setUp();
  history.recordNavigation({ url, title: ' A\u0007 page ' });
  expect(history.read().history.map((entry) => [entry.url, entry.title])).toEqual(kept ? [[kept, 'A page']] : []);
});

test('revisiting a page moves it to the top, and old visits expire', () => {
  const { history, clock } = setUp();
  history.recordNavigation({ url: 'https://a.test/', title: 'A' });
  history.recordNavigation({ url: 'https://b.test/' });
  clock.now += DAY;
  // The fragment is dropped, so this is the second visit to the same address.
  history.recordNavigation({ url: 'https://a.test/#again', title: 'A' });
  history.updateTitle('https://b.test/', 'Be\u0301es');
  expect(history.search('', 10)).toMatchObject([
    { url: 'https://a.test/', visitCount: 2 },
    { url: 'https://b.test/', title: 'Be\u0301es' },
  ]);
  // Case, outer spaces and accents don't matter, nor whether an accent is a separate character, as
  // in the title above.
  for (const query of [' B.TEST ', 'bees', 'Bées']) expect(history.search(query)).toHaveLength(1);
  // Now the visit to a.test is 1 ms short of 90 days old and stays; b.test, a day older, is gone.
  clock.now += 90 * DAY - 1;
  expect(history.search()).toMatchObject([{ url: 'https://a.test/' }]);
  clock.now -= DAY; // someone corrects the clock
  history.recordNavigation({ url: 'https://c.test/' });
  history.recordNavigation({ url: 'https://a.test/' });
  // Both visits have the same time, so the order comes from which was recorded last.
  expect(history.search()).toMatchObject([{ url: 'https://a.test/', visitCount: 3 }, { url: 'https://c.test/' }]);
});

test('a site that generates endless addresses does not push out visits to other sites', () => {
  const { history } = setUp();
  for (let page = 0; page < 50; page++) history.recordNavigation({ url: `https://kept.test/${page}` });
  const long = 'x'.repeat(1_000_000);
  for (let step = 0; step < 12; step++) history.recordNavigation({ url: `https://evil.test/${step}?${long}#${long}` });
  const evil = (step: number) => ({
    url: `https://evil.test/${step}?${long.slice(0, 1900)}`,
    title: long.slice(0, 500),
  });
  // These visits are as new as the kept ones or newer, so dropping by age alone wouldn't spare the
  // kept ones.
  history.importMany(
    Array.from({ length: 4000 }, (_, step) => ({ ...evil(step), lastVisitedAt: NOW + step, visitCount: 1 })),
  );
  for (let step = 4000; step < 4100; step++) history.recordNavigation(evil(step));
  expect(history.search('kept.test')).toHaveLength(50);
  // 4100 addresses and titles of about 2400 characters a pair would take some 9.8 million, so part
  // of them must have been dropped.
  expect(JSON.stringify(history.read()).length).toBeLessThan(8_100_000);
});

test("a window opened later in a private session gets the session's history", async () => {
  const { history, clock } = setUp();
  history.recordNavigation({ url: 'https://a.test/', title: 'A' });
  history.recordNavigation({ url: 'https://b.test/' });
  history.remove(history.search('b.test')[0]!.id);
  clock.now += DAY;
  const later = new BrowsingHistoryStore(storageFor({ privateSessionId: `test-${sessions}` }), () => clock.now);
  // The session's history may arrive with a delay, so the check is repeated until it holds. The
  // removed b.test must not come back.
  await vi.waitFor(() => expect(later.search()).toMatchObject([{ url: 'https://a.test/', title: 'A' }]));
});

test('an import adds plausible visits once, as far as there is room, and can be undone', () => {
  const { history } = setUp();
  history.recordNavigation({ url: 'https://known.test/' });
  const visit = (url: string, lastVisitedAt = NOW - DAY) => ({ url, title: '', lastVisitedAt, visitCount: 0 });
  const result = history.importMany([
    visit('https://known.test/'),
    visit('https://new.test/'),
    visit('https://new.test/'),
    visit('ftp://x.test/'),
    visit('https://future.test/', NOW + DAY + 1),
    visit('https://old.test/', NOW - 91 * DAY),
  ]);
  // known.test and the second new.test are duplicates. The ftp address, the time 1 ms past the
  // one-day tolerance and the visit of 91 days ago are rejected.
  expect(result).toMatchObject({ added: 1, duplicates: 2, rejected: 3 });
  history.rollbackImport(result.addedIds);
  expect(history.search()).toHaveLength(1);
  // 2000 candidates are over the limit of 10,000, and known.test occupies one place: 9999 fit, and
  // 2000 + 1 are rejected.
  expect(
    history.importMany(Array.from({ length: 12_000 }, (_, index) => visit(`https://${index}.test/`))),
  ).toMatchObject({ added: 9999, rejected: 2001 });
});

test('a full history drops only its oldest visit for each new one', () => {
  const { history } = setUp();
  const words = 'as long as usual '.repeat(10);
  history.importMany(
    Array.from({ length: 10_000 }, (_, index) => ({
      url: `https://${index}.test/${words.replaceAll(' ', '-')}`,
      title: words,
      lastVisitedAt: NOW - index * 1000,
      visitCount: 1,
    })),
  );
  // Index 9999 is the oldest, so it makes room and 9998 becomes the last.
  history.recordNavigation({ url: 'https://new.test/' });
  const { history: kept } = history.read();
  expect([kept.length, kept[0]!.url, kept.at(-1)!.url.slice(0, 17)]).toEqual([
    10_000,
    'https://new.test/',
    'https://9998.test',
  ]);
});

test('a closed tab keeps its history and scroll positions, and is stored without secrets', () => {
  const { history } = setUp();
  const tab = { ...mkTab('https://d.test/?code=5#/inbox'), title: 'D' };
  const entries = ['https://a.test/', tab.url, 'https://c.test/#access_token=x'];
  const controls = [{ ordinal: 1, kind: 'text', value: 'hello' }];
  history.recordTabNavigation(tab.id, { entries: entries.slice(0, 1), index: 0 });
  history.recordTabScroll(tab.id, entries[0]!, { x: 0, y: 99.6 });
  history.recordTabNavigation(tab.id, { entries, index: 1 });
  history.recordTabScroll(tab.id, entries[0]!, { x: 0, y: 5 }); // too late: the tab has moved on
  // The tab shows #/inbox, not #/sent, so this sample is ignored.
  history.recordTabFormState(tab.id, 'https://d.test/?code=5#/sent', { url: 'https://d.test/?code=5#/sent', controls });
  expect(history.tabPlace(tab.id, tab.url)?.form).toBeUndefined();
  history.recordTabFormState(tab.id, tab.url, { url: tab.url, controls });
  const way = { entries, index: 1, scroll: [{ x: 0, y: 100 }, null, null], form: { url: tab.url, controls } };
  const entry = history.recordClosedTab(tab);
  expect(entry).toMatchObject({ url: tab.url, navigation: way });
  // The stored copy lacks the code and the access token, in the form's address too, but keeps
  // #/inbox.
  expect(history.recentlyClosed()).toMatchObject([
    {
      url: 'https://d.test/#/inbox',
      navigation: {
        ...way,
        entries: ['https://a.test/', 'https://d.test/#/inbox', 'https://c.test/'],
        form: { url: 'https://d.test/#/inbox', controls },
      },
    },
  ]);
  expect(history.popRecentlyClosed()).toEqual(entry);
  expect(history.popRecentlyClosed()).toBeNull();

  const long = Array.from({ length: 41 }, (_, index) => `https://a.test/${index}`);
  history.recordTabNavigation(tab.id, { entries: long, index: 20 });
  history.recordClosedTab({ ...tab, url: long[20]! });
  // Of 41 pages, 20 remain: 15 before the current one, the current one and 4 after it, so the
  // index falls from 20 to 15.
  expect(history.recentlyClosed()[0]?.navigation).toEqual({ entries: long.slice(5, 25), index: 15 });
});

test('closing an app with all its tabs counts as one change', () => {
  const { history } = setUp();
  let changes = 0;
  history.subscribe(() => changes++);
  const entries = history.recordClosedTabs(
    ['https://a.test/', 'about:blank', 'https://b.test/'].map((url) => mkTab(url)),
  );
  expect(entries.map((entry) => entry?.url)).toEqual(['https://a.test/', undefined, 'https://b.test/']);
  expect(history.recentlyClosed().map(({ url }) => url)).toEqual(['https://b.test/', 'https://a.test/']);
  expect(changes).toBe(1);
});
