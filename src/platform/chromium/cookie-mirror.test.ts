import { setImmediate as turn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { Cookie } from '../session.ts';
import { CookieMirror, type Pending } from './cookie-mirror.ts';

test('a keyring unlocked late loses no sign-in and no pending sign-out', async () => {
  let stored: Uint8Array | null = null;
  const file = {
    read: () => stored,
    write(content: Uint8Array) {
      stored = content;
    },
  };
  const keyring = {
    available: true,
    backend: 'test',
    encrypt: (text: string) => Buffer.from(text),
    decrypt: (sealed: Uint8Array) => Buffer.from(sealed).toString(),
  };
  const cookie = (value: string): Cookie => ({
    name: 'auth',
    value,
    domain: 'quibnet.test',
    path: '/',
    secure: true,
    httpOnly: true,
    sameSite: 'lax',
    expirationDate: Date.now() / 1000 + 100,
  });
  const signOut: Pending = { method: 'Network.deleteCookies', params: { name: 'auth' } };
  const before = new CookieMirror(file, () => keyring);
  before.write('persist:work', { cookies: [cookie('work')], pending: [signOut] });
  before.write('persist:home', { cookies: [cookie('old')], pending: [] });
  await turn();

  const locked = { ...keyring, available: false };
  const mirror = new CookieMirror(file, () => locked);
  expect(mirror.read('persist:work')).toBeNull();
  mirror.write('persist:home', { cookies: [cookie('new')], pending: [] });
  await turn();
  locked.available = true;
  expect(mirror.read('persist:work')).toEqual({
    cookies: [expect.objectContaining({ value: 'work' })],
    pending: [signOut],
  });
  mirror.write('persist:other', { cookies: [], pending: [] });
  await turn();

  const after = new CookieMirror(file, () => keyring);
  expect(['persist:work', 'persist:home'].map((partition) => after.read(partition)?.cookies[0]?.value)).toEqual([
    'work',
    'new',
  ]);
});
