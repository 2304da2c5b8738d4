import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { importableSearchEngines } from '../../shared/importable-search-engine.ts';
import type { ImportFolder, TreeFolder } from '../../shared/import-records.ts';
import { settingsFor } from '../../shared/settings.ts';
import { readFirefoxPlacesImport } from './firefox-places.ts';
import { run } from './read-source.thread.ts';
import { discoverBrowserDataSources } from './sources.ts';
import { layProfile, runFirefox, TAKEN_AT } from './testing/profiles.ts';
import { readChromiumHistoryImport } from './visits.ts';

const home = mkdtempSync(join(tmpdir(), 'import-'));
const engines = importableSearchEngines(settingsFor('https://quibnet.test'));
const read = (path: string) => run({ path, engines });
const file = (name: string, content: string | Uint8Array) => {
  writeFileSync(join(home, name), content);
  return join(home, name);
};
let firefox: Record<string, string>;
let chromium: Record<string, string>;
beforeAll(() => {
  firefox = layProfile('firefox', join(home, '.config/mozilla/firefox/abc.default-esr'));
  chromium = layProfile('chromium', join(home, '.config/chromium/Default'));
});
afterAll(() => rmSync(home, { recursive: true }));

const saved = (folders: (ImportFolder | TreeFolder)[]) =>
  folders.flatMap(({ title, bookmarks, rejected }) => [
    ...bookmarks.map(({ url, path }) => `${path ?? title}: ${url}`),
    ...(rejected ? [`${title}: ${rejected} left out`] : []),
  ]);

test('Firefox: imports the folder tree and the last 90 days of history', async () => {
  const answer = await readFirefoxPlacesImport(firefox['places.sqlite']!, TAKEN_AT);
  if (!answer.ok) throw new Error(answer.reason);
  expect(
    answer.folders.map(({ title, parentId }) => [title, answer.folders.find(({ id }) => id === parentId)?.title]),
  ).toEqual([
    ['Bookmarks Toolbar', undefined],
    ['Work', 'Bookmarks Toolbar'],
    ['Projects', 'Work'],
    ['Bookmarks Menu', undefined],
    ['Mozilla Firefox', 'Bookmarks Menu'],
    ['Other Bookmarks', undefined],
    ['Mobile Bookmarks', undefined],
  ]);
  expect(saved(answer.folders)).toEqual(
    expect.arrayContaining([
      'Bookmarks Toolbar: http://fieldnotes.test/2026/quiet-machines',
      'Projects: http://tables.test/plan?view=week',
      'Projects: 1 left out',
      'Other Bookmarks: http://news.test/later',
    ]),
  );
  expect(answer.entries.map(({ url }) => url)).toEqual([
    'http://wiki.test/e-ink',
    'http://papers.test/abs/2611.0417?q=ink',
    'http://fieldnotes.test/2026/quiet-machines',
  ]);
  expect(answer).toMatchObject({ duplicates: 1, rejected: 0, expired: 0, truncated: 0 });
});

test('Firefox: imports the latest changes while it is running, without changing or locking its files', async () => {
  const { 'places.sqlite': places = '' } = layProfile('firefox', join(home, 'running'));
  const before = readFileSync(places);
  using owner = runFirefox(places, (database) =>
    database.exec("UPDATE moz_bookmarks SET title = 'Just now' WHERE id = 12"),
  );
  expect(readFileSync(places).equals(before)).toBe(true); // the change is only in the log
  const log = readFileSync(`${places}-wal`);
  const { reply } = await read(places);
  expect(reply.ok && 'folders' in reply && reply.folders[0]!.bookmarks[0]!.title).toBe('Just now');
  expect([readFileSync(places).equals(before), readFileSync(`${places}-wal`).equals(log)]).toEqual([true, true]);
  owner.exec('DELETE FROM moz_places WHERE id = 1'); // the owner can still write
  expect(readdirSync(tmpdir()).filter((name) => name.startsWith('quib-firefox-places-'))).toEqual([]);
});

test('bookmarks in folders that are too deep, unnamed, or too many move to the nearest folder above', async () => {
  const { 'places.sqlite': places = '' } = layProfile('firefox', join(home, 'deep'));
  using owner = runFirefox(places, (database) => {
    const entry = database.prepare(
      'INSERT INTO moz_bookmarks (id, type, fk, parent, position, title, guid) VALUES (?, ?, ?, ?, 0, ?, ?)',
    );
    for (let depth = 0; depth < 12; depth++)
      entry.run(100 + depth, 2, null, depth ? 99 + depth : 3, depth === 1 ? ' ' : `Level ${depth}`, `level-${depth}`);
    entry.run(200, 1, 5, 111, 'Deepest', 'deepest');
  });
  const answer = await readFirefoxPlacesImport(places);
  const folders = answer.ok ? answer.folders : [];
  expect(folders.map(({ title }) => title)).toEqual(expect.arrayContaining(['Unnamed folder', 'Level 6']));
  expect(folders.find(({ bookmarks }) => bookmarks.some(({ title }) => title === 'Deepest'))?.title).toBe('Level 6');
  owner.exec('SELECT 1');
});

