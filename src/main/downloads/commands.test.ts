import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type DownloadItem, Emitter } from '../../platform/index.ts';
import { startMain } from '../shell/testing/main.ts';
import { downloads } from './index.ts';

test('a finished download opens only after a native dialog that pages cannot answer, and in a tab if the desktop has no program for it', async () => {
  await using main = startMain();
  const folder = mkdtempSync(join(tmpdir(), 'quib-downloads-'));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });
  vi.stubEnv('QUIB_DOWNLOADS', folder);
  const { platform, shell, open } = main;
  const openPath = vi.fn(async () => '');
  const begins: ((item: DownloadItem) => void)[] = [];
  Object.assign(platform.system, { openPath });
  Object.assign(platform.sessions.default, {
    onDownload: (begin: (item: DownloadItem) => void) => {
      begins.push(begin);
      return () => {};
    },
  });
  await downloads.start?.(shell, { open() {}, quit() {}, restart() {} });
  const window = await open();
  const ask = (command: string, args?: object) => main.ask(window, command, args);

  const item = Object.assign(new Emitter<Record<string, unknown[]>>(), { suggestedName: 'report.pdf', total: 3 });
  for (const begin of begins) begin(item as never);
  item.emit('done', { state: 'completed' });
  const [{ id }] = (await ask('list-downloads')) as [{ id: string }];
  const ways = [
    () => ask('toast-action', { id: 'downloads', actionId: `open:${id}` }),
    () => ask('download-action', { action: 'open', id }),
  ];
  for (const way of ways) expect(await way()).toBeNull();
  expect(platform.boxes).toMatchObject([{ title: 'Open download' }, { title: 'Open download' }]);
  expect(openPath).not.toHaveBeenCalled();
  platform.answer = 1;
  for (const way of ways) await way();
  main.told(window);

  openPath.mockResolvedValueOnce('The desktop knows no program for it');
  writeFileSync(join(folder, 'report.pdf'), '');
  await ways[1]!();
  const url = pathToFileURL(join(folder, 'report.pdf')).href;
  expect(main.told(window)).toContainEqual({ channel: 'vantle:new-tab', url, background: false });

  const other = await open();
  main.told(other);
  const film = Object.assign(new Emitter<Record<string, unknown[]>>(), {
    suggestedName: 'film.mp4',
    total: 3,
    contents: { window: other },
  });
  for (const begin of begins) begin(film as never);
  expect(main.told(other)).toContainEqual(expect.objectContaining({ channel: 'vantle:toast' })); // the window where it was clicked

  expect(openPath.mock.calls.map(([path]: unknown[]) => basename(String(path)))).toEqual(Array(3).fill('report.pdf'));
});
