/*
 * Checks `userFolder` against a settings file written to a temporary folder, which
 * `XDG_CONFIG_HOME` points to during the test.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { userFolder } from './user-folders.ts';

const config = mkdtempSync(join(tmpdir(), 'user-folders-'));
afterEach(() => rmSync(config, { recursive: true, force: true }));
afterEach(() => vi.unstubAllEnvs());

test("user folders follow the desktop's settings, and otherwise use their default names", () => {
  vi.stubEnv('XDG_CONFIG_HOME', config);
  // Covers a commented-out line, escaped quotes below `$HOME`, an absolute path and the bare home
  // folder. The last counts as not set, so Desktop gets its default name, as Music does.
  const lines = [
    '#XDG_MUSIC_DIR="/else"',
    'XDG_DOWNLOAD_DIR="$HOME/Geladen \\"neu\\""',
    'XDG_VIDEOS_DIR="/films"',
    'XDG_DESKTOP_DIR="$HOME/"',
  ];
  writeFileSync(join(config, 'user-dirs.dirs'), lines.join('\n'));
  expect((['Downloads', 'Videos', 'Desktop', 'Music'] as const).map((name) => userFolder(name, '/home/ada'))).toEqual([
    '/home/ada/Geladen "neu"',
    '/films',
    '/home/ada/Desktop',
    '/home/ada/Music',
  ]);
});