test('Chromium: bookmarks keep their folders, and visit times are converted from its 1601 epoch', async () => {
  const { reply } = await read(chromium.Bookmarks!);
  expect(reply.ok && 'folders' in reply && saved(reply.folders)).toEqual([
    'Bookmarks bar: http://radio.test/live',
    'Recipes: http://kitchen.test/bread',
    'Recipes / Soups: http://kitchen.test/leek',
    'Bookmarks bar: 1 left out',
    'Other bookmarks: https://maps.test/?at=lisbon#north',
  ]);
  const visits = await readChromiumHistoryImport(chromium.History!, TAKEN_AT);
  expect(visits).toMatchObject({ ok: true, duplicates: 1, entries: { length: 3 } });
  const newest = visits.ok ? visits.entries[0]! : null;
  expect(newest).toMatchObject({ url: 'http://radio.test/live', visitCount: 1 });
  expect(TAKEN_AT - newest!.lastVisitedAt).toBeLessThan(3_600_000);
  const later = await readChromiumHistoryImport(chromium.History!, TAKEN_AT + 91 * 24 * 3_600_000);
  expect(later).toMatchObject({ entries: [], expired: 4 });
});

test('bookmarks exported from Firefox can be read', async () => {
  const { reply } = await read(firefox['bookmarks.html']!);
  expect(reply.ok && 'folders' in reply && saved(reply.folders)).toEqual([
    'Unfiled: http://wiki.test/e-ink',
    ...['products/firefox', 'kb/customize'].map((path) =>
      expect.stringContaining(`Mozilla Firefox: https://support.mozilla.org/${path}`),
    ),
    'Mozilla Firefox: https://www.mozilla.org/contribute/',
    'Mozilla Firefox: https://www.mozilla.org/about/',
    'Bookmarks Toolbar: http://fieldnotes.test/2026/quiet-machines',
    'Work: http://papers.test/abs/2611.0417',
    'Work / Projects: http://tables.test/plan?view=week',
    'Bookmarks Toolbar: 1 left out',
    'Other Bookmarks: http://news.test/later',
  ]);
});

const plist = (inside: string) => `<?xml version="1.0"?><!DOCTYPE plist><plist version="1.0">${inside}</plist>`;
const leaf = (url: string, title = '') =>
  `<dict><key>WebBookmarkType</key><string>WebBookmarkTypeLeaf</string><key>URLString</key><string>${url}</string>
   <key>URIDictionary</key><dict><key>title</key><string>${title}</string></dict></dict>`;
const list = (title: string, ...children: string[]) =>
  `<dict><key>Title</key><string>${title}</string><key>Children</key><array>${children.join('')}</array></dict>`;

test('Safari: built-in folders get readable names, and the reading list has its own category', async () => {
  const source = plist(
    `<dict><key>Children</key><array>${list('BookmarksBar', leaf('https://a.test/?a=1&amp;b=2', 'A &#38; B'), list('Trips', leaf('https://b.test/')))}
     ${list('com.apple.ReadingList', leaf('https://c.test/'))}</array></dict>`,
  );
  const { reply } = await read(file('Bookmarks.plist', source));
  const folders = reply.ok && reply.format === 'safari-plist' ? reply.folders : [];
  expect(saved(folders)).toEqual([
    'Favorites: https://a.test/?a=1&b=2',
    'Trips: https://b.test/',
    'Reading List: https://c.test/',
  ]);
  expect(folders.map(({ category }) => category)).toEqual(['bookmarks', 'reading-list']);
  expect(folders[0]!.bookmarks[0]!.title).toBe('A & B');
});

const preferences = (...fields: string[]) =>
  JSON.stringify({ default_search_provider_data: { template_url_data: { url: fields[0], keyword: fields[1] } } });
test.each([
  ['{google:baseURL}search?q={searchTerms}', '', 'google'],
  ['https://duckduckgo.com/?q={searchTerms}', 'google', 'duckduckgo'],
  ['https://search.brave.com/search', '', 'brave'],
  ['https://search.quibnet.test/?q={searchTerms}', '', 'quib-search'],
  ['https://climbing.test/?q={searchTerms}', 'climbing.test', null],
])('the search engine of %s', async (url, keyword, id) => {
  const { reply } = await read(file('Preferences', preferences(url, keyword)));
  expect(reply).toMatchObject(id ? { settings: { searchEngine: { id } } } : { ok: false, reason: 'unsupported' });
});

