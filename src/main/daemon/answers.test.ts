import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Caller } from '../calls/index.ts';
import { startMain } from '../shell/testing/main.ts';
import { rights } from './rights.ts';

let home: string;
let main: ReturnType<typeof startMain>;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'answers-'));
  vi.stubEnv('QUIB_HOME', home);
  main = startMain();
});
afterEach(async () => {
  await main[Symbol.asyncDispose]();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

/** Calls the daemon like a page of this site. */
function asked(origin: string) {
  const { shell } = main;
  const identity = shell.identities.default;
  const gone = new AbortController().signal;
  const caller = { kind: 'page', identity, origin, gone, isPageItself: true } as unknown as Caller;
  return (name: string, payload: object = {}) => shell.calls.call(caller, name, payload);
}
const grant = (origin: string, request: object) =>
  rights.of(main.shell).daemon.store.grant(origin, request, { forThisRun: true });

test('an app can move, delete, and trash its own files, but no others', async () => {
  const notes = 'https://notes.quibnet.test';
  const ask = asked(notes);
  await expect(ask('fs.rm', { path: 'a' })).rejects.toMatchObject({ code: 'not-granted' });
  grant(notes, { fs: 'scoped' });
  for (const path of ['a', 'b', 'c']) await ask('fs.writeFile', { path, content: path });
  const folder = join(home, '.quib-browser/apps', 'notes.quibnet.test');
  const others = join(home, 'letter');
  writeFileSync(others, 'mine');

  await ask('fs.rename', { from: 'a', to: 'renamed' });
  await ask('fs.rm', { path: 'b' });
  await expect(ask('fs.rm', { path: 'b' })).rejects.toMatchObject({ code: 'ENOENT' });
  const trash = mkdtempSync(join(home, 'trash-'));
  main.platform.system.moveToTrash = (path) => rename(path, join(trash, 'c'));
  await ask('fs.trash', { path: 'c' });
  expect([readdirSync(folder), readdirSync(trash)]).toEqual([['renamed'], ['c']]);

  for (const [name, payload] of Object.entries({
    'fs.rename': { from: 'renamed', to: others },
    'fs.rm': { path: others },
    'fs.trash': { path: '../../../letter' },
  }))
    await expect(ask(name, payload), name).rejects.toMatchObject({ code: 'outside' });
  symlinkSync(others, join(folder, 'link'));
  await ask('fs.rm', { path: 'link' }); // the link itself, not its target
  expect(readFileSync(others, 'utf8')).toBe('mine');
});

test("an app's request waits until no other account's window is in front", async () => {
  const { accounts } = main.shell;
  const { windows } = main.platform;
  accounts.bind('ann', 'Ann', true);
  const anns = await main.open();
  const bobs = await main.open({ profileId: accounts.bind('bob', 'Bob').localId });
  const opened = vi.fn().mockResolvedValue({ on: () => {}, answer: Promise.resolve(true) });
  Object.assign(main.platform, { openWindow: opened });
  const front = (window: typeof anns) => {
    for (const one of [anns, bobs]) one.focused = one === window;
    windows.emit('focus-changed', window);
  };
  front(bobs);
  const { daemon } = rights.of(main.shell);
  const asking = daemon.requestPermissions('https://notes.quibnet.test', { secrets: true });
  await new Promise(setImmediate);
  expect(opened).not.toHaveBeenCalled();
  front(anns);
  await asking;
  expect(daemon.store.query('https://notes.quibnet.test').secrets).toBe(true);
});

test('a file that is saved again before the last save is done ends up with the last text', async () => {
  const notes = 'https://notes.quibnet.test';
  grant(notes, { fs: 'scoped' });
  const ask = asked(notes);
  for (let round = 0; round < 20; round++) {
    const texts = ['long '.repeat(50_000), 'short', `last ${round}`];
    await Promise.all(texts.map((content) => ask('fs.writeFile', { path: 'draft', content })));
    expect(await ask('fs.readFile', { path: 'draft' })).toEqual({ content: `last ${round}` });
  }
});

test('each app has its own secrets, encrypted on disk and unavailable without a keyring', async () => {
  const [notes, tasks] = ['https://notes.quibnet.test', 'https://tasks.quibnet.test'];
  await expect(asked(notes)('secrets.get', { key: 'token' })).rejects.toMatchObject({ code: 'not-granted' });
  for (const origin of [notes, tasks]) grant(origin, { secrets: true });
  await asked(notes)('secrets.set', { key: 'token', value: 'hidden words' });
  expect(await asked(notes)('secrets.get', { key: 'token' })).toEqual({ value: 'hidden words' });
  expect(await asked(tasks)('secrets.get', { key: 'token' })).toEqual({ value: null });
  expect(readFileSync(join(main.userData, 'app-secrets.json'), 'utf8')).not.toContain('hidden words');

  main.platform.secrets.encrypt = () => {
    throw new Error('No keyring');
  };
  await expect(asked(notes)('secrets.set', { key: 'token', value: 'in the clear' })).rejects.toThrow('No keyring');
  await asked(notes)('secrets.delete', { key: 'token' });
  expect(await asked(notes)('secrets.list')).toEqual({ keys: [] });
  expect(existsSync(join(main.userData, 'app-secrets.json'))).toBe(true);
});
