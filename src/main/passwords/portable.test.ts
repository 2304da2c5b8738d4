/*
 * Seals one login once and then opens that file, intact or altered, to pin down which error code
 * each kind of damage gives. The altered copies are made by parsing the sealed JSON afresh, so the
 * tests share the original without affecting each other.
 */
import { expect, test } from 'vitest';
import type { StoredCredential } from './credential.ts';
import { openPortable, sealPortable } from './portable.ts';

const PASSPHRASE = 'ein längerer Satz';
const login: StoredCredential = {
  id: 'one',
  origin: 'https://site.example',
  username: 'ann',
  password: 'sécret',
  title: '',
  createdAt: 1,
  updatedAt: 2,
};
const sealed = (await sealPortable([login], PASSPHRASE)) as Buffer;
const changed = (change: (envelope: any) => void) => {
  const envelope = JSON.parse(sealed.toString());
  change(envelope);
  return Buffer.from(JSON.stringify(envelope));
};

test('a file opens only with its passphrase, and is encrypted differently each time', async () => {
  expect(await openPortable(sealed, PASSPHRASE)).toEqual([login]);
  expect(await openPortable(sealed, 'another sentence')).toBe('decrypt-failed');
  expect(((await sealPortable([login], PASSPHRASE)) as Buffer).equals(sealed)).toBe(false);
  expect(Object.keys(JSON.parse(sealed.toString()))).toEqual(['format', 'version', 'kdf', 'cipher', 'ciphertext']);
  // Both passphrase limits count bytes: “too short.” has 10, below the minimum of 12, and 513
  // times “ü” makes 1026, above the maximum of 1024.
  expect([await sealPortable([], 'too short.'), await openPortable(sealed, 'ü'.repeat(513))]).toEqual([
    'invalid-passphrase',
    'invalid-passphrase',
  ]);
});

// Only the last case passes the envelope checks. It replaces the first three encrypted bytes,
// which the authentication tag then reveals.
test.each<[string, string, (envelope: any) => void]>([
  ['a later version', 'unsupported', (file) => (file.version = 2)],
  ['another format', 'invalid-format', (file) => (file.format = 'x')],
  ['too few key iterations', 'invalid-format', (file) => (file.kdf.iterations = 309_999)],
  ['too many key iterations', 'invalid-format', (file) => (file.kdf.iterations = 1_000_001)],
  ['a salt without padding', 'invalid-format', (file) => (file.kdf.salt = file.kdf.salt.replace(/=+$/, ''))],
  ['modified ciphertext', 'decrypt-failed', (file) => (file.ciphertext = `AAAA${file.ciphertext.slice(4)}`)],
])('%s is refused', async (_, code, change) => expect(await openPortable(changed(change), PASSPHRASE)).toBe(code));

// The passphrase “short” is invalid too, so these codes also show that the file is checked first.
test.each([
  ['nothing', 'invalid-format', Buffer.alloc(0)],
  ['something other than JSON', 'invalid-format', Buffer.from('PK')],
  ['too much data', 'too-large', Buffer.alloc(32 * 1024 * 1024 + 1)],
])('a file containing %s is refused', async (_, code, file) => expect(await openPortable(file, 'short')).toBe(code));
