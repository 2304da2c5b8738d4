import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { AccountStore } from './account-store.ts';

function setup(content?: unknown) {
  const folder = mkdtempSync(join(tmpdir(), 'accounts-'));
  const file = join(folder, 'browser-accounts.json');
  if (content !== undefined) writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
  let now = 1000;
  return {
    file,
    folder,
    store: new AccountStore(file, () => ++now),
    asides: () => readdirSync(folder).filter((name) => name.includes('.damaged-')),
  };
}

test("the first account uses the default data, and signing in again restores an account's own", () => {
  const { store } = setup();
  const ann = store.bind('ann', ' Ann\u200b \n Lee ', true);
  const bob = store.bind('bob', 'Bob', true);
  expect([ann.localId, ann.name]).toEqual(['default', 'Ann Lee']);
  expect(bob.localId).toMatch(/^a-[0-9a-f]{12}$/);
  expect(store.lastUsed()?.userId).toBe('bob');

  store.signOut('bob');
  expect(store.list().map(({ userId }) => userId)).toEqual(['ann']);
  expect(store.lastUsed()?.userId).toBe('ann');
  expect(store.bind('bob', '')).toMatchObject({ localId: bob.localId, name: 'Bob' });
  expect(store.byLocalId(bob.localId)?.signedOut).toBeUndefined();
  store.signOut('ann');
  expect(store.bind('cid', 'Cid', true).localId).not.toBe('default'); // Ann's data stays hers
});

test('a new partition belongs to the first person who signs in there, unless they already have data', () => {
  const { store } = setup();
  const { localId } = store.bind('ann', 'Ann');
  const pending = store.pendingLocalId();
  expect(store.bindTo('ann', 'Ann', pending)).toMatchObject({ adopted: false, account: { localId } });
  expect(store.bindTo('bob', 'Bob', pending)).toMatchObject({ adopted: true, account: { localId: pending } });
  expect(() => store.bindTo('cid', 'Cid', pending)).toThrow('That partition already belongs to another account.');
  expect(() => store.bindTo('cid', 'Cid', '../x')).toThrow('Invalid account local id.');
});

test('damaged entries are dropped, the rest is kept, and the original file is preserved', () => {
  const good = { userId: 'ann', localId: 'a-1', name: 'Ann', addedAt: 1, lastUsedAt: 1, extra: 'kept' };
  const partly = setup({
    version: 1,
    accounts: [good, { userId: 'bob', localId: '../../etc' }, { ...good, userId: 'twin' }],
  });
  expect(partly.store.list()).toEqual([good]);
  partly.store.markUsed('ann');
  expect(partly.asides()).toHaveLength(1);
  expect(JSON.parse(readFileSync(partly.file, 'utf8')).accounts).toMatchObject([{ userId: 'ann', extra: 'kept' }]);

  const broken = setup('{"version":1,"acc');
  broken.store.bind('ann', 'Ann');
  expect(readFileSync(join(broken.folder, broken.asides()[0]!), 'utf8')).toBe('{"version":1,"acc');
  expect(broken.store.list()).toHaveLength(1);
});
