/*
 * Checks the ranking, command search and key handling behind the palette. The two builders below
 * make complete records, so each test spells out only the fields it depends on. The ranking tests
 * run localOmniResults on small lists and compare the final order, which comes from the text score
 * plus a bonus for the kind of source. The command tests search the real catalog, so a changed
 * label or keyword there can fail them.
 */
import { expect, test } from 'vitest';
import type { ChromeTab, DockApp } from '../../../shared/records.ts';
import { commandCatalog, filterCommands } from './command-registry.ts';
import { cmdKActivation, cmdKOpenDisposition, localOmniResults, moveCmdKSelection, scoreText } from './results.ts';

const tab = (id: string, title: string, url: string, app: string | null = null): ChromeTab => ({
  id,
  title,
  url,
  app,
  group: null,
  loading: false,
  canGoBack: false,
  canGoForward: false,
  hibernated: false,
  crashed: false,
});
const app = (id: string, title: string, more: Partial<DockApp>): DockApp => ({
  id,
  type: 'pwa',
  title,
  order: 0,
  pinned: false,
  selectedTabId: null,
  ...more,
});

// Each step of the score has a row: whole title 1000, start of title 850, start of address without
// its scheme 760, start of a later word 650, inside the title 520, elsewhere in the address 400.
// Blank text matches with 0, which differs from -1 for no match.
test.each([
  ['mail', 'Mail', 'https://a.test/', 1000],
  ['ma', 'Mail', 'https://a.test/', 850],
  ['a.te', 'Mail', 'https://a.test/', 760],
  ['box', 'My  Box', 'https://a.test/', 650],
  // The first match is inside a word; a later one starts a word.
  ['box', 'Inbox box', 'https://a.test/', 650],
  ['ox', 'My Box', 'https://a.test/', 520],
  ['y b', 'My Box', 'https://a.test/', 520],
  ['test/x', 'My Box', 'https://a.test/x', 400],
  ['zebra', 'My Box', 'https://a.test/x', -1],
  ['  ', 'My Box', 'https://a.test/x', 0],
])('%j scores %s at %s with %i', (query, title, url, score) => expect(scoreText(query, title, url)).toBe(score));

test('apps rank above tabs, tabs above history, and each address appears once', () => {
  const tabs = [tab('t1', 'News', 'https://news.test/'), tab('t2', 'News desk', 'https://desk.test/', 'a1')];
  const apps = [
    app('a1', 'News', { selectedTabId: 't2' }),
    app('a2', 'News later', { startUrl: 'https://later.test/' }),
  ];
  const past = (id: string, url: string) => ({ id, url, title: 'News' });
  const found = localOmniResults('news', tabs, apps, {
    recentlyClosed: [past('c1', 'https://old.test/'), past('c2', 'https://news.test/')],
    history: [past('h1', 'https://old.test/'), past('h2', 'https://older.test/')],
  });
  // Totals are 1100 for a1, 1050 for t1, 1020 for c1, 1000 for h2 and 950 for a2, whose title only
  // starts with the text. Tab t2 is represented by its app, c2 by the open tab t1, and h1 by c1.
  expect(found.map(({ id, action }) => `${id} ${action}`)).toEqual([
    'app:a1 switch',
    'tab:t1 switch',
    'closed:c1 reopen',
    'history:h2 navigate',
    'app:a2 open-app',
  ]);
});

test('only the best matches are kept, with ties sorted by title', () => {
  const tabs = ['Page C', 'Page A', 'Other page', 'Page B'].map((title, index) =>
    tab(`t${index}`, title, 'https://x.test/'),
  );
  // The three titles that start with the text tie at 900, while "Other page" gets 700 and falls
  // out.
  expect(localOmniResults('page', tabs, [], {}, 3).map(({ title }) => title)).toEqual(['Page A', 'Page B', 'Page C']);
});

