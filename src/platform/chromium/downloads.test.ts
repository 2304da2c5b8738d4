import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import type { Contents } from '../contents.ts';
import { Downloads, type DownloadSource, SessionDownloads } from './downloads.ts';

const folder = mkdtempSync(join(tmpdir(), 'downloads-'));
afterEach(() => {
  rmSync(folder, { recursive: true, force: true });
  vi.restoreAllMocks();
});

function setUp(
  source: DownloadSource | null | Promise<DownloadSource | null>,
  state = 'completed',
  suggestedFilename = 'file.txt',
  url = 'https://a.test/file.txt',
) {
  const sent: string[] = [];
  const downloads = new Downloads({
    folder: join(folder, 'unfinished'),
    desk: join(folder, 'finished'),
    send: async (method) => ({ sent: sent.push(method) }),
    nameOf: async () => '../Übersicht.csv',
    openList: async () => ({ look: async () => null, goOn: async () => {}, close() {} }),
    source: () => source,
  });
  downloads.start();
  writeFileSync(join(folder, 'unfinished/one'), 'content');
  downloads.heard('Browser.downloadWillBegin', {
    guid: 'one',
    frameId: 'frame',
    url,
    suggestedFilename,
  });
  downloads.heard('Browser.downloadProgress', { guid: 'one', totalBytes: 7, receivedBytes: 7, state });
  return sent;
}

test('a download waits until its owner is known, whether complete or not', async () => {
  const session = new SessionDownloads();
  const ends: string[] = [];
  session.listen((item) => {
    item.savePath = join(folder, item.suggestedName);
    item.on('done', ({ state }) => ends.push(state));
  });
  const source = Promise.withResolvers<DownloadSource>();
  setUp(source.promise);
  expect(ends).toEqual([]);
  source.resolve({ contents: null, session });
  await expect.poll(() => ends).toEqual(['completed']);
  expect(readFileSync(join(folder, 'file.txt'), 'utf8')).toBe('content');
});

test.each([
  ['_', '/files/1.csv'],
  ['_aus_', '/files/1.csv'],
  ['export.csv', '/export.php?id=1'],
  ['download', '/'],
])(
  'a file whose name the engine cannot read, and calls %s, has the name that the server gives it',
  async (name, path) => {
    const session = new SessionDownloads();
    session.listen((item) => {
      item.savePath = join(folder, item.suggestedName);
    });
    setUp({ contents: {} as Contents, session }, 'completed', name, `https://a.test${path}`);
    await expect.poll(() => readdirSync(folder)).toContain('.._Übersicht.csv');
  },
);

test('a file that cannot be saved goes to the fallback folder, and an interrupted move is completed later', async () => {
  const session = new SessionDownloads();
  const places: string[] = [];
  session.listen((item) => {
    writeFileSync(join(folder, 'no-folder'), '');
    item.savePath = join(folder, 'no-folder', item.suggestedName);
    item.otherPath = join(folder, 'other', item.suggestedName);
    item.on('done', () => places.push(item.savePath));
  });
  setUp({ contents: null, session });
  await expect.poll(() => places).toEqual([join(folder, 'other/file.txt')]);

  const cutOff = { places: [join(folder, 'other/file.txt')], part: 'one.part' };
  for (const [name, content] of Object.entries({
    'finished/one': 'whole',
    'finished/one.json': JSON.stringify(cutOff),
    'other/one.part': 'wh',
  }))
    writeFileSync(join(folder, name), content);
  setUp(null);
  await expect.poll(() => readdirSync(join(folder, 'other'))).toEqual(['file (1).txt', 'file.txt']);
  expect(readFileSync(join(folder, 'other/file (1).txt'), 'utf8')).toBe('whole');
  await expect.poll(() => readdirSync(join(folder, 'finished'))).toEqual([]);
});

test('a download that fails leaves nothing on the disk', async () => {
  const session = new SessionDownloads();
  const left: string[][] = [];
  const unfinished = join(folder, 'unfinished');
  session.listen((item) => {
    item.savePath = join(folder, item.suggestedName);
    item.on('done', () => left.push(readdirSync(unfinished)));
  });
  const { promise, resolve } = Promise.withResolvers<DownloadSource>();
  setUp(promise, 'canceled');
  renameSync(join(unfinished, 'one'), join(unfinished, 'one.crdownload'));
  resolve({ contents: null, session });
  await expect.poll(() => left).toEqual([[]]);
});

test('a download without an owner is canceled with a warning', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(setUp(null)).toContain('Browser.cancelDownload');
  expect(warn.mock.calls[0]![0]).toContain('file.txt');
});
