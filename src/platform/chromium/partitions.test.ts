import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { settingsFor } from '../../shared/settings.ts';
import type { Secrets } from '../desktop.ts';
import type { Window } from '../window.ts';
import { CookieMirror } from './cookie-mirror.ts';
import type { Page } from './page.ts';
import { click, openGuest, plainFile, serveSite, startTestPlatform, type TestPlatform } from './testing/site.ts';

let platform: TestPlatform;
let window: Window;
let site: Awaited<ReturnType<typeof serveSite>>;
let files = 0;
// Encryption is tested with the keyring; this test only checks that nothing is written unencrypted.
const secrets: Secrets = {
  available: true,
  backend: 'test',
  encrypt: (text) => Buffer.from(text).map((byte) => byte ^ 85),
  decrypt: (sealed) =>
    Buffer.from(sealed)
      .map((byte) => byte ^ 85)
      .toString(),
};

beforeAll(async () => {
  const cookie = (text: string) => ({ 'set-cookie': text, 'content-type': 'text/html' });
  site = await serveSite({
    '/a': '<script>localStorage.kept = 1; document.cookie = "seen=1; max-age=99"</script><title>A</title>',
    '/sign-in': (_request, response) =>
      void response.writeHead(200, cookie('auth_token=secret-7; HttpOnly; Max-Age=9999')).end('in'),
    '/sign-out': (_request, response) =>
      void response.writeHead(200, { ...cookie('auth_token=; Max-Age=0'), 'cache-control': 'no-store' }).end('out'),
    '/app': `<script>onclick = () => fetch('/sign-out', { method: 'POST' })</script>`,
    '/opener': `<script>onclick = () => { child = open('/child', 'named', 'width=300,height=200'); }</script>`,
    '/child': `<script>who = String(!!opener) + name + typeof quibHost</script><title>Child</title>`,
    '/file': (_request, response) =>
      void response.writeHead(200, { 'cache-control': 'max-age=99' }).end(String(++files)),
    '/link': '<a href="/child" target="_blank" style="position: fixed; inset: 0">child</a>',
  });
  platform = await startTestPlatform({
    settings: { ...settingsFor('https://quibnet.test'), serviceOrigin: site.origin },
    secrets: () => secrets,
  });
  window = platform.openWindow();
}, 90_000);
afterAll(async () => {
  await platform?.end();
  site?.close();
}, 30_000);

test('the sign-in cookie can be read and written before any page exists, and its changes are reported', async () => {
  const { cookies } = platform.sessions.default;
  const changes: string[] = [];
  const off = cookies.on('changed', ({ cookie, removed, cause }) =>
    changes.push(`${removed ? '-' : '+'}${cookie.value} ${cause}`),
  );
  const token = { url: site.origin, name: 'auth_token' };
  await cookies.set({ ...token, value: 'early', expirationDate: Date.now() / 1000 + 1000 });
  expect(await cookies.get(token)).toMatchObject([{ value: 'early', domain: '127.0.0.1' }]);

  const guest = await openGuest(platform, window, `${site.origin}/sign-in`);
  await expect
    .poll(() => changes, { timeout: 20_000 })
    .toEqual(['+early explicit', '-early overwrite', '+secret-7 explicit']);
  // The next start knows it without a page, and it is never readable on disk.
  const file = join(platform.userData, 'engine/vantle-cookies');
  await expect.poll(() => secrets.decrypt(readFileSync(file))).toContain('secret-7');
  expect(readFileSync(file, 'latin1')).not.toContain('secret-7');
  expect(new CookieMirror(plainFile(file), () => secrets).read('')?.cookies).toMatchObject([{ value: 'secret-7' }]);

  // A page may sign out without navigating or reading the server's response.
  await guest.view(`load('${site.origin}/app')`);
  await expect
    .poll(() => guest.page.run('typeof onclick', { world: 0 }).catch(() => ''), { timeout: 20_000 })
    .toBe('function');
  await guest.page.run('onclick()', { world: 0 });
  await expect.poll(() => changes.at(-1), { timeout: 20_000 }).toBe('-secret-7 explicit');
  off();
}, 60_000);

test('cookies can be read without an open page, and a page is opened only if there may be any', async () => {
  const opened: string[] = [];
  const off = platform.contents.on('created', ({ session }) => opened.push(session.partition));
  const cookies = (partition: string) => platform.sessions.of(partition).cookies.get({ url: site.origin });
  expect([await cookies('persist:new'), await cookies('private')]).toEqual([[], []]);
  expect(opened).toEqual([]);

  const page = await platform.contents.createHidden({
    session: platform.sessions.of('persist:new'),
    url: `${site.origin}/a`,
  });
  await expect.poll(() => page.title, { timeout: 20_000 }).toBe('A');
  page.close();
  expect(await cookies('persist:new')).toMatchObject([{ name: 'seen', value: '1' }]);
  expect(opened).toEqual(['persist:new', 'persist:new']);
  off();
}, 60_000);

