import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { Window } from '../../platform/index.ts';
import type { FakeWindow } from '../../platform/testing/fake-platform.ts';
import { startMain } from '../shell/testing/main.ts';

const folder = mkdtempSync(join(tmpdir(), 'passwords-'));
afterAll(() => rmSync(folder, { recursive: true }));

type Answer = Record<string, any>;
function start() {
  const main = startMain();
  const { platform } = main;
  return {
    ...main,
    ask: (window: Window, route: string, argument?: unknown) =>
      platform.invoke(window, `vantle:passwords:${route}`, argument) as Promise<Answer>,
    /** What the file dialogs return from now on. */
    choose: (file: string | null) =>
      Object.assign(platform.dialogs, { openFile: async () => file, saveFile: async () => file }),
    agree: () => void (platform.answer = 1),
  };
}
const login = (more = {}) => ({ origin: 'https://site.example/login', username: 'ann', password: 'secret', ...more });

test('each account has its own logins, and private windows have none', async () => {
  await using main = start();
  const { ask, open, shell } = main;
  const [one, two, bob, hidden] = [
    await open(),
    await open(),
    await open({ profileId: shell.accounts.bind('bob', 'Bob').localId }),
    await open({ privateSessionId: 'p' }),
  ];
  await ask(one, 'save', login());
  const names = async (window: Window) =>
    (await ask(window, 'list')).credentials?.map(({ username }: Answer) => username);
  expect([await names(one), await names(two), await names(bob)]).toEqual([['ann'], ['ann'], []]);
  for (const route of ['list', 'save', 'generate', 'generation-policy', 'export', 'breach-check'])
    expect(await ask(hidden, route, login())).toEqual({ ok: false, error: 'unauthorized' });

  await ask(bob, 'set-generation-policy', { length: 30, uppercase: false, numbers: false, symbols: false });
  expect(await ask(bob, 'set-generation-policy', { length: 8 })).toEqual({ ok: false, error: 'invalid' });
  const { credential } = await ask(bob, 'generate', { origin: 'https://site.example' });
  expect(credential).not.toHaveProperty('password');
  main.agree();
  expect((await ask(bob, 'reveal', credential)).password).toMatch(/^[a-km-z]{30}$/);
  expect((await ask(one, 'generation-policy')).policy).toMatchObject({ length: 20, symbols: true });
});

test('a password is shown only after a dialog, and only if nothing changed in the meantime', async () => {
  await using main = start();
  const { ask, platform, shell } = main;
  const window = await main.open({ profileId: shell.accounts.bind('bob', 'Bob').localId });
  const { credential } = await ask(window, 'save', login());
  const reveal = () => ask(window, 'reveal', credential);
  expect(await reveal()).toEqual({ ok: false, error: 'cancelled' });
  expect(platform.boxes).toMatchObject([
    { title: 'Reveal saved password?', buttons: ['Cancel', 'Reveal'], defaultId: 0 },
  ]);
  main.agree();
  expect(await reveal()).toEqual({ ok: true, password: 'secret' });

  const changedMeanwhile = reveal();
  await ask(window, 'save', login({ id: credential.id, password: 'newer' }));
  expect((await changedMeanwhile).error).toBe('not-found');
  const closedMeanwhile = ask(window, 'reveal', (await ask(window, 'list')).credentials[0]);
  window.close();
  expect((await closedMeanwhile).error).toBe('unauthorized');
});

test('logins can be moved to another computer in an encrypted file, with a preview and undo', async () => {
  const file = join(folder, 'logins.quibvault');
  const passphrase = 'correct horse battery';
  {
    await using old = start();
    const window = await old.open();
    await old.ask(window, 'save', login());
    await old.ask(window, 'save', login({ username: 'bob' }));
    old.choose(file);
    expect((await old.ask(window, 'export', { passphrase })).error).toBe('cancelled');
    expect(existsSync(file)).toBe(false);
    old.agree();
    expect(await old.ask(window, 'export', { passphrase })).toEqual({ ok: true, exported: 2 });
    expect(readFileSync(file, 'utf8')).not.toContain('site.example');
    old.choose(join(file, 'below a file'));
    expect((await old.ask(window, 'export', { passphrase })).error).toBe('invalid');
  }
  await using main = start();
  const { ask, choose, agree, platform } = main;
  const [window, other] = [await main.open(), await main.open()];
  await ask(window, 'save', login({ password: 'old' }));
  choose(file);
  expect((await ask(window, 'import-preview', { passphrase: 'something else' })).error).toBe('decrypt-failed');
  const preview = () => ask(window, 'import-preview', { passphrase });
  const first = await preview();
  expect(first).toMatchObject({ ok: true, total: 2, add: 1, update: 1, duplicate: 0, rejected: 0 });
  expect((await ask(other, 'import-commit', first)).error).toBe('expired');
  expect((await ask(window, 'import-commit', first)).error).toBe('cancelled');
  agree();
  expect((await ask(window, 'import-commit', first)).error).toBe('expired');

  const before = await ask(window, 'list');
  const second = await preview();
  const { rollbackId, ...counts } = await ask(window, 'import-commit', second);
  expect(counts).toEqual({ ok: true, added: 1, updated: 1, duplicates: 0, rejected: 0 });
  expect(platform.boxes.at(-1)).toMatchObject({ message: 'Add 1 and update 1 saved passwords?' });
  expect(await ask(window, 'import-undo', { rollbackId })).toEqual({ ok: true });
  expect(await ask(window, 'list')).toEqual(before);

  const third = await preview();
  await ask(window, 'save', login({ username: 'eve' }));
  expect((await ask(window, 'import-commit', third)).error).toBe('vault-changed');
  const again = await ask(window, 'import-commit', await preview());
  await ask(window, 'save', login({ username: 'joe' }));
  expect((await ask(window, 'import-undo', again)).error).toBe('vault-changed');
});

test("another browser's export is previewed first, and invalid logins are skipped", async () => {
  await using main = start();
  const { ask, choose } = main;
  const window = (await main.open()) as FakeWindow;
  const file = join(folder, 'export.csv');
  writeFileSync(file, 'name,url,username,password\nA,https://a.example,ann,pw\nB,http://b.example,ann,pw\n');
  choose(file);
  const preview = await ask(window, 'chromium-import-preview');
  expect(preview).toMatchObject({ source: 'Chrome CSV', total: 2, add: 1, update: 0, duplicate: 0, rejected: 1 });
  expect((await ask(window, 'chromium-import-commit', { ...preview, categories: [] })).error).toBe('category-required');
  main.agree();
  const commit = { ...preview, categories: ['passwords'] };
  const done = await ask(window, 'chromium-import-commit', commit);
  expect(done).toMatchObject({ ok: true, added: 1, rejected: 1 });
  const repeated = { ...(await ask(window, 'chromium-import-preview')), categories: ['passwords'] };
  expect((await ask(window, 'chromium-import-commit', repeated)).error).toBe('no-changes');
  await ask(window, 'import-undo', done);
  expect((await ask(window, 'list')).credentials).toEqual([]);
  choose(folder);
  expect((await ask(window, 'chromium-import-preview')).error).toBe('too-large');
});
