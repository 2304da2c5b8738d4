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
  ]) {
    offers.typed(sender, login());
    offers.taken(sender);
  }
  await new Promise(setImmediate);
  expect(platform.boxes).toEqual([]);
});

test('a login is asked about once the page has taken it, with the name from the page before, and not when its user goes elsewhere', async () => {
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
  await guest.load(SITE);
  offers.typed(from(guest), login({ username: '' }));
  guest.url = 'https://elsewhere.example/';
  guest.emit('committed', { url: guest.url, mainFrame: true, sameDocument: false });
  await expect.poll(() => logins(window)).toEqual(['ben one']);
  await guest.load(SITE);
  expect(platform.boxes).toHaveLength(1);
});

test('a login replaces only the one that it belongs to', async () => {
  await using main = start();
  const { platform, offers, from, logins } = main;
  platform.answer = 1;
  const window = await main.open();
  const guest = platform.guest(window, SITE);
  const submit = async (more: object) => {
    const before = platform.boxes.length;
    offers.typed(from(guest), login(more));
    offers.taken(from(guest));
    await new Promise(setImmediate);
    return platform.boxes.length > before;
  };
  await submit({ username: 'ann', password: 'ann' });
  await submit({ username: '', password: 'the door code' }); // a page that asks for nothing else
  expect(logins(window).toSorted()).toEqual([' the door code', 'ann ann']);
  await submit({ username: 'Ann Smith', oldPassword: 'ann', password: 'new' }); // her name as others see it
  // Made by us before the name was typed.
  await submit({ username: '', password: 'strong', oldPassword: 'none' });
  await submit({ username: 'cid', password: 'strong' });
  expect(logins(window).toSorted()).toEqual(['ann new', 'cid strong']);
  expect(await submit({ username: '', password: 'new' })).toBe(false);

  platform.answer = 0;
  platform.boxes.length = 0;
  for (const username of ['d', 'e', 'f', 'g', 'h']) await submit({ username });
  expect(platform.boxes).toHaveLength(3);
});

test('where there is no keyring, that is said at the first login, once', async () => {
  await using main = start();
  const { platform, offers, from, told } = main;
  Object.assign(platform.secrets, { available: false });
  const window = await main.open();
  const guest = platform.guest(window, SITE);
  told(window);
  const notices = async (username: string) => {
    offers.typed(from(guest), login({ username }));
    offers.taken(from(guest));
    await new Promise(setImmediate);
    return told(window).filter(({ channel }) => channel === 'vantle:toast').length;
  };
  expect([await notices('ann'), await notices('ben'), platform.boxes.length]).toEqual([1, 0, 0]);
});
