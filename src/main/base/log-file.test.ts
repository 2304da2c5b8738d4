import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { LogFile, removeOldLogs } from './log-file.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quib-log-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test('a log shared by two processes stays within its size limit and keeps the latest lines', () => {
  const [one, other] = [new LogFile(folder, 'vantle', 1000), new LogFile(folder, 'vantle', 1000)];
  for (let line = 0; line < 500; line++) (line % 2 ? one : other).write(`line ${line}\n`);
  const files = readdirSync(folder).map((name) => join(folder, name));
  expect(files).toHaveLength(2);
  for (const file of files) expect(statSync(file).size).toBeLessThanOrEqual(1000);
  expect(readFileSync(one.path, 'utf8')).toContain('line 499\n');
  for (const log of [one, other]) log.close();
});

test('only expired log files are deleted', () => {
  const old = new Date(Date.now() - 20 * 24 * 3_600_000);
  for (const name of ['vantle-2026-01-01.log', 'renderer-2026-01-01.log.1', 'notes.txt', 'vantle-2026-01-02.log']) {
    writeFileSync(join(folder, name), '');
    if (!name.endsWith('-02.log')) utimesSync(join(folder, name), old, old);
  }
  removeOldLogs(folder);
  expect(readdirSync(folder).toSorted()).toEqual(['notes.txt', 'vantle-2026-01-02.log']);
});
