/*
 * Runs PasskeySync for two devices with real store files and one shared map that plays the
 * service. Each device can be opened again from its folder, which imitates a restart. The map is
 * handed to the devices by hand through applyDocs, since no engine is there to report it.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { fakePlatform } from '../../platform/testing/fake-platform.ts';
import type { PasskeyDoc } from '../../shared/sync-wire.ts';
import { DefaultPasskeyStore, type StoredPasskey } from '../passkeys/store.ts';
import { generateMSK } from './envelope.ts';
import { PasskeySync } from './passkey-sync.ts';

const root = mkdtempSync(join(tmpdir(), 'passkey-sync-'));
afterAll(() => rmSync(root, { recursive: true }));

test('a passkey reaches other devices and works there, and a deleted one does not return', async () => {
  const msk = generateMSK();
  const there = new Map<string, PasskeyDoc>();
  let isReachable = true;
  const devices = ['a', 'b'].map((deviceId) => {
    const folder = join(root, deviceId);
    const open = () => {
      const store = new DefaultPasskeyStore(join(folder, 'passkeys.json'), fakePlatform().secrets);
      const req = async (name: string, input: PasskeyDoc) => {
        if (!isReachable) throw new Error('no network');
        if (name === 'passkeyDelete') there.delete(input.credentialId);
        else there.set(input.credentialId, input);
        return {};
      };
      const sync = new PasskeySync(msk, store, { deviceId, req: req as never }, join(folder, 'sync.json'));
      // Nothing is exchanged yet, because the service's passkeys are still unknown. The first
      // applyDocs starts that.
      sync.ready('s1');
      return { store, sync };
    };
    return { open, ...open() };
  });
  const [a, b] = devices as [(typeof devices)[0], (typeof devices)[0]];
  const meet = async () => {
    // Each turn gets the map as it is by then. In the first meeting, a sends "one", b imports it
    // and sends "two", and a needs its second turn to import "two".
    for (const { sync } of [a, b, a, b]) await sync.applyDocs([...there.values()]);
  };
  const make = (store: DefaultPasskeyStore, credentialId: string) => {
    const { blob, encrypted } = store.wrapKey(Buffer.from(`key of ${credentialId}`));
    const passkey: StoredPasskey = {
      credentialId,
      rpId: 'site.test',
      userHandle: 'dQ',
      userName: 'ann',
      userDisplayName: 'Ann',
      privateKey: blob,
      encrypted,
      createdAt: 5,
      lastUsed: 9,
    };
    store.add(passkey);
  };
  const idsOf = ({ store }: { store: DefaultPasskeyStore }) =>
    store
      .listAllMeta()
      .map(({ credentialId }) => credentialId)
      .sort()
      .join();

  make(a.store, 'one');
  make(b.store, 'two');
  await meet();
  expect([idsOf(a), idsOf(b)]).toEqual(['one,two', 'one,two']);
  expect(Buffer.from(b.store.exportOne('one')!.privateKeyRaw).toString()).toBe('key of one');
  expect(JSON.stringify([...there.values()])).not.toMatch(/site|ann/i);

  // Deleted without a network, and the browser restarts before there is one.
  isReachable = false;
  // The request to delete fails, but push logs that instead of throwing. The deletion must survive
  // in the store's file to be repeated after the restart.
  a.store.remove('one');
  await meet();
  Object.assign(a, a.open());
  isReachable = true;
  await meet();
  // b keeps its copy and doesn't send it again, because it remembers that the service already had
  // "one".
  expect([idsOf(a), idsOf(b), [...there.keys()]]).toEqual(['two', 'one,two', ['two']]);

  // The id is part of the context that a document is sealed with, so the content of "two" can't be
  // opened as "odd". The failed import is skipped.
  there.set('odd', { ...there.get('two')!, credentialId: 'odd' }); // passed off as another
  await meet();
  expect(idsOf(a)).toBe('two');
  expect(readFileSync(join(root, 'a', 'passkeys.json'), 'utf8')).toContain('"deleted"');
});
