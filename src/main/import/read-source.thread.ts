/** Reads one file of another browser, whatever it is, and says in a sentence what is wrong with one that cannot be read. */
import { execFile } from 'node:child_process';
import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { promisify } from 'node:util';
import type { ImportableSearchEngine } from '../../shared/importable-search-engine.ts';
import type { ImportFailure, ImportReply, Unreadable } from '../../shared/import-records.ts';
import { isEncrypted, parseBookmarkImport } from './bookmark-import.ts';
import { CHROMIUM_PREFERENCES_MAX_BYTES, parseChromiumSettingsImport } from './browser-settings.ts';
import { FIREFOX_PLACES_MAX_BYTES, readFirefoxPlacesImport } from './firefox-places.ts';
import { CHROMIUM_HISTORY_MAX_BYTES, readChromiumHistoryImport } from './visits.ts';

export type Wanted = { path: string; engines: ImportableSearchEngine[] };
export type Problem = { title: string; meta: string };
export type ReadSource = { reply: ImportReply; problem?: Problem };

type Kind = {
  most: number;
  tooLarge: string;
  title: string;
  /** The message for each reason why a file can't be read; `other` covers the rest. */
  wrong: Partial<Record<ImportFailure, string>> & { other: string };
};

const BOOKMARK_MAX_BYTES = 20 * 1024 * 1024;
const UNREADABLE = 'The selected file could not be read.';

const FIREFOX: Kind = {
  most: FIREFOX_PLACES_MAX_BYTES,
  tooLarge: 'Choose a Firefox places.sqlite database under 256 MB.',
  title: 'Could not import Firefox data',
  wrong: {
    'invalid-schema': 'The selected database does not contain the required Firefox Places tables.',
    other: 'The copied Firefox Places snapshot could not be read. Close Firefox and try again.',
  },
};
const HISTORY: Kind = {
  most: CHROMIUM_HISTORY_MAX_BYTES,
  tooLarge: 'Choose the Chromium Default profile History database under 256 MB.',
  title: 'Could not import Chromium history',
  wrong: {
    'invalid-schema': 'The selected database does not contain Chromium history.',
    'not-history': 'Choose the History file from Chromium’s Default profile.',
    other: 'The copied History snapshot could not be read. Close Chromium and try again.',
  },
};
const SETTINGS: Kind = {
  most: CHROMIUM_PREFERENCES_MAX_BYTES,
  tooLarge: 'Choose a Chromium Preferences file under 4 MB.',
  title: 'Could not import Chromium settings',
  wrong: {
    'too-large': 'Choose a Chromium Preferences file under 4 MB.',
    unsupported: 'No supported default search provider was found. Vantle does not import custom search URLs.',
    other: 'The selected Chromium Preferences file is not valid JSON.',
  },
};
const BOOKMARKS: Kind = {
  most: BOOKMARK_MAX_BYTES,
  tooLarge: 'Choose a Safari, bookmark HTML, or Chromium JSON file under 20 MB.',
  title: 'Could not import bookmarks',
  wrong: {
    encrypted: 'This bookmark file is encrypted. Export unencrypted bookmarks and try again.',
    'binary-plist':
      'This binary Safari plist could not be converted. In Safari, use File → Export Browsing Data → Bookmarks.',
    unsupported: 'Choose Safari Bookmarks.plist, bookmark HTML, or Chromium Bookmarks JSON.',
    'read-failed': UNREADABLE,
    other: 'The selected bookmark file is not valid.',
  },
};

export async function run({ path, engines }: Wanted): Promise<ReadSource> {
  try {
    const kind = kindOf(path);
    const { size } = await regularFile(path);
    if (size > kind.most)
      return {
        reply: { ok: false, reason: 'too-large' },
        problem: { title: 'Could not import browser data', meta: kind.tooLarge },
      };
    if (kind === FIREFOX) return explained(await readFirefoxPlacesImport(path), kind);
    if (kind === HISTORY) return explained(await readChromiumHistoryImport(path), kind);
    const text = await readBookmarkImportFile(path);
    if (!text.ok) return explained(text, BOOKMARKS);
    const settings = await parseChromiumSettingsImport(text.source, engines, kind === SETTINGS ? path : undefined);
    if (settings.ok || kind === SETTINGS) return explained(settings, SETTINGS);
    return explained(parseBookmarkImport(text.source, path), BOOKMARKS);
  } catch {
    return unreadable;
  }
}

/** The response for a file that can't even be opened, or that took too long. */
export const unreadable: ReadSource = {
  reply: { ok: false, reason: 'read-failed' },
  problem: { title: BOOKMARKS.title, meta: UNREADABLE },
};

function kindOf(path: string): Kind {
  const name = basename(path).toLowerCase();
  if (name === 'places.sqlite') return FIREFOX;
  if (name === 'history' || /\.(sqlite|db)$/.test(name)) return HISTORY;
  return name === 'preferences' || name === 'preferences.json' ? SETTINGS : BOOKMARKS;
}

function explained(reply: ImportReply, { title, wrong }: Kind): ReadSource {
  return reply.ok ? { reply } : { reply, problem: { title, meta: wrong[reply.reason] ?? wrong.other } };
}

async function regularFile(path: string): Promise<{ size: number }> {
  const found = await stat(path);
  if (!found.isFile()) throw new Error(`${path} is not a file`);
  return found;
}

const BINARY_PLIST = 'bplist00';
const MOST_CONVERTED = 24 * 1024 * 1024;

export async function readBookmarkImportFile(
  path: string,
  platform: NodeJS.Platform = process.platform,
): Promise<{ ok: true; source: string } | Unreadable<'encrypted' | 'binary-plist' | 'read-failed'>> {
  const content = await readFile(path).catch(() => null);
  if (!content) return { ok: false, reason: 'read-failed' };
  if (isEncrypted(content.toString('utf8', 0, 64))) return { ok: false, reason: 'encrypted' };
  if (content.toString('latin1', 0, BINARY_PLIST.length) !== BINARY_PLIST)
    return { ok: true, source: content.toString() };
  if (platform !== 'darwin') return { ok: false, reason: 'binary-plist' };
  return promisify(execFile)('/usr/bin/plutil', ['-convert', 'xml1', '-o', '-', path], {
    maxBuffer: MOST_CONVERTED,
    timeout: 5000,
  }).then(
    ({ stdout }) => ({ ok: true, source: stdout }),
    () => ({ ok: false, reason: 'binary-plist' }),
  );
}
