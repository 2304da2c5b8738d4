/** Imports what people bring from other browsers: finds their files, reads the one that the user selects, and can undo all of it. */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { importableSearchEngines } from '../../shared/importable-search-engine.ts';
import type { ImportReply } from '../../shared/import-records.ts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { homePath } from '../base/paths.ts';
import { runInThread } from '../base/thread.ts';
import { ulog } from '../base/ulog.ts';
import { type Capability, perWindow, type Shell, type ShellWindowContext } from '../shell/index.ts';
import { imported, RESULT_TOAST_ID } from './result.ts';
import { type ReadSource, unreadable, type Wanted } from './read-source.thread.ts';
import { discoverBrowserDataSources } from './sources.ts';

/** Ids of the files that were offered to a window. */
const sources = perWindow(() => new Map<string, string>());

const onboardingFile = ({ userData }: Shell) => join(userData, 'browser-data-onboarding.json');
/** Longer than it takes to read the largest file allowed. */
const READ_MS = 60_000;
/**
 * Chromium's History and Preferences files have no extension, so their filters must accept every
 * name.
 */
const FILTERS = [
  { name: 'Bookmark files', extensions: ['html', 'htm', 'json', 'plist'] },
  { name: 'Safari Bookmarks', extensions: ['plist', 'html'] },
  { name: 'Netscape bookmark HTML', extensions: ['html', 'htm'] },
  { name: 'Chromium Bookmarks JSON', extensions: ['json'] },
  { name: 'Chromium History database', extensions: ['*'] },
  { name: 'Chromium Preferences', extensions: ['*'] },
  { name: 'Firefox Places database', extensions: ['sqlite'] },
];

/**
 * A page gets ids from `browser-data-sources`, passes one to `import-bookmarks` to have that file
 * read, and reports what it added through `bookmark-import-notify`, which shows the notification
 * with Undo.
 */
export const browserImport: Capability = {
  name: 'import',
  commands: {
    'browser-data-onboarding-status': ({ shell }) => ({
      done:
        readJson(onboardingFile(shell), (value) => {
          // Any other version, or a `done` that is not exactly true, counts as not done, so the
          // onboarding is offered again.
          const { version, done } = value as Record<string, unknown>;
          return version === 1 && done === true;
        }) ?? false,
    }),
    'browser-data-onboarding-dismiss': ({ shell }) => {
      writeJsonAtomic(onboardingFile(shell), { version: 1, done: true }, { secret: true });
      return { ok: true };
    },
    'browser-data-sources': async (context) => {
      const { env } = context.shell;
      const found = await discoverBrowserDataSources({
        home: homePath(),
        platform: process.platform,
        configHome: env.XDG_CONFIG_HOME,
        localAppData: env.LOCALAPPDATA,
        roamingAppData: env.APPDATA,
      });
      // The path is split off here and stays in this process. The page receives just a random id
      // and the description of the source.
      const told = found.map(({ path, ...source }) => ({ path, source: { id: randomUUID(), ...source } }));
      // Replaces the whole map, so ids from an earlier list of this window expire.
      sources.set(context, new Map(told.map(({ path, source }) => [source.id, path])));
      return { ok: true, sources: told.map(({ source }) => source) };
    },
    'import-bookmarks': async (context, { sourceId }) => {
      // Without an id, or with an empty one, the user chooses a file in the dialog. An id that is
      // unknown is refused instead of opening the dialog, because the page meant a particular
      // file.
      const known = typeof sourceId === 'string' && sourceId !== '';
      if (known && !sources.of(context).has(sourceId)) return { ok: false, reason: 'source-expired' };
      const path = known ? sources.of(context).get(sourceId) : await chooseFile(context);
      return path ? read(context, path) : { ok: false, reason: 'cancelled' };
    },
    'bookmark-import-notify': imported,
  },
};

const chooseFile = ({ shell, win }: ShellWindowContext) =>
  shell.platform.dialogs.openFile({ title: 'Import browser data', filters: FILTERS, parent: win });

async function read(context: ShellWindowContext, path: string): Promise<ImportReply> {
  // Worked out here, because the settings belong to this process. The thread receives the finished
  // list together with the path.
  const engines = importableSearchEngines(context.shell.settings);
  // Reading happens in a thread so that a large file does not block the windows. If that fails,
  // `unreadable` stands in with the same two fields, so the code below needs no separate case and
  // the page still gets a reply.
  const { reply, problem } = await runInThread<Wanted, ReadSource>(
    'import/read-source',
    { path, engines },
    READ_MS,
  ).catch((error) => {
    ulog('import', 'reading failed', { error: String(error) }, 'warn');
    return unreadable;
  });
  // The user is told about a problem here, in addition to the reply that the page gets. `lifetime`
  // comes after the spread, so a problem cannot change it, while it may replace `kind`.
  if (problem) context.send('vantle:toast', { id: RESULT_TOAST_ID, kind: 'info', ...problem, lifetime: 'auto' });
  return reply;
}
