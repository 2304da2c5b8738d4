import { expect, test } from 'vitest';
import type { FakeSession } from '../../platform/testing/fake-session.ts';
import { startMain } from '../shell/testing/main.ts';
import { AppNews } from './app-news.ts';

test('the card about a message goes once the user is back at its conversation', async () => {
  await using main = startMain();
  const identity = main.shell.identities.default;
  const window = await main.open();
  const url = 'https://chat.test/#bob';
  const page = main.platform.contents.add('guest', identity.session as FakeSession, window, 'https://chat.test/');
  page.shown = false;
  const cards = async () => {
    await new Promise(setImmediate);
    return main.told(window).flatMap(({ channel }) => (String(channel).startsWith('vantle:toast') ? channel : []));
  };
  window.focus();
  await cards();
  new AppNews(identity, main.shell).tell({ title: 'Bob', body: 'Lunch?', uri: url }, 'https://chat.test');
  expect(await cards()).toEqual(['vantle:toast']);
  page.shown = true;
  page.emit('shown', true);
  expect(await cards()).toEqual([]); // another conversation is open there
  page.url = url;
  page.emit('committed', { url, mainFrame: true, sameDocument: true });
  expect(await cards()).toEqual(['vantle:toast-dismiss']);
});
