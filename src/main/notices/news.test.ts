import { expect, test } from 'vitest';
import { startMain } from '../shell/testing/main.ts';
import { openPage } from './index.ts';

test("an account's page opens in its own window, even if only another account has one", async () => {
  await using main = startMain();
  const { accounts, identities, windows } = main.shell;
  accounts.bind('ann', 'Ann', true);
  const bobs = await main.open({ profileId: accounts.bind('bob', 'Bob').localId });
  main.told(bobs);
  openPage(main.shell, identities.default, 'https://alpha.test/');
  expect([main.told(bobs), windows.ofIdentity(identities.default.id).length]).toEqual([[], 1]);
});
