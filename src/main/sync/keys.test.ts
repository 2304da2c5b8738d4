/*
 * Checks how a device stores an account's key, agrees on it with the service and paces its
 * attempts after a refusal. The first two tests share a fake platform's encryption and work on
 * real files, in a temporary folder made anew for every test. provisionKey talks to a small
 * function that answers for the service. The backoff reads a clock that the test moves itself, so
 * no test waits for real time.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { fakePlatform } from '../../platform/testing/fake-platform.ts';
import type { KeyAnchor } from '../../shared/sync-wire.ts';
import { generateMSK, keyIdFor } from './envelope.ts';
import { KeyStore } from './key-store.ts';
import { provisionKey, ReenrollBackoff } from './provisioning.ts';

let home: string;
beforeEach(() => (home = mkdtempSync(join(tmpdir(), 'keys-'))));
afterEach(() => rmSync(home, { recursive: true }));
const { secrets } = fakePlatform();
/**
 * A function, because home has no value until beforeEach has run.
 */
const storeIn = () => new KeyStore(secrets, home, join(home, 'data'));

test("each user has a separate key file, and the first one takes over an older version's key", () => {
  const keys = storeIn();
  const msk = generateMSK();
  // This file lies outside any user's folder. The first user to load a key gets it and the file
  // moves, which is why eve finds nothing afterwards.
  writeFileSync(join(home, 'sync-msk.bin'), secrets.encrypt(Buffer.from(msk).toString('base64')));
  expect(keys.load('ada')?.keyId).toBe(keyIdFor(msk));
  expect(keys.load('eve')).toBeNull();
  expect(keys.load(' ada ')?.msk).toEqual(msk);
  expect(existsSync(join(home, 'sync-msk.bin'))).toBe(false);
  expect(readFileSync(join(home, 'users/ada/sync-msk.bin')).includes(Buffer.from(msk).toString('base64'))).toBe(false);

  const folder = join(home, 'users/ada');
  // The replaced key stays beside the new one as a second file, so that undo can bring it back.
  const undo = keys.save('ada', generateMSK());
  expect([keys.load('ada')?.keyId === keyIdFor(msk), readdirSync(folder).length]).toEqual([false, 2]);
  undo();
  expect([keys.load('ada')?.keyId, readdirSync(folder).length]).toEqual([keyIdFor(msk), 1]);

  writeFileSync(join(folder, 'sync-msk.bin'), 'damaged');
  expect(keys.load('ada')).toBeNull();
  keys.save('ada', msk);
  keys.clear('ada');
  expect([keys.load('ada'), readdirSync(folder)]).toEqual([null, []]);
  for (const odd of ['', '..', 'a/b']) {
    expect(keys.load(odd)).toBeNull();
    expect(() => keys.save(odd, msk)).toThrow();
  }
});

test.each<
  [string, { held?: boolean; anchor?: 'held' | 'other'; winner?: 'other'; destroyed?: boolean }, boolean, boolean]
>([
  // what exists, whether this device can then use its key, and whether it has one
  ['the first device', {}, true, true],
  ['a new device', { anchor: 'other' }, false, false],
  ['a device that comes back', { held: true, anchor: 'held' }, true, true],
  ['another key than the account has', { held: true, anchor: 'other' }, false, true],
  ['an emptied service', { held: true }, true, true],
  ['two first devices', { winner: 'other' }, false, false],
  [
    'a key that was destroyed elsewhere, says the service',
    { held: true, anchor: 'other', destroyed: true },
    false,
    true,
  ],
])('%s', async (_, { held, anchor, winner, destroyed = false }, isUsable, hasKey) => {
  const keys = storeIn();
  const own = generateMSK();
  if (held) keys.save('ada', own);
  const names = { held: keyIdFor(own), other: 'another-key-name' };
  const anchorOf = (name?: 'held' | 'other'): KeyAnchor | null => (name ? { keyId: names[name], epoch: 1 } : null);
  // Any request but keyAnchorGet counts as the claim. With a winner, no anchor exists when the
  // device asks, yet its claim is refused. The key it had just saved must then be undone, so
  // hasKey is false.
  const req = async (name: string) =>
    name === 'keyAnchorGet'
      ? { anchor: anchorOf(anchor), destroyed }
      : winner
        ? { ok: false, anchor: anchorOf(winner) }
        : { ok: true, epoch: 1 };
  const { key } = await provisionKey({ req: req as never }, keys, 'ada');
  expect(key !== null).toBe(isUsable);
  expect(keys.load('ada') !== null).toBe(hasKey);
  if (key) expect(key).toEqual(keys.load('ada'));
});

test('a rejected device requests its key five times with growing delays, then tells the user once', () => {
  let now = 0;
  const backoff = new ReenrollBackoff({ now: () => now });
  const seen: [number, string][] = [];
  // The delay doubles from 2 s: attempts at 0, 2, 6, 14 and 30 s, each allowed 2, 4, 8, 16 and 32
  // s after the one before. At 62 s all five are used up, so the answer is "give-up", and the
  // calls up to 90 s are ignored.
  for (; now <= 90_000; now += 1000) {
    const next = backoff.onRejected();
    if (next !== 'ignore') seen.push([now / 1000, next]);
  }
  expect(seen).toEqual([...[0, 2, 6, 14, 30].map((at) => [at, 'reenroll']), [62, 'give-up']]);
  backoff.reset();
  expect(backoff.onRejected()).toBe('reenroll');
});
