/*
 * Runs the vault against real files in a temporary folder, with a toy keyring and a clock that the
 * tests set by hand. Each test starts with a path where no file exists yet, so it can tell whether
 * anything was written. The tests read the vault back through its own methods, and compare the raw
 * file where a refused operation must leave it unchanged.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import type { StoredCredential } from './credential.ts';
import { toySecrets } from './testing/toy-secrets.ts';
import { PasswordVault } from './vault.ts';

const folder = mkdtempSync(join(tmpdir(), 'vault-'));
afterAll(() => rmSync(folder, { recursive: true }));
/**
 * A copy, so that tests can turn the keyring off or replace `encrypt` without changing the shared
 * object.
 */
const secrets = { ...toySecrets };
let file: string;
let now: number;
let vault: PasswordVault;
beforeEach(() => {
  file = join(folder, `${Math.random()}.bin`);
  now = 1000;
  vault = new PasswordVault(file, secrets, { now: () => now });
  secrets.available = true;
});
const login = (more = {}) => ({ origin: 'https://site.example', username: 'ann', password: 'secret', ...more });
/**
 * A complete login as an import would supply it. `more` is spread last and so overrides everything
 * before it.
 */
const candidate = (more: Partial<StoredCredential> = {}): StoredCredential => ({
  id: 'theirs',
  title: '',
  createdAt: 5,
  updatedAt: 5,
  ...login(),
  ...more,
});
const names = () => vault.list().map(({ username }) => username);

test('a login is saved with a normalized origin, cleaned text, and the exact password', () => {
  // The default port, path, query and fragment are dropped from the origin. The username loses its
  // spaces and control character, but the password keeps its spaces and tab.
  const saved = vault.save(
    login({ origin: ' https://SITE.example:443/login?next=1#top ', username: '  ann\u0007 ', password: ' se\tcret ' }),
  );
  expect(saved).toMatchObject({ origin: 'https://site.example', username: 'ann', title: '', createdAt: 1000 });
  expect(saved).not.toHaveProperty('password');
  expect(vault.secret(saved.id, 'https://site.example/elsewhere')).toBe(' se\tcret ');
  expect(vault.secret(saved.id, 'https://other.example')).toBeNull();
  // The toy keyring writes base64, so finding this piece of the password would mean that it
  // bypassed encryption.
  expect(readFileSync(file).includes('cret')).toBe(false);
});

test.each([
  ['http', { origin: 'http://site.example' }],
  ['a username in the address', { origin: 'https://ann@site.example' }],
  ['an invalid address', { origin: 'site.example' }],
  ['no password', { password: '' }],
  ['a password that is too long', { password: 'x'.repeat(4097) }],
  ['a username that is too long', { username: 'x'.repeat(321) }],
  ['an unknown ID', { id: 'gone' }],
])('%s is refused, and nothing is saved', (_, fields) => {
  expect(() => vault.save(login(fields))).toThrow(expect.objectContaining({ code: 'invalid' }));
  // No file existed before, so its absence proves that the refused login wrote nothing.
  expect(readdirSync(folder)).not.toContain(file.split('/').at(-1));
});

test('an updated login keeps its ID and creation time and moves to the top', () => {
  const { id } = vault.save(login());
  vault.save(login({ username: 'bob' }));
  // The clock goes back from 1000 to 10, yet `updatedAt` must still grow, here to 1001. Revealing
  // a password relies on this to notice a change.
  now = 10;
  // For an existing login an empty password means keeping the stored one. Without an ID it is
  // refused, as tested above.
  const changed = vault.save(login({ id, username: 'eve', password: '' }));
  expect(changed).toMatchObject({ id, createdAt: 1000, updatedAt: 1001 });
  expect(vault.secret(id, changed.origin)).toBe('secret');
  expect(vault.import([candidate({ username: 'bob', password: 'new' })]).updated).toBe(1);
  // An update by import changes bob's password but, unlike a save, doesn't move the login to the
  // top.
  expect(names()).toEqual(['eve', 'bob']);
  expect([vault.delete(` ${id} `), vault.delete(id), names()]).toEqual([true, false, ['bob']]);
});

test('a login takes the place of the one without a username that has the same password', () => {
  const { id } = vault.save(login());
  // Three logins without a username: one that matches both origin and password, one with another
  // password, and one at another origin. Only the first may disappear when ann gets the password
  // “generated”.
  for (const more of [{}, { password: 'other' }, { origin: 'https://other.example' }])
    vault.save(login({ username: '', password: 'generated', ...more }));
  vault.save(login({ id, password: 'generated' }));
  expect(vault.snapshot().map(({ origin, username, password }) => [origin, username, password])).toEqual([
    ['https://site.example', 'ann', 'generated'],
    ['https://other.example', '', 'generated'],
    ['https://site.example', '', 'other'],
  ]);
});

