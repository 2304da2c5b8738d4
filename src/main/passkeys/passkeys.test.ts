import { createHash, createPublicKey, verify } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makeWebAuthn, type PasskeyRuntime } from './authenticator.ts';
import { UV_UNLOCK_MS } from './pin.ts';
import { DefaultPasskeyStore, ProfilePasskeyStore, type StoredPasskey } from './store.ts';
import { isRpIdValidForOrigin } from './webauthn-core.ts';

const secrets = {
  available: true,
  backend: 'test',
  encrypt: (text: string) => Buffer.from(`sealed ${text}`),
  decrypt: (sealed: Uint8Array) => Buffer.from(sealed).toString().replace('sealed ', ''),
};
const ORIGIN = 'https://app.quibnet.test';
let folder: string;
let now: number;
let runtime: PasskeyRuntime;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'passkeys-'));
  now = 1000;
  runtime = {
    store: new DefaultPasskeyStore(join(folder, 'credentials.json'), secrets, { now: () => now }),
    pinFile: join(folder, 'pin.json'),
    verification: { unlockedUntil: 0 },
  };
});
afterEach(() => rmSync(folder, { recursive: true }));

const wish = (more: object = {}) => ({
  rpId: 'quibnet.test',
  user: { id: 'dXNlcg', name: 'ann', displayName: 'Ann' },
  algorithms: [-257, -7],
  excludeCredentials: [],
  ...more,
});
const clientData = (more: object = {}) =>
  JSON.stringify({ type: 'webauthn.get', challenge: 'x', origin: ORIGIN, crossOrigin: false, ...more });
const webAuthn = (askForPin: () => Promise<string | null>, signal = new AbortController().signal) =>
  makeWebAuthn({ origin: ORIGIN, askForPin, signal }, runtime, { now: () => now });

test('created passkeys and signatures have the exact bytes that sites verify', async () => {
  const { create, get } = webAuthn(async () => '4711');
  const made = await create(wish());
  const data = Buffer.from(made.authenticatorData, 'base64url');
  expect([data.length, data[32], data.readUInt32BE(33), data.readUInt16BE(53)]).toEqual([164, 0x5d, 0, 32]);
  expect(data.subarray(37, 53).equals(Buffer.alloc(16))).toBe(true);

  const signed = clientData();
  const answer = await get({ rpId: 'quibnet.test', clientDataJSON: signed, allowCredentials: [] });
  const asserted = Buffer.from(answer.authenticatorData, 'base64url');
  expect([asserted.length, asserted[32], answer.userHandle]).toEqual([37, 0x1d, 'dXNlcg']);
  const key = createPublicKey({ key: Buffer.from(made.publicKeyDER, 'base64url'), format: 'der', type: 'spki' });
  const content = Buffer.concat([asserted, createHash('sha256').update(signed).digest()]);
  expect(verify('sha256', content, key, Buffer.from(answer.signature, 'base64url'))).toBe(true);
  expect(readFileSync(join(folder, 'credentials.json'), 'utf8')).toContain('"encrypted": true');
});

test('a request that cannot succeed is rejected before the user is asked', async () => {
  const ask = vi.fn(async () => '4711');
  const { create, get } = webAuthn(ask);
  const assert = (more: object) =>
    get({ rpId: 'quibnet.test', clientDataJSON: clientData(), allowCredentials: [], ...more });
  await expect(create(wish({ rpId: 'other.test' }))).rejects.toThrow(
    'NotAllowedError: rpId "other.test" is not valid for origin app.quibnet.test',
  );
  await expect(create(wish({ algorithms: [-257] }))).rejects.toThrow('only supports ES256');
  await expect(assert({})).rejects.toThrow('no matching passkey');
  for (const more of [{ origin: 'https://evil.test' }, { type: 'webauthn.create' }, { crossOrigin: true }])
    await expect(assert({ clientDataJSON: clientData(more) })).rejects.toThrow('NotAllowedError: the client data');
  expect(ask).not.toHaveBeenCalled();
  const { credentialId } = await create(wish());
  await expect(create(wish({ excludeCredentials: [credentialId] }))).rejects.toThrow('already registered');
  expect(ask).toHaveBeenCalledOnce();
});