test("without a chosen search engine, the browser's default one is imported", async () => {
  const folder = join(home, 'unchanged');
  mkdirSync(folder);
  writeFileSync(join(folder, 'Preferences'), '{"profile": {}}');
  expect((await read(join(folder, 'Preferences'))).reply.ok).toBe(false);
  using engines = new DatabaseSync(join(folder, 'Web Data'));
  engines.exec(`CREATE TABLE keywords (id INTEGER PRIMARY KEY, keyword TEXT, url TEXT, prepopulate_id INTEGER);
    INSERT INTO keywords VALUES (4, 'bing.com', 'https://bing.com/?q=', 3), (2, 'duckduckgo.com', 'https://duckduckgo.com/?q=', 92),
    (1, 'own.test', 'https://own.test/?q=', 0)`);
  expect((await read(join(folder, 'Preferences'))).reply).toMatchObject({
    settings: { searchEngine: { id: 'duckduckgo' } },
  });
});

const huge = (name: string, bytes: number) => {
  const path = file(name, '');
  truncateSync(path, bytes);
  return path;
};
const MB = 1024 * 1024;
test.each<[string, () => string, string, RegExp]>([
  [
    'an empty database',
    () => file('places.sqlite', ''),
    'invalid-schema',
    /does not contain the required Firefox Places tables/,
  ],
  [
    'a text file instead of a database',
    () => file('History', 'no database at all '.repeat(100)),
    'read-failed',
    /could not be read. Close Chromium/,
  ],
  ['another database', () => file('notes.db', 'notes'.repeat(1000)), 'not-history', /Choose the History file/],
  ['an empty page', () => file('empty.html', ''), 'invalid', /not valid/],
  ['an incomplete JSON file', () => file('half.json', '{"roots": {'), 'invalid', /not valid/],
  ['an image', () => file('a.png', '\x89PNG'), 'unsupported', /Choose Safari/],
  ['an encrypted file', () => file('bookmarks.html', '\n\nSalted__x'), 'encrypted', /is encrypted/],
  ['a binary property list', () => file('B.plist', 'bplist00\0'), 'binary-plist', /could not be converted/],
  [
    'a property list with a duplicate key',
    () => file('C.plist', plist('<dict><key>a</key><true/><key>a</key><true/></dict>')),
    'invalid',
    /not valid/,
  ],
  ['an HTML file that is too large', () => huge('large.html', 20 * MB + 1), 'too-large', /under 20 MB/],
  ['a database that is too large', () => huge('History', 256 * MB + 1), 'too-large', /under 256 MB/],
  ['a missing file', () => join(home, 'gone.html'), 'read-failed', /could not be read/],
  ['a folder', () => home, 'read-failed', /could not be read/],
])('%s is reported in one clear sentence', async (_, path, reason, sentence) => {
  const { reply, problem } = await read(path());
  expect(reply).toEqual({ ok: false, reason });
  expect(problem?.meta).toMatch(sentence);
});

test('files full of unclosed tags are read in linear time', async () => {
  const long = (tag: string) => tag.repeat((4 * MB) / tag.length);
  for (const tag of ['<a href=x>', '<h3>', '<dl', '<a href="', '&#1', '<'])
    expect(await read(file('long.html', `<dl><a href="https://a.test/">A</a>${long(tag)}`))).toMatchObject({
      reply: { ok: true },
    });
  expect(await read(file('long.plist', plist(long('<dict><key>a</key>'))))).toMatchObject({
    reply: { reason: 'invalid' },
  });
}, 60_000);

test("other browsers' files are found in their usual places, and symlinks are not followed", async () => {
  mkdirSync(join(home, '.config/chromium/Profile 10'));
  mkdirSync(join(home, '.config/chromium/Guest Profile'));
  for (const profile of ['Profile 10', 'Guest Profile'])
    writeFileSync(join(home, '.config/chromium', profile, 'Bookmarks'), '{}');
  symlinkSync(chromium.History!, join(home, '.config/chromium/Profile 10/History'));
  const found = await discoverBrowserDataSources({ home, platform: 'linux' });
  expect(found.map(({ browser, profile, category }) => `${browser}, ${profile}: ${category}`)).toEqual([
    'Chromium, Default: bookmarks',
    'Chromium, Default: history',
    'Chromium, Default: settings',
    'Chromium, Profile 10: bookmarks',
    'Firefox, Profile 1: bookmarks-history',
  ]);
  expect(found.map(({ path }) => path)).toContain(firefox['places.sqlite']);
  expect(await discoverBrowserDataSources({ home: '/nowhere', platform: 'win32' })).toEqual([]);
});