test('only requests that match a rule are intercepted, and can be blocked, redirected, or answered', async () => {
  const session = platform.sessions.default;
  const seen: string[] = [];
  const ends = [
    session.onRequest(['*/blocked', '*/marked'], ({ url, type, frameUrl }) => {
      seen.push(`${new URL(url).pathname} ${type} ${new URL(frameUrl).pathname}`);
      return url.endsWith('/blocked') ? { cancel: true } : { redirect: 'quib-ext://kit/pixel' };
    }),
    session.serve('quib-ext://kit/', ({ url }) => ({
      status: 200,
      headers: { 'content-type': 'text/html' },
      body: `<title>${url}</title>`,
    })),
  ];
  const guest = await openGuest(platform, window, `${site.origin}/a`);
  await guest.settled();
  await guest.page.run(`Promise.all(['/blocked', '/marked'].map((src) => new Promise((end) => {
    const image = new Image();
    image.onload = image.onerror = () => end(0);
    image.src = src;
  })))`);
  expect(seen.toSorted()).toEqual(['/blocked Image /a', '/marked Image /a']);
  await guest.during(() => guest.view(`load('quib-ext://kit/page?1')`));
  expect(await guest.page.run('[document.title, isSecureContext]')).toEqual(['quib-ext://kit/page?1', true]);
  expect(await guest.view('url')).toBe('quib-ext://kit/page?1');
  for (const end of ends) end();
  await session.clearStorage();
  await guest.during(() => guest.view(`load('${site.origin}/app')`));
  expect(await guest.page.run('document.cookie + (localStorage.kept ?? "")')).toBe('');
}, 60_000);

test('clearing the cache makes the next request fetch the file again', async () => {
  const guest = await openGuest(platform, window, `${site.origin}/child`);
  await guest.settled();
  const read = () => guest.page.run("fetch('/file').then((file) => file.text())");
  for (let round = 0; round < 3; round++) {
    let kept = await read();
    for (let seen = await read(); seen !== kept; seen = await read()) kept = seen; // anything written during deletion may go too
    await platform.sessions.default.clearStorage({ origins: [site.origin], kinds: ['cache'] });
    expect(await read()).not.toBe(kept);
  }
}, 60_000);

test('a popup needs approval, floats over its opener, and closes with its opener or its window', async () => {
  const popup = async (path: string) => {
    const opener = await openGuest(platform, window, `${site.origin}${path}`);
    await opener.settled();
    const opened = new Promise<Page>((resolve) =>
      opener.page.setOpenPolicy(
        () => 'popup',
        (page) => resolve(page as Page),
      ),
    );
    await click(opener.page, 50, 50);
    const page = await opened;
    await expect.poll(() => page.title, { timeout: 20_000 }).toBe('Child');
    expect(page.url).toBe(`${site.origin}/child`);
    return { opener, page };
  };
  const frames = () => window.contents.run(`document.querySelectorAll('.popup-frame').length`);

  const { opener, page } = await popup('/opener');
  expect([page.kind, page.opener, page.window, await page.run('who')]).toEqual([
    'popup',
    opener.page,
    window,
    'truenamedundefined',
  ]);
  expect(await opener.page.run('child.document.title')).toBe('Child');
  expect(await frames()).toBe(1);
  void page.run('close()').catch(() => {});
  await expect.poll(() => page.destroyed, { timeout: 20_000 }).toBe(true);
  expect(await frames()).toBe(0);

  const link = await popup('/link');
  await link.opener.view('dispose()');
  await expect.poll(() => link.page.destroyed, { timeout: 20_000 }).toBe(true);

  const refused = await openGuest(platform, window, `${site.origin}/opener`);
  await refused.settled();
  refused.page.setOpenPolicy(() => 'deny');
  const count = platform.contents.all().length;
  await click(refused.page, 50, 50);
  await expect.poll(() => refused.page.run('typeof child'), { timeout: 20_000 }).toBe('object');
  expect(platform.contents.all()).toHaveLength(count);
}, 90_000);

test("a guest using another identity's storage is closed", async () => {
  const other = platform.openWindow('persist:other');
  const rightful = await openGuest(platform, other, `${site.origin}/app`);
  await rightful.settled();
  await window.contents.run(
    `{ const { setAttribute } = Element.prototype; Element.prototype.setAttribute = function (name, value) { setAttribute.call(this, name, name === 'partition' ? 'persist:other' : value); }; 0 }`,
  );
  const stray = await openGuest(platform, window, `${site.origin}/app`);
  await expect.poll(() => stray.page.destroyed, { timeout: 20_000 }).toBe(true);
  expect(rightful.page.destroyed).toBe(false);
}, 60_000);
