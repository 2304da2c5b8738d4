import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Secrets } from '../../platform/index.ts';
import { CLOSED_MS, StoredTabs } from './stored-tabs.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tabs-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

const secrets = (available: boolean): Secrets => ({
  available,
  backend: '',
  encrypt: (text) => Buffer.from(text),
  decrypt: (sealed) => Buffer.from(sealed).toString(),
});
/** One run of the browser. */
function run<Result>(act: (tabs: StoredTabs) => Result, { isOpen = true } = {}): Result {
  const tabs = new StoredTabs(folder, secrets(isOpen));
  const result = act(tabs);
  tabs.close();
  return result;
}
const bank = { origin: 'https://bank.test', items: '[["who","Ada"]]' };
const shop = { origin: 'https://shop.test', items: '[["cart","tea"]]' };

test('only the same tab gets back what it had stored, and no site whose data was deleted', () => {
  run((tabs) => {
    for (const id of ['one', 'two', 'three']) for (const site of [bank, shop]) tabs.set(id, site);
  });
  run((tabs) => {
    expect(tabs.of('one')).toEqual([bank, shop]);
    tabs.set('one', { ...shop, items: '[]' });
    tabs.set('two', shop); // a new tab
  });
  run((tabs) => {
    expect(['one', 'two'].map((id) => tabs.of(id))).toEqual([[bank], [shop]]);
    tabs.forget((origin) => origin === shop.origin);
    expect(['one', 'two', 'three'].map((id) => tabs.of(id))).toEqual([[bank], [], [bank]]);
    tabs.keepOnly(['three'], []);
  });
  expect(run((tabs) => ['one', 'two', 'three'].map((id) => tabs.of(id)))).toEqual([[], [], [bank]]);
});

test('a closed tab has it again only if it comes back soon, also a saved page that stays in the dock', () => {
  const now = vi.spyOn(performance, 'now').mockReturnValue(0);
  const tabs = new StoredTabs(folder, secrets(true));
  const ids = ['undone', 'kept alive', 'saved'];
  for (const id of ids) tabs.set(id, bank);
  for (const id of ids) tabs.closing(id);
  expect(tabs.of('undone')).toEqual([bank]);
  expect(tabs.keepOnly(['undone', 'saved'], [])).toBe(true);
  now.mockReturnValue(CLOSED_MS + 1);
  expect(tabs.keepOnly(['undone', 'saved'], ['kept alive'])).toBe(false);
  expect(ids.map((id) => tabs.of(id))).toEqual([[bank], [bank], []]);
  tabs.close();
  now.mockRestore();
});

test('while the keyring is locked, nothing is written, and deleted data does not come back later', () => {
  run((tabs) => tabs.set('one', bank));
  run(
    (tabs) => {
      expect(tabs.of('one')).toEqual([]);
      tabs.set('two', shop);
      expect(tabs.of('two')).toEqual([shop]);
    },
    { isOpen: false },
  );
  expect(run((tabs) => ['one', 'two'].map((id) => tabs.of(id)))).toEqual([[bank], []]);
  run((tabs) => tabs.forget(() => true), { isOpen: false });
  expect(readdirSync(folder)).toEqual([]);
});
