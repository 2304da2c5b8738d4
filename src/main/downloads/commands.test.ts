import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { type DownloadItem, Emitter } from '../../platform/index.ts';
import { settingsFor } from '../../shared/settings.ts';
import { capabilities } from '../app/capabilities.ts';
import { createShell } from '../shell/index.ts';
import { fakePlatform } from '../shell/testing/fake-platform.ts';
import { downloads } from './index.ts';

test('a finished file opens from the notice and from the list only after a box that no page can answer', async () => {
  const platform = fakePlatform();
  const openPath = vi.fn(async () => '');
  const begins: ((item: DownloadItem) => void)[] = [];
  Object.assign(platform.system, { openPath });
  Object.assign(platform.sessions.default, {
    onDownload: (begin: (item: DownloadItem) => void) => {
      begins.push(begin);
      return () => {};
    },
  });
  const userData = mkdtempSync(join(tmpdir(), 'downloads-'));
  const settings = settingsFor('https://quibnet.test');
  const shell = createShell({ platform, settings, userData, version: '1.0', capabilities });
  await downloads.start?.(shell, { open() {}, quit() {} });
  const window = shell.openUnifiedShell({ forceNew: true });
  const ask = (command: string, args?: object) => platform.invoke(window, 'vantle:invoke', command, args);

  const item = Object.assign(new Emitter<Record<string, unknown[]>>(), { suggestedName: 'report.pdf', total: 3 });
  for (const begin of begins) begin(item as never);
  item.emit('done', { state: 'completed' });
  const [{ id }] = (await ask('list-downloads')) as [{ id: string }];
  const open = [
    () => ask('toast-action', { id: 'downloads', actionId: `open:${id}` }),
    () => ask('download-action', { action: 'open', id }),
  ];
  for (const way of open) expect(await way()).toBeNull();
  expect(platform.boxes).toMatchObject([{ title: 'Open download' }, { title: 'Open download' }]);
  expect(openPath).not.toHaveBeenCalled();
  platform.answer = 1;
  for (const way of open) await way();
  expect(openPath.mock.calls.map(([path]: unknown[]) => basename(String(path)))).toEqual(['report.pdf', 'report.pdf']);
  window.close();
});
