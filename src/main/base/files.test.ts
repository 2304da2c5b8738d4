/*
 * Exercises the file functions on a real disk, since much of the result is what remains in the
 * folder: copies set aside, modes and temporary files. The record of damaged and unsaved paths
 * lives in the module and outlasts a test, so a new folder for each test keeps them apart.
 * Background writes are awaited by polling, while atomic writes and flushes are synchronous and
 * can be checked at once.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  createFileWriter,
  type FileTrouble,
  flushFileWriters,
  onFileTrouble,
  readJson,
  removeLeftovers,
  writeJsonAtomic,
} from './files.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vantle-files-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Null tells `readJson` that the structure is wrong, so valid JSON such as `{"a": 1}` is marked as
 * damaged too.
 */
const list = (value: unknown) => (Array.isArray(value) ? value : null);

test.each([
  ['an incomplete file', '[1, 2'],
  ['a file with another structure', '{"a": 1}'],
])('%s counts as missing, and is kept aside by the next write', (_, content) => {
  const file = join(folder, 'store.json');
  writeFileSync(file, content);
  expect(readJson(file, list)).toBeNull();
  writeJsonAtomic(file, [3]);
  expect(readJson(file, list)).toEqual([3]);
  const aside = readdirSync(folder).filter((name) => name.startsWith('store.json.damaged-'));
  expect(aside.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([content]);
  writeJsonAtomic(file, [4]); // an intact file is not set aside
  expect(readdirSync(folder)).toHaveLength(2);
});

test('a secret file is readable only by the user, even if it replaces a less restricted one', () => {
  const file = join(folder, 'deep/er/secret.json');
  writeJsonAtomic(file, 1);
  // The mode applies because the content goes into a new temporary file that is renamed over the
  // old one. Writing into the existing file would leave it at its earlier mode.
  writeJsonAtomic(file, 2, { secret: true });
  expect(statSync(file).mode & 0o777).toBe(0o600);
});

test('frequent changes are saved in one write, and a flush overrides a write in progress', async () => {
  const file = join(folder, 'busy.json');
  let state = 0;
  const writer = createFileWriter(file, () => [state], { delayMs: 5 });
  // The snapshot is taken when the timer fires, not when it is set. By then the loop has ended
  // with `state` at 5, hence `[5]` and not `[1]`.
  for (state = 1; state < 5; state++) writer.schedule();
  await expect.poll(() => readJson(file, list)).toEqual([5]);
  writer.schedule();
  await new Promise((resolve) => setTimeout(resolve, 5)); // the write begins
  state = 9;
  writer.schedule();
  // Raises the writer's generation, so the write that is under way finds itself outdated and
  // deletes its temporary file instead of renaming it over `[9]`.
  flushFileWriters();
  expect(readJson(file, list)).toEqual([9]);
  await expect.poll(() => readdirSync(folder)).toEqual(['busy.json']); // the superseded write has given up
  expect(readJson(file, list)).toEqual([9]);
});

test('data that cannot be written stays readable and is saved once possible, and the user is told once', async () => {
  const heard: (FileTrouble | null)[] = [];
  onFileTrouble((trouble) => heard.push(trouble));
  const place = join(folder, 'place');
  // Creating the folder now fails with a system error, which makes the content wait in memory. An
  // error without a `syscall` would be thrown instead.
  writeFileSync(place, ''); // a file where the folder should be
  const [own, busy] = ['own.json', 'busy.json'].map((name) => join(place, name)) as [string, string];
  writeJsonAtomic(own, [1]);
  writeJsonAtomic(own, [2]);
  const writer = createFileWriter(busy, () => [3], { delayMs: 1 });
  writer.schedule();
  await expect.poll(() => readJson(busy, list)).toEqual([3]);
  expect([readJson(own, list), flushFileWriters()]).toEqual([[2], false]);
  expect(heard).toMatchObject([{ file: own, isFull: false }]);

  rmSync(place);
  mkdirSync(place);
  // Offers the waiting contents again without the five-second delay. Listeners get null only when
  // the last of the two files is stored.
  expect(flushFileWriters()).toBe(true);
  expect([own, busy].map((file) => readFileSync(file, 'utf8'))).toEqual(['[2]\n', '[3]\n']);
  expect(heard.slice(1)).toEqual([null]);
});

test('temporary files of killed processes are removed from every folder', async () => {
  // These stay: a temporary file with this process's ID may still be in use, and `mine.tmp` lacks
  // the `<pid>-<number>` part.
  const kept = ['store.json', `store.json.${process.pid}-1.tmp`, 'mine.tmp'];
  mkdirSync(join(folder, 'accounts/a-1'), { recursive: true });
  for (const name of [...kept, 'store.json.1-7.tmp', 'accounts/a-1/dock.json.1-8.tmp'])
    writeFileSync(join(folder, name), '');
  await removeLeftovers(folder);
  expect(readdirSync(folder, { recursive: true }).sort()).toEqual(['accounts', 'accounts/a-1', ...kept].sort());
});
