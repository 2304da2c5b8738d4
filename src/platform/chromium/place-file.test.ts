/*
 * Sends two files at once to one wanted name and checks that both survive, beside an older file
 * that stays untouched. The case runs again across disks where a second one is found.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { placeFile } from './place-file.ts';

const SHARED = '/dev/shm';
/**
 * Between different devices a link fails with EXDEV, which forces the move through a partial copy.
 */
const hasOtherDisk = existsSync(SHARED) && statSync(SHARED).dev !== statSync(tmpdir()).dev;

test.each([['this disk', tmpdir()], ...(hasOtherDisk ? [['another disk', SHARED]] : [])])(
  'files with the same name that finish together on %s each get their own place',
  async (_what, parent) => {
    const from = mkdtempSync(join(tmpdir(), 'place-'));
    const to = mkdtempSync(join(parent!, 'place-'));
    try {
      writeFileSync(join(to, 'a.b.txt'), 'older');
      // Nothing on the disk has this name, so only the callback rules out number 1, leaving 2 and
      // 3.
      const isTaken = (path: string) => path === join(to, 'a.b (1).txt');
      for (const name of ['one', 'two']) writeFileSync(join(from, name), name);
      const places = await Promise.all(
        ['one', 'two'].map((name) => placeFile(join(from, name), [join(to, 'a.b.txt')], join(from, 'desk'), isTaken)),
      );
      // Results keep the order of the names, whichever file got number 2.
      expect(places.map((place) => readFileSync(place, 'utf8'))).toEqual(['one', 'two']);
      expect(readdirSync(to).toSorted()).toEqual(['a.b (2).txt', 'a.b (3).txt', 'a.b.txt']);
      expect(readFileSync(join(to, 'a.b.txt'), 'utf8')).toBe('older');
      // The waiting files and their notes are gone; only the emptied desk remains.
      expect(readdirSync(from, { recursive: true })).toEqual(['desk']);
    } finally {
      for (const folder of [from, to]) rmSync(folder, { recursive: true });
    }
  },
);
