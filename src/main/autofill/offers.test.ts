import { expect, test } from 'vitest';
import type { Contents } from '../../platform/index.ts';
import type { FakeWindow } from '../../platform/testing/fake-platform.ts';
import { vaultAccess } from '../passwords/index.ts';
import { startMain } from '../shell/testing/main.ts';
import { Offers } from './offers.ts';

const SITE = 'https://site.example';
const login = (more = {}) => ({ username: 'ann', password: 'one', oldPassword: '', title: 'Site', ...more });

function start() {
  const main = startMain();
  const offers = new Offers(main.shell);
  const from = (contents: Contents, origin = URL.parse(contents.url)!.origin) => ({
    contents,
    frame: { url: `${origin}/in`, origin, top: true },
    document: { tell: () => {}, gone: new AbortController().signal },
  });
  const logins = (window: FakeWindow) =>
    vaultAccess(main.shell.contextOf(window)!)!
      .vault.snapshot()
      .map(({ username, password }) => `${username} ${password}`);
  return { ...main, offers, from, logins };
}

test('nobody is asked about logins of private windows, of pages without TLS, and of frames of other sites', async () => {
  await using main = start();
  const { platform, offers, from } = main;
  const [own, hidden] = [await main.open(), await main.open({ privateSessionId: 'p' })];
  for (const sender of [
    from(platform.guest(hidden, SITE)),
    from(platform.guest(own, 'http://site.example')),
    from(platform.guest(own, SITE), 'https://other.example'),
  ])
    await offers.submitted(sender, login());
  expect(platform.boxes).toEqual([]);
});

test('what was sent off without a form is asked about once the page has taken it, with the name from the page before', async () => {
  await using main = start();
  const { platform, offers, from, logins } = main;
  platform.answer = 1;
  const window = await main.open();
  const guest = platform.guest(window, SITE);
  offers.named(from(guest), 'ben');
  offers.typed(from(guest), login({ username: '' }));
  await new Promise(setImmediate);
  expect(platform.boxes).toEqual([]);
  await guest.load('https://elsewhere.example/');
  await expect.poll(() => logins(window)).toEqual(['ben one']);
  await guest.load(SITE);
  expect(platform.boxes).toHaveLength(1);
});

test('nothing is kept of a page that has gone elsewhere while its user was asked; a changed password belongs to who had the old one', async () => {
  await using main = start();
  const { platform, offers, from, logins } = main;
  platform.answer = 1;
  const window = await main.open();
  const guest = platform.guest(window, SITE);
  const asked = offers.submitted(from(guest), login());
  await guest.load('https://elsewhere.example/');
  await asked;
  expect([platform.boxes.length, logins(window)]).toEqual([1, []]);

  await guest.load(SITE);
  for (const username of ['ann', 'ben']) await offers.submitted(from(guest), login({ username, password: username }));
  await offers.submitted(from(guest), login({ username: '', oldPassword: 'ann', password: 'new' }));
  // Made by us before the name was typed.
  await offers.submitted(from(guest), login({ username: '', password: 'strong', oldPassword: 'none' }));
  await offers.submitted(from(guest), login({ username: 'cid', password: 'strong' }));
  expect(logins(window).toSorted()).toEqual(['ann new', 'ben ben', 'cid strong']);

  platform.answer = 0;
  platform.boxes.length = 0;
  for (const username of ['d', 'e', 'f', 'g', 'h']) await offers.submitted(from(guest), login({ username }));
  expect(platform.boxes).toHaveLength(3);
});
