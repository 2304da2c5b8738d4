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

const list = (value: unknown) => (Array.isArray(value) ? value : null);

test.each([
  ['half a file', '[1, 2'],
  ['another shape', '{"a": 1}'],
])('%s reads as nothing and survives the next write', (_, content) => {
  const file = join(folder, 'store.json');
  writeFileSync(file, content);
  expect(readJson(file, list)).toBeNull();
  writeJsonAtomic(file, [3]);
  expect(readJson(file, list)).toEqual([3]);
  const aside = readdirSync(folder).filter((name) => name.startsWith('store.json.damaged-'));
  expect(aside.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([content]);
  writeJsonAtomic(file, [4]); // a sound file is not set aside
  expect(readdirSync(folder)).toHaveLength(2);
});

test('a secret file is the user’s alone, also when it replaces an open one', () => {
  const file = join(folder, 'deep/er/secret.json');
  writeJsonAtomic(file, 1);
  writeJsonAtomic(file, 2, { secret: true });
  expect(statSync(file).mode & 0o777).toBe(0o600);
});

test('a busy file is written once with the newest state, and a flush wins over a write under way', async () => {
  const file = join(folder, 'busy.json');
  let state = 0;
  const writer = createFileWriter(file, () => [state], { delayMs: 5 });
  for (state = 1; state < 5; state++) writer.schedule();
  await expect.poll(() => readJson(file, list)).toEqual([5]);
  writer.schedule();
  await new Promise((resolve) => setTimeout(resolve, 5)); // the write begins
  state = 9;
  writer.schedule();
  flushFileWriters();
  expect(readJson(file, list)).toEqual([9]);
  await expect.poll(() => readdirSync(folder)).toEqual(['busy.json']); // the overtaken write has given up
  expect(readJson(file, list)).toEqual([9]);
});

test('what the disk refuses is still read, and saved as soon as it is taken; the user hears of it once', async () => {
  const heard: (FileTrouble | null)[] = [];
  onFileTrouble((trouble) => heard.push(trouble));
  const place = join(folder, 'place');
  writeFileSync(place, ''); // no folder can be here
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
  expect(flushFileWriters()).toBe(true);
  expect([own, busy].map((file) => readFileSync(file, 'utf8'))).toEqual(['[2]\n', '[3]\n']);
  expect(heard.slice(1)).toEqual([null]);
});

test('what a killed process was just writing goes, in every folder', async () => {
  const kept = ['store.json', `store.json.${process.pid}-1.tmp`, 'mine.tmp'];
  mkdirSync(join(folder, 'accounts/a-1'), { recursive: true });
  for (const name of [...kept, 'store.json.1-7.tmp', 'accounts/a-1/dock.json.1-8.tmp'])
    writeFileSync(join(folder, name), '');
  await removeLeftovers(folder);
  expect(readdirSync(folder, { recursive: true }).sort()).toEqual(['accounts', 'accounts/a-1', ...kept].sort());
});
