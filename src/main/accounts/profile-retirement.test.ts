import { randomUUID } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { settleFirstRetirement, stageFirstRetirement } from './first-account.ts';
import { restoreCutOffRetirements, stageProfileRetirement } from './profile-retirement.ts';

function profile() {
  const userData = mkdtempSync(join(tmpdir(), 'retire-'));
  const root = join(userData, 'accounts', 'a-1');
  mkdirSync(root, { recursive: true });
  writeFileSync(
    join(root, 'chrome-session.json'),
    JSON.stringify({ tabs: [{ id: 't1' }, { id: 't1' }, { id: 7 }, { id: 't2' }] }),
  );
  return { userData, root };
}

test('a profile is removed in one step, and can be restored until then', () => {
  const { userData, root } = profile();
  const outside = join(userData, 'outside.txt');
  writeFileSync(outside, 'mine');
  symlinkSync(outside, join(root, 'link'));

  const first = stageProfileRetirement(userData, 'a-1', 'n1');
  expect(first.tabIds).toEqual(['t1', 't2']);
  expect(existsSync(root)).toBe(false);
  first.rollback();
  first.rollback();
  expect(existsSync(join(root, 'link'))).toBe(true);

  stageProfileRetirement(userData, 'a-1', 'n2').commit();
  expect(existsSync(root)).toBe(false);
  expect(readFileSync(outside, 'utf8')).toBe('mine');
  expect(stageProfileRetirement(userData, 'a-1', 'n3').stagedRoot).toBeNull();
});

test('a removal interrupted by a crash is rolled back at the next start', () => {
  const { userData, root } = profile();
  restoreCutOffRetirements(userData);
  stageProfileRetirement(userData, 'a-1', randomUUID());
  expect(existsSync(root)).toBe(false);
  restoreCutOffRetirements(userData);
  expect(existsSync(join(root, 'chrome-session.json'))).toBe(true);
});

test("the first account's data can be removed and restored the same way", () => {
  const { userData } = profile();
  const write = (name: string) => writeFileSync(join(userData, name), name);
  for (const name of ['dock-store.json', 'dock-store.json.damaged-1', 'theme-pref.json']) write(name);
  const left = () => readdirSync(userData).sort();
  const before = left();
  stageFirstRetirement(userData, randomUUID()).rollback();
  expect(left()).toEqual(before);

  stageFirstRetirement(userData, randomUUID()); // interrupted by a crash
  expect(left()).toEqual(['accounts', 'theme-pref.json']);
  for (const isVacant of [false, true]) {
    restoreCutOffRetirements(userData);
    settleFirstRetirement(userData, isVacant);
    expect(left()).toEqual(isVacant ? ['accounts', 'theme-pref.json'] : before);
    expect(readdirSync(join(userData, 'accounts'))).toEqual(['a-1']);
  }

  write('dock-store.json');
  stageFirstRetirement(userData, randomUUID()).commit();
  expect(left()).toEqual(['accounts', 'theme-pref.json']);
});

test('restoring a profile does not overwrite a folder created in the meantime', () => {
  const { userData, root } = profile();
  const staged = stageProfileRetirement(userData, 'a-1', 'n');
  mkdirSync(root);
  expect(() => staged.rollback()).toThrow('Cannot restore profile data because its root reappeared.');
  expect(existsSync(staged.stagedRoot!)).toBe(true);
});

test.each([
  [
    'a symlink in its place',
    (userData: string) => symlinkSync('/tmp', join(userData, 'accounts', 'a-2')),
    'a-2',
    'Profile data root is not a safe directory.',
  ],
  [
    'too much data',
    (userData: string) => {
      const file = join(userData, 'accounts', 'a-1', 'big');
      writeFileSync(file, '');
      truncateSync(file, 2 ** 31 + 1);
    },
    'a-1',
    'Profile data is too large to remove automatically.',
  ],
  ['a path as a name', () => {}, '../a-1', 'Invalid account local id.'],
  ['the default account', () => {}, 'default', 'The default account has no profile data root.'],
])('refuses %s and moves nothing', (_name, prepare, id, message) => {
  const { userData, root } = profile();
  prepare(userData);
  expect(() => stageProfileRetirement(userData, id, 'n')).toThrow(message);
  expect(existsSync(root)).toBe(true);
});
