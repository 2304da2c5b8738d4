/*
 * Runs the extension host on a shell from `startMain`, with one sample extension that `install`
 * writes to disk. The first test sends commands from windows of two accounts and a private one,
 * and compares what each window lists. The second calls `applyDenyList` directly on a host of its
 * own. `install` has to come before the host is created, because the registry reads its list file
 * only in its constructor.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { ExtensionListState } from '../../shared/records.ts';
import { startMain } from '../shell/testing/main.ts';
import { ExtensionHost } from './host.ts';
import { idFromBytes } from './registry.ts';

/**
 * The registry drops entries whose id is not 32 letters from "a" to "p", so a plain word would not
 * do here.
 */
const id = idFromBytes('sample');

function install(userData: string): void {
  const dir = join(userData, 'extensions', id);
  mkdirSync(dir, { recursive: true });
  // These three fields are all that `parseManifest` requires.
  writeFileSync(join(dir, 'manifest.json'), '{ "manifest_version": 3, "name": "Sample", "version": "1" }');
  const entry = { id, name: 'Sample', version: '1', origin: 'https://extensions.test', enabled: true, dir };
  writeFileSync(join(userData, 'extensions/registry.json'), JSON.stringify({ version: 1, entries: [entry] }));
}

test('extensions are enabled per account, and never in private windows', async () => {
  await using main = startMain();
  install(main.userData);
  const first = await main.open();
  const other = await main.open({ profileId: main.shell.accounts.bind('bob', 'Bob').localId });
  const secret = await main.open({ privateSessionId: crypto.randomUUID(), privacy: { private: true } });
  // One text per window, with the switches joined by commas. A window without extensions gives an
  // empty text.
  const states = () =>
    Promise.all(
      [first, other, secret].map(async (window) => {
        const { installed } = (await main.ask(window, 'ext-list')) as ExtensionListState;
        return installed.map(({ enabled }) => enabled).join();
      }),
    );
  const set = (window: typeof first, enabled: boolean) =>
    main.ask(window, 'ext-set-enabled', { bundleId: id, enabled });
  expect(await states()).toEqual(['true', 'false', '']);
  expect(await set(other, true)).toEqual({ ok: true });
  expect(await states()).toEqual(['true', 'true', '']);
  expect(await main.ask(other, 'ext-remove', { bundleId: id })).toEqual({ ok: false, reason: 'profile-local-only' });
  // The first account's switch counts for everyone, so the other account loses the extension too,
  // although its own answer is still yes.
  await set(first, false);
  expect(await states()).toEqual(['false', 'false', '']);
  expect([await set(other, true), await set(secret, true)]).toEqual([
    { ok: false },
    { ok: false, reason: 'private-window' },
  ]);
});

test('withdrawn extensions are disabled, even if other list entries are invalid', async () => {
  await using main = startMain();
  install(main.userData);
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  const host = new ExtensionHost(main.shell);
  for (const list of [null, {}, [null, { bundleId: 7 }, { bundleId: idFromBytes('other') }]]) host.applyDenyList(list);
  expect(host.registry.get(id)?.entry.enabled).toBe(true);
  host.applyDenyList([{ bundleId: id, reason: 'sells data' }]);
  // A new host reads the list from disk again, which shows that the change was saved and not just
  // kept in memory.
  expect(new ExtensionHost(main.shell).registry.get(id)?.entry.enabled).toBe(false);
  expect(logged).toHaveBeenCalledWith('[ext] Sample 1 disabled by the deny-list: sells data');
});
