import { expect, test } from 'vitest';
import { startMain } from '../shell/testing/main.ts';
import { openPage, showNews } from './index.ts';

test("an account's page opens in its own window, even if only another account has one", async () => {
  await using main = startMain();
  const { accounts, identities, windows } = main.shell;
  accounts.bind('ann', 'Ann', true);
  const bobs = await main.open({ profileId: accounts.bind('bob', 'Bob').localId });
  main.told(bobs);
  openPage(main.shell, identities.default, 'https://alpha.test/');
  expect([main.told(bobs), windows.ofIdentity(identities.default.id).length]).toEqual([[], 1]);
});

test('news for a window that fills the screen goes to the desktop, or waits if the desktop shows none', async () => {
  await using main = startMain();
  const { identities } = main.shell;
  const { platform } = main;
  const window = await main.open();
  const fill = async (on: boolean) => {
    window.setFullscreen(on);
    await new Promise(setImmediate);
  };
  const news = { from: 'Chat', title: 'Mira', body: 'This customer pays more' };
  const cards = () => main.told(window).filter(({ channel }) => channel === 'vantle:toast');
  await fill(true);

  const { notifications } = platform;
  const onDesktop: string[] = [];
  const show = async ({ title }: { title: string }) => {
    onDesktop.push(title);
    return { on: () => () => {}, close() {} };
  };
  Object.assign(platform, { notifications: { supported: true, show } });
  await showNews(main.shell, identities.default, news);
  expect([onDesktop, cards()]).toEqual([['Mira'], []]);

  Object.assign(platform, { notifications });
  await showNews(main.shell, identities.default, news);
  const takeBack = await showNews(main.shell, identities.default, { ...news, title: 'A mistake' });
  takeBack();
  expect(cards()).toEqual([]);
  await fill(false);
  expect(cards()).toMatchObject([{ title: 'Mira', lifetime: 'sticky' }]);

  await fill(true); // for a customer, who looks at it while the user works in another window
  const other = await main.open({ forceNew: true });
  main.told(other);
  other.focused = false;
  window.focus();
  await showNews(main.shell, identities.default, news);
  openPage(main.shell, identities.default, 'https://alpha.test/');
  expect(main.shell.windows.externalOpenTarget()).toBe(other);
  expect(main.told(other)).toMatchObject(
    expect.arrayContaining([
      expect.objectContaining({ title: 'Mira' }),
      expect.objectContaining({ url: 'https://alpha.test/' }),
    ]),
  );
});