test('an open page ranks above bookmarks with the same name', () => {
  const bookmark = {
    ...tab('t1', 'Recipe A', 'https://a.test/'),
    group: 'g1',
    hibernated: true,
    savedUrl: 'https://a.test/',
  };
  // The totals are 880 and 900. Sorting by title alone would put Recipe A first, so this order can
  // only come from the smaller bonus.
  const found = localOmniResults('recipe', [bookmark, tab('t2', 'Recipe B', 'https://b.test/')], [], {});
  expect(found.map(({ title, source }) => `${title}: ${source}`)).toEqual([
    'Recipe B: Open tab',
    'Recipe A: Saved page',
  ]);
});

test('an open bookmark is found by its own name, and by the title of its page', () => {
  const saved = { group: 'g1', savedUrl: 'https://a.test/', savedTitle: 'Our catalog' };
  const open = { ...tab('t1', 'Sign in', 'https://a.test/login'), ...saved };
  const found = (query: string) => localOmniResults(query, [open], [], {}).map(({ title, tabId }) => [title, tabId]);
  expect(found('catalog')).toEqual([['Our catalog', 't1']]);
  expect(found('sign')).toEqual([['Sign in', 't1']]);
  // The address matches under both names, yet the tab is listed once, with its page's title.
  expect(found('a.test')).toEqual([['Sign in', 't1']]);
});

test('commands match by title first, then by keyword', () => {
  const ids = (query: string) => filterCommands(commandCatalog, query).map(({ name }) => name);
  expect(ids('refresh')).toEqual(['reload']);
  expect(ids('dark theme')).toEqual(['theme-dark']);
  expect(ids('theme').slice(0, 3)).toEqual(['theme-light', 'theme-dark', 'theme-system']);
  // Empty text keeps the whole catalog, and the set shows that no two commands share a name.
  expect(new Set(ids('')).size).toBe(commandCatalog.length);
});

// Only the first hit is compared; other commands may follow it.
test.each([
  ['save', 'add-to-group'],
  ['save as', 'print'],
  ['save pdf', 'download-file'],
  ['bookmarks', 'add-to-group'],
  ['clear history', 'toggle-history'],
  ['private browsing', 'new-private-window'],
  ['cookies', 'clear-data'],
  ['zoom in', 'zoom'],
  ['dark mode', 'theme-dark'],
  ['homepage', 'go-home'],
  ['options', 'open-settings'],
  ['log out', 'accounts'],
])('"%s", as other browsers call it, leads to %s', (query, name) =>
  expect(filterCommands(commandCatalog, query)[0]?.name).toBe(name),
);

test('modifier keys decide where a result opens', () => {
  const none = { metaKey: false, ctrlKey: false, altKey: false };
  // Cases without a button stand for key presses. Alt opens in the foreground only there, not with
  // a click.
  expect(
    [
      none,
      { ...none, ctrlKey: true },
      { ...none, button: 1 },
      { ...none, altKey: true },
      { ...none, altKey: true, button: 0 },
    ].map(cmdKOpenDisposition),
  ).toEqual(['current', 'background', 'background', 'foreground', 'current']);
  expect(cmdKActivation({ kind: 'local', action: 'switch' }, 'background', true)).toBe('switch-existing');
  expect(cmdKActivation({ kind: 'local', action: 'reopen' }, 'current', true)).toBe('open-new-foreground');
  expect(cmdKActivation({ kind: 'fallback' }, 'current', false)).toBe('open-new-foreground');
});

// Columns are current row, row count, direction and expected row. Both -1 and a row past the end
// count as no selection.
test.each([
  [-1, 3, 1, 0],
  [-1, 3, -1, 2],
  [2, 3, 1, 0],
  [0, 3, -1, 2],
  [7, 3, 1, 0],
  [0, 0, 1, -1],
] as const)('moving from row %i of %i by %i selects row %i', (from, count, by, to) =>
  expect(moveCmdKSelection(from, count, by)).toBe(to),
);
