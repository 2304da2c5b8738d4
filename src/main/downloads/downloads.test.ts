import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { HISTORY_LIMIT, IdentityDownloads } from './identity-downloads.ts';
import { ProfileDownloadHistory } from './profile-history.ts';

const DAY = 24 * 60 * 60 * 1000;

test("a profile's downloads are restored as long as their files are still in the downloads folder", () => {
  const root = mkdtempSync(join(tmpdir(), 'downloads-'));
  try {
    const folder = join(root, 'Downloads');
    mkdirSync(folder);
    writeFileSync(join(root, 'secret.txt'), '');
    for (const name of ['kept.txt', 'old.txt']) writeFileSync(join(folder, name), '');
    symlinkSync(join(root, 'secret.txt'), join(folder, 'link.txt'));
    const now = 1_800_000_000_000;
    const file = join(root, 'download-history.json');
    const history = new ProfileDownloadHistory(file, folder, { now: () => now });
    const record = (path: string, more = {}) => ({
      id: 'dl-1',
      name: 'x',
      path,
      received: 1,
      total: 1,
      state: 'completed' as const,
      startedAt: now,
      finishedAt: now,
      ...more,
    });
    expect(
      history.save([
        record(join(folder, 'kept.txt')),
        record(join(folder, 'gone.txt')),
        record(join(folder, 'link.txt')),
        record(join(folder, '../secret.txt')),
        record(join(folder, 'old.txt'), { startedAt: now - 91 * DAY, finishedAt: now - 91 * DAY }),
        { ...record(join(folder, 'half.txt')), state: 'progressing' },
        { ...record(''), name: 'failed.txt', state: 'failed' },
      ]),
    ).toBe(true);
    expect(history.load().map(({ path, name }) => path || name)).toEqual([join(folder, 'kept.txt'), 'failed.txt']);
    writeFileSync(file, '{"version":1,"records":[{"path":"/etc/passwd"},7]}');
    expect(history.load()).toEqual([]);
  } finally {
    rmSync(root, { recursive: true });
  }
});

test('a profile keeps its newest downloads and never drops a running one', () => {
  const downloads = new IdentityDownloads();
  const file = { name: 'a', total: 0 };
  const ids = Array.from({ length: HISTORY_LIMIT }, () => downloads.start('p', file).id);
  downloads.update('p', ids[5]!, { state: 'completed' });
  downloads.start('p', file);
  expect(downloads.find('p', ids[5])).toBeNull();
  downloads.start('p', file);
  expect(downloads.list('p')).toHaveLength(HISTORY_LIMIT + 1);
  expect(downloads.list('default')).toEqual([]);
});
