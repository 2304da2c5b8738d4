/*
 * Sends the import commands from a window of a started main process, as a page would, and checks
 * both the replies and the messages that come back to the window. The first test follows a file
 * from the list of sources or the file dialog to its result, using a temporary home folder with a
 * Chromium profile. The others report a finished import and then press Undo in its notification.
 * `main.told` returns what was sent since the previous call, so the tests also call it just to
 * discard earlier messages.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ImportNotice } from '../../shared/import-records.ts';
import { searchEngine } from '../accounts/index.ts';
import { startMain } from '../shell/testing/main.ts';
import { layProfile } from './testing/profiles.ts';

/**
 * One notification id serves the different kinds of import, so the same request undoes whichever
 * was reported last.
 */
const undo = { id: 'bookmark-import', actionId: 'undo' };
const toastsOf = (told: { channel: string }[]) => told.filter(({ channel }) => channel === 'vantle:toast');

test('the page can select files only by an ID from the latest list', async () => {
  const home = mkdtempSync(join(tmpdir(), 'home-'));
  // Runs after the test function has ended, when `await using` has already closed the main
  // process, so the folder is not removed while in use.
  onTestFinished(() => rmSync(home, { recursive: true }));
  vi.stubEnv('QUIB_HOME', home);
  layProfile('chromium', join(home, '.config/chromium/Default'));
  await using main = startMain();
  const window = await main.open();
  const list = async () => ((await main.ask(window, 'browser-data-sources')) as { sources: { id: string }[] }).sources;
  // The list is requested twice on purpose: the second request replaces the ids of the first,
  // which makes `old` expired although its file still exists.
  const [old] = await list();
  const [bookmarks, , settings] = await list();
  // The page may learn what was found, but not where it is on the disk.
  expect(Object.values(bookmarks!).join()).not.toContain(home);
  expect(await main.ask(window, 'import-bookmarks', { sourceId: old!.id })).toEqual({
    ok: false,
    reason: 'source-expired',
  });
  expect(await main.ask(window, 'import-bookmarks', { sourceId: bookmarks!.id })).toMatchObject({
    ok: true,
    format: 'chromium-json',
  });
  // Discards the messages so far, so that the check below sees just the toast of the next import.
  main.told(window);
  expect(await main.ask(window, 'import-bookmarks', { sourceId: settings!.id })).toMatchObject({
    reason: 'unsupported',
  });
  expect(toastsOf(main.told(window))).toMatchObject([
    { title: 'Could not import Chromium settings', lifetime: 'auto' },
  ]);

  // The dialog first returns null, as when the user cancels it, and later the path of a real file.
  const openFile = vi.fn(async (): Promise<string | null> => null);
  Object.assign(main.platform.dialogs, { openFile });
  expect(await main.ask(window, 'import-bookmarks')).toEqual({ ok: false, reason: 'cancelled' });
  writeFileSync(join(home, 'export.html'), '<dl><a href="https://a.test/">A</a></dl>');
  openFile.mockResolvedValue(join(home, 'export.html'));
  expect(await main.ask(window, 'import-bookmarks')).toMatchObject({ ok: true, format: 'netscape-html' });

  expect(await main.ask(window, 'browser-data-onboarding-status')).toEqual({ done: false });
  await main.ask(window, 'browser-data-onboarding-dismiss');
  expect(await main.ask(window, 'browser-data-onboarding-status')).toEqual({ done: true });
});

/**
 * Spread before a field that differs, as in `...counts, expired: 1`. In the reverse order the zero
 * would win.
 */
const counts = { duplicates: 0, rejected: 0, expired: 0, truncated: 0 };
// Each row holds the reported import, the expected toast, and the messages expected after Undo.
// The combined Firefox import is undone as two removals followed by one confirmation. An import
// that added nothing has nothing to undo, so its list is empty.
test.each<[ImportNotice, object, object[]]>([
  [
    { kind: 'tab-groups', added: 1, addedIds: ['t7'], groupIds: ['g7'], duplicates: 2, rejected: 1 },
    {
      title: '1 saved tab imported',
      meta: '2 duplicates skipped · 1 unsafe or invalid URL skipped',
      lifetime: 'auto',
      durationMs: 30_000,
    },
    [{ ids: ['t7'], groupIds: ['g7'], kind: 'tab-groups' }, { title: 'Saved-tab import undone' }],
  ],
  [
    { kind: 'history', added: 0, addedIds: [], ...counts, expired: 1 },
    { title: 'No new history imported', meta: '1 visit outside retention skipped', lifetime: 'auto' },
    [],
  ],
  [
    {
      kind: 'firefox',
      bookmarkAdded: 1,
      bookmarkIds: ['t7'],
      bookmarkFolderIds: [],
      historyAdded: 2,
      historyIds: ['h1', 'h2'],
      ...counts,
    },
    { title: 'Firefox data imported', meta: '1 saved tab · 2 history entries', lifetime: 'auto', durationMs: 30_000 },
    [{ ids: ['t7'], kind: 'tab-groups' }, { ids: ['h1', 'h2'], kind: 'history' }, { title: 'Firefox import undone' }],
  ],
])('an import can be undone once from its notification: %j', async (notice, toast, undone) => {
  await using main = startMain();
  const window = await main.open();
  main.told(window);
  await main.ask(window, 'bookmark-import-notify', notice);
  expect(toastsOf(main.told(window))).toMatchObject([toast]);
  // The dismissal of the toast is left out, since the rows list just the removals and the
  // confirmation.
  const happened = () => main.told(window).filter(({ channel }) => channel !== 'vantle:toast-dismiss');
  await main.ask(window, 'toast-action', undo);
  expect(happened()).toMatchObject(undone);
  // Pressing Undo again must not remove anything a second time.
  await main.ask(window, 'toast-action', undo);
  expect(happened()).toEqual([]);
});

test('only supported search engines are imported, and Undo keeps a later choice', async () => {
  await using main = startMain();
  const window = await main.open();
  const { searchEngines } = main.shell.settings;
  const [own, second, third] = searchEngines.map(({ prefix }) => prefix);
  const engine = { id: 'duckduckgo', name: 'DuckDuckGo', queryUrl: second };
  const bring = (searchEngine: unknown) =>
    main.ask(window, 'bookmark-import-notify', { kind: 'settings', searchEngine });
  const inUse = () => searchEngine.of(main.shell).prefix;
  // The id and name are those of a supported engine, but the address is not, and that alone must
  // be enough to refuse it.
  expect(await bring({ ...engine, queryUrl: 'https://evil.test/?q=' })).toEqual({
    ok: false,
    reason: 'invalid-settings',
  });
  expect(await bring(engine)).toEqual({ ok: true, changed: true });
  await main.ask(window, 'toast-action', undo);
  expect(inUse()).toBe(own);
  await bring(engine);
  // The user picks a third engine after the import. Undo must then leave that choice alone instead
  // of returning to the engine used before the import.
  await main.ask(window, 'set-search-engine', { queryUrl: third });
  await main.ask(window, 'toast-action', undo);
  expect(inUse()).toBe(third);
});
