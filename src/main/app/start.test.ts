/*
 * Checks the pure decisions around starting: which command line entries open, how large the page
 * cache may be, when an install code is redeemed, and how zoom steps are limited. Install codes
 * run against fake dependencies that record their calls, so the order can be compared. Only the
 * cache test touches the disk, in a temporary folder.
 */
import { writeFileSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { settingsFor } from '../../shared/settings.ts';
import { diskCacheSizeSwitchValue, normalizeMaxHttpCacheMb, readMaxHttpCacheMb } from '../base/http-cache.ts';
import { type InstallIntentDeps, isAllowedOpenUrl, resolveInstallIntent } from './install-intent.ts';
import { parseOpenTargets } from './launch-targets.ts';
import { nextZoomStep, zoomPercent } from '../pages/zoom-steps.ts';

// Relative names resolve against '/work'. A '#' in a file name is escaped, but in a file URL it
// stays a fragment.
test.each([
  [
    ['--flag', '', '/tmp/Report.PDF', 'https://a.test/'],
    ['file:///tmp/Report.PDF', 'https://a.test/'],
  ],
  [['notes.md'], ['file:///work/notes.md']],
  [['HTTPS://A.test/x?y'], ['HTTPS://A.test/x?y']],
  [['/tmp/a.txt', 'ftp://a.test/', 'javascript:1'], []],
  [['a b#c.html'], ['file:///work/a%20b%23c.html']],
  [['file:///tmp/a%20b.png#c'], ['file:///tmp/a%20b.png#c']],
  [['file://other.machine/a.html'], []],
])('the command line %j opens %j', (args, targets) => {
  expect(parseOpenTargets(['quib-vantle', ...args], '/work')).toEqual(targets);
});

test('the page cache size stays within limits, whatever the file contains', () => {
  // 63 is raised to 64 and 100000 lowered to 65536, while 64.5 rounds to 65. Numeric strings
  // count; unreadable, zero, negative or infinite values give the default of 2048.
  expect([63, 64.5, '128', ' 1e3 ', '12x', '', null, 0, -5, Infinity, 100000].map(normalizeMaxHttpCacheMb)).toEqual([
    64, 65, 128, 1000, 2048, 2048, 2048, 2048, 2048, 2048, 65536,
  ]);
  // 64 × 1024 × 1024 is 67108864. 2048 MB would be 2147483648, one more than a signed 32-bit
  // integer holds, so it is capped.
  expect(diskCacheSizeSwitchValue(64)).toBe('67108864');
  expect(diskCacheSizeSwitchValue(2048)).toBe('2147483647');
  const file = join(mkdtempSync(join(tmpdir(), 'vantle-cache-')), 'http-cache.json');
  expect(readMaxHttpCacheMb(file)).toBe(2048);
  writeFileSync(file, '{broken');
  expect(readMaxHttpCacheMb(file)).toBe(2048);
});

/**
 * By default, the intent file is blank and there is no AppImage, so a test passes only what
 * differs.
 */
const install = (more: Partial<InstallIntentDeps>) => {
  const done: string[] = [];
  const deps: InstallIntentDeps = {
    readIntentFile: () => ' \n',
    deleteIntentFile: () => void done.push('deleted'),
    appImagePath: () => null,
    firstRunDone: () => false,
    markFirstRunDone: () => void done.push('marked'),
    consume: async (code) => {
      done.push(code);
      return `https://quibnet.test/${code}`;
    },
    isAllowed: (url) => isAllowedOpenUrl(url, settingsFor('https://quibnet.test')),
    ...more,
  };
  return { done, result: resolveInstallIntent(deps) };
};

test('an install code is marked as used before it is redeemed, and never redeemed twice', async () => {
  const first = install({ appImagePath: () => '/x/App-1.0-abcdefgh23.AppImage' });
  expect(await first.result).toBe('https://quibnet.test/abcdefgh23');
  expect(first.done).toEqual(['marked', 'deleted', 'abcdefgh23']);
  // A finished first run, an unusable code, a lookalike host, plain http and an empty answer each
  // open nothing.
  for (const more of [
    { firstRunDone: () => true, readIntentFile: () => 'code' },
    { appImagePath: () => '/x/App-abcdefgh21.AppImage' },
    { readIntentFile: () => 'code', consume: async () => 'https://evilquibnet.test/' },
    { readIntentFile: () => 'code', consume: async () => 'http://quibnet.test/' },
    { readIntentFile: () => 'code', consume: async () => null },
  ])
    expect(await install(more).result).toBeNull();
});

test('page zoom moves in whole steps within its limits', () => {
  expect([nextZoomStep(8, 1), nextZoomStep(-6, -3), nextZoomStep(0, 'up'), nextZoomStep(0, 0.5)]).toEqual([
    8, -6, 0, 1,
  ]);
  // Each step is a factor of 1.1: 1.1 to the power of 8 is about 2.14.
  expect([-6, 0, 8].map(zoomPercent)).toEqual([56, 100, 214]);
});