test('without a keyring or with an unreadable file, every operation fails and the file stays unchanged', () => {
  vault.save(login());
  const whole = readFileSync(file);
  const uses = [() => vault.list(), () => vault.save(login()), () => vault.delete('x'), () => vault.import([])];
  secrets.available = false;
  for (const use of uses) expect(use).toThrow(expect.objectContaining({ code: 'unavailable' }));
  secrets.available = true;
  // Decrypts and parses correctly, but one login has an http origin. That makes the whole file
  // corrupt, instead of silently losing a login at the next save.
  const invalid = secrets.encrypt(
    JSON.stringify({ version: 1, credentials: [{ ...candidate(), origin: 'http://x' }] }),
  );
  // An empty file counts as damaged, whereas a missing one, tested below, is simply an empty
  // vault.
  for (const content of ['', 'random', invalid]) {
    writeFileSync(file, content);
    for (const use of uses) expect(use).toThrow(expect.objectContaining({ code: 'corrupt' }));
    expect(readFileSync(file).equals(Buffer.from(content as string))).toBe(true);
  }
  // Extends the file with zeros to one byte more than 16 MiB.
  truncateSync(file, 16 * 1024 * 1024 + 1);
  expect(uses[0]).toThrow(expect.objectContaining({ code: 'corrupt' }));
  writeFileSync(file, whole);
  // Starting over with a readable file keeps its logins.
  vault.startOver();
  expect(names()).toEqual(['ann']);
  rmSync(file);
  expect(names()).toEqual([]);

  writeFileSync(file, 'random');
  vault.startOver();
  expect(names()).toEqual([]);
  // The damaged file is renamed, not deleted.
  expect(readdirSync(folder).join()).toContain(`${file.split('/').at(-1)}.damaged-`);
});

test('an import adds, updates, and skips exactly what its preview shows', () => {
  const { id } = vault.save(login());
  now = 2000;
  // In order: an update of ann, a duplicate of the entry before it, a new login, an http origin
  // and a value that isn't a login. That gives 1 update, 1 duplicate, 1 addition and 2 rejections.
  const candidates = [
    candidate({ password: 'newer' }),
    candidate({ password: 'the first one counts' }),
    candidate({ username: 'bob', createdAt: 9000, updatedAt: 9000 }),
    candidate({ origin: 'http://site.example' }),
    'nonsense',
  ];
  expect(vault.previewImport(candidates)).toEqual({ add: 1, update: 1, duplicate: 1, rejected: 2 });
  expect(vault.import(candidates)).toEqual({ added: 1, updated: 1, duplicates: 1, rejected: 2 });
  // The updated login keeps its own ID and creation time. The new one gets a fresh ID and the
  // current time, not the 9000 it came with.
  expect(vault.snapshot()).toEqual([
    candidate({ id, password: 'newer', createdAt: 1000, updatedAt: 2000 }),
    candidate({ id: expect.not.stringMatching('theirs') as string, username: 'bob', createdAt: 2000, updatedAt: 2000 }),
  ]);
  // The vault already has these passwords, so importing them again changes nothing.
  expect(vault.import(candidates)).toMatchObject({ added: 0, updated: 0 });
});

test('a full vault accepts changes but no new logins, by count and by size', () => {
  // Two places remain below the limit of 5000, so of the five further logins two are added and
  // three rejected.
  const many = Array.from({ length: 4998 }, (_, index) => candidate({ username: `user ${index}` }));
  vault.import(many);
  const more = Array.from({ length: 5 }, (_, index) => candidate({ username: `more ${index}` }));
  expect(vault.previewImport(more)).toMatchObject({ add: 2, rejected: 3 });
  expect(vault.import(more)).toMatchObject({ added: 2, rejected: 3 });
  // A single save throws where an import only counts the login as rejected.
  expect(() => vault.save(login())).toThrow(expect.objectContaining({ code: 'full' }));
  const [first] = vault.list();
  expect(vault.save(login({ id: first!.id, username: 'changed' })).username).toBe('changed');

  // Nor is anything that would exceed the size limit for reading.
  const [whole, { encrypt }] = [readFileSync(file), secrets];
  // Makes the encrypted content one byte larger than 16 MiB. The save must fail before writing, or
  // the vault could not be read again.
  secrets.encrypt = () => Buffer.alloc(16 * 1024 * 1024 + 1);
  expect(() => vault.save(login({ id: first!.id }))).toThrow(expect.objectContaining({ code: 'full' }));
  secrets.encrypt = encrypt;
  expect(readFileSync(file).equals(whole)).toBe(true);
});