test('one PIN entry unlocks all requests for five minutes, and a short or wrong PIN fails the request', async () => {
  const ask = vi.fn<() => Promise<string | null>>(async () => '123');
  const { create } = webAuthn(ask);
  await expect(create(wish())).rejects.toThrow('user declined');
  expect(readdirSync(folder)).toEqual([]);
  ask.mockClear().mockResolvedValue('4711');
  await Promise.all([create(wish()), create(wish())]);
  now += UV_UNLOCK_MS - 1;
  await create(wish());
  expect(ask).toHaveBeenCalledOnce();
  now++;
  ask.mockResolvedValue('0815');
  await expect(create(wish())).rejects.toThrow('user declined');
  expect(runtime.store.listAllMeta()).toHaveLength(3);
});

test('a user who forgot the PIN can delete all passkeys and choose a new one', async () => {
  const ask = vi.fn(async () => '4711');
  const { create } = webAuthn(ask);
  const { credentialId } = await create(wish());
  now += UV_UNLOCK_MS;
  ask.mockResolvedValue('0815');
  await expect(create(wish())).rejects.toThrow('user declined');
  runtime.store.remove(credentialId);
  await create(wish());
  expect(ask.mock.calls.map(([mode]: unknown[]) => mode)).toEqual(['create', 'enter', 'create']);
  now += UV_UNLOCK_MS;
  await create(wish());
  expect(runtime.store.listAllMeta()).toHaveLength(2);
});

test('no passkey is created for a page that was closed during PIN entry', async () => {
  const left = new AbortController();
  const { create } = webAuthn(async () => {
    left.abort();
    return '4711';
  }, left.signal);
  await expect(create(wish())).rejects.toThrow('NotAllowedError');
  expect(runtime.store.listAllMeta()).toEqual([]);
});

test.each([
  ['quibnet.test', 'app.quibnet.test', true],
  ['app.quibnet.test', 'quibnet.test', false],
  ['net.test', 'quibnet.test', false],
  ['co.uk', 'shop.co.uk', false],
  ['0.1', '10.0.0.1', false],
  ['localhost', 'localhost', true],
])('a passkey for %s is valid on %s: %s', (rpId, host, valid) => expect(isRpIdValidForOrigin(rpId, host)).toBe(valid));

const passkey = (more: Partial<StoredPasskey> = {}): StoredPasskey => ({
  credentialId: 'a',
  rpId: 'quibnet.test',
  userHandle: '',
  userName: 'ann',
  userDisplayName: '',
  privateKey: 'c2VhbGVkIGtleQ==',
  encrypted: true,
  createdAt: 1,
  lastUsed: 1,
  ...more,
});

test('a damaged passkey file is set aside for the first account and left untouched for others', () => {
  const file = join(folder, 'credentials.json');
  writeFileSync(file, '{"version":1,"cred');
  const profile = new ProfilePasskeyStore(file, secrets);
  for (const work of [() => profile.listAllMeta(), () => profile.add(passkey()), () => profile.remove('a')])
    expect(work).toThrow('profile passkey store is invalid');
  expect(readdirSync(folder)).toEqual(['credentials.json']);
  runtime.store.add(passkey());
  expect(readdirSync(folder)).toEqual(['credentials.json', expect.stringContaining('.damaged-')]);

  expect(() => profile.add(passkey({ credentialId: 'b', userName: 'x'.repeat(321) }))).toThrow('does not fit');
  expect(profile.listAllMeta().map(({ credentialId }) => credentialId)).toEqual(['a']);
  const locked = new ProfilePasskeyStore(file, { ...secrets, available: false });
  expect(() => locked.listAllMeta()).toThrow('NotSupportedError');
});

test('imported passkeys are not synced again and do not replace local ones', () => {
  const store = runtime.store as DefaultPasskeyStore;
  const passedOn: string[] = [];
  store.setOnLocalAdd((id) => passedOn.push(id));
  store.add(passkey());
  const [exported] = store.exportAll();
  store.importCredential({ ...exported!, userName: 'other' });
  store.importCredential({ ...exported!, credentialId: 'b', createdAt: 5 });
  expect(store.listAllMeta()).toMatchObject([{ credentialId: 'b', lastUsed: 5 }, { userName: 'ann' }]);
  expect(store.exportOne('b')?.privateKeyRaw).toEqual(exported?.privateKeyRaw);
  expect(passedOn).toEqual(['a']);
});
