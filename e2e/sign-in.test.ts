import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { signIn as enterName } from './harness/accounts.ts';
import { type App, startApp } from './harness/app.ts';
import { openTab, type Page } from './harness/page.ts';

const patient = { timeout: 30_000 };

const signIn = async (app: App, name: string, address = 'quibnet.test/oauth') =>
  enterName(await app.tab(address), name);

/** Signs out on a page of the service, not in the menu. */
const signOutOn = (page: Page) =>
  page.run(`void setTimeout(() => {
    const form = Object.assign(document.createElement('form'), { method: 'post', action: '/sign-out' });
    document.body.append(form);
    form.submit();
  })`);

const logFiles = (app: App): string => {
  const folder = join(app.home, '.quib-vantle/logs');
  return readdirSync(folder)
    .map((name) => readFileSync(join(folder, name), 'utf8'))
    .join('');
};
const logs = (app: App): string => app.output + logFiles(app);

test('when signed out, the sign-in page opens first, then the requested address', async () => {
  await using app = await startApp({ person: null, args: ['https://alpha.test/page?title=Wanted'], start: false });
  app.service.behave('/oauth', { fault: 'reset' });
  await app.start();
  const window = await app.page('/blank.html', 'quibnet.test could not be reached');
  app.service.behave('/oauth');
  await window.press('Enter');
  await app.tab('quibnet.test/oauth');
  expect(await app.windows()).toEqual([]);
  await signIn(app, 'Ada');
  await expect.poll(() => app.tabs(), patient).toContain('https://alpha.test/page?title=Wanted');
  await expect.poll(async () => (await app.tabs()).filter((url) => url.includes('/oauth')), patient).toEqual([]);
  expect(await app.windows()).toHaveLength(1);

  await app.stop();
  await app.start();
  const again = await app.window(); // without signing in again

  await again.click('[data-id=sidebar-account]');
  await again.click('text=Sign out of Ada');
  await (await app.tab('quibnet.test/oauth')).until('innerWidth > 0 && innerWidth < 500'); // in its own small window
  await app.stop();
  await app.start();
  await app.tab('quibnet.test/oauth');
  expect(await app.windows()).toEqual([]);

  await signIn(app, 'Ada');
  const last = await app.window();
  expect(logFiles(app)).toContain('alpha.test');
  await openTab(last, 'alpha.test/leave');
  const letter = await app.tab('/leave');
  await letter.click('input');
  await letter.type('Dear Bob');
  await last.click('[data-id=sidebar-account]');
  await last.click('text=Sign out and delete my data…');
  await last.until("document.querySelector('.page-dialog')?.innerText.startsWith('Leave this page?')");
  await last.click('text=Leave'); // before "Delete", after which the user may walk away
  const exited = once(app.main, 'exit');
  await (await app.question()).click('text=Delete');
  await exited;
  expect(app.read('dock-store.json')).toBeNull();
  expect(logFiles(app)).not.toContain('alpha.test');
  await app.stop();
  await app.start();
  await signIn(app, 'Bob'); // now the first user here
  await (await app.window()).until("document.querySelector('[data-id=sidebar-account-name]')?.innerText === 'Bob'");
  expect(JSON.parse(app.read('browser-accounts.json')!).accounts).toMatchObject([{ name: 'Bob', localId: 'default' }]);
});

test('the user is known even if the service is down, and signing out leaves nothing for the next user', async () => {
  await using app = await startApp({ person: null, start: false });
  await app.start(['https://alpha.test/page?title=Mine']);
  await signIn(app, 'Ada');
  await (await app.window()).until("document.querySelector('[data-id=sidebar-account-name]')?.innerText === 'Ada'");
  await app.stop();
  for (const path of ['/api/accountMenu', '/settings']) app.service.behave(path, { fault: 'reset' });
  await app.start(['https://quibnet.test/home']);
  const window = await app.window();
  await window.until("document.querySelector('[data-id=sidebar-account-name]')?.innerText === 'Ada'");
  await window.press('Control+,');
  await window.until("document.querySelector('[role=dialog]')?.innerText.includes('quibnet could not be reached')");
  for (const path of ['/api/accountMenu', '/settings']) app.service.behave(path);
  await window.click('text=Retry');
  await app.tab('/settings?embed');
  await window.press('Escape');

  const home = await app.tab('quibnet.test/home');
  await signOutOn(home);
  await app.tab('quibnet.test/oauth');
  await app.stop();
  await app.start();
  await signIn(app, 'Bob');
  const frame = await app.window();
  await frame.until("document.querySelector('[data-id=sidebar-account-name]')?.innerText === 'Bob'");
  expect(await frame.text()).not.toContain('Mine');
});

test('after any kind of crash, signed-in users stay signed in and signed-out users stay signed out', async () => {
  await using app = await startApp({ person: null });
  const [home, cookies] = ['https://quibnet.test/home', join(app.userData, 'engine/Default/Storage')];
  const isWritten = () =>
    readdirSync(cookies, { recursive: true, encoding: 'utf8' }).some(
      (name) => name.endsWith('/Cookies') && readFileSync(join(cookies, name)).includes('auth_token'),
    );
  const cutOff = async () => {
    app.killAll();
    await app.stop();
    await app.start([home]);
  };
  const greets = async () => (await app.tab(home)).until("document.querySelector('h1')?.innerText.includes('Ada')");

  await signIn(app, 'Ada');
  await expect.poll(() => app.read('own-sign-in.json'), patient).not.toBeNull(); // the service has said who it is
  await expect.poll(isWritten, { timeout: 20_000 }).toBe(true); // on its own, the engine takes half a minute
  await cutOff();
  await greets();
  await app.killEngine();
  await greets();
  await cutOff();
  await greets();

  process.kill(app.pid, 'SIGSTOP'); // so busy that it learns of nothing
  await signOutOn(await app.tab(home));
  await app.tab('quibnet.test/oauth');
  await app.kill();
  await app.start();
  await app.tab('/oauth?origin='); // in its own window
  await expect.poll(() => app.windows(), patient).toEqual([]);

  await signIn(app, 'Ada');
  const frame = await app.window();
  await frame.click('[data-id=sidebar-account]');
  await frame.click('text=Sign out of Ada');
  await app.tab('quibnet.test/oauth');
  await cutOff();
  await app.tab('quibnet.test/oauth');
  expect(await app.windows()).toEqual([]);
});

test('a one-time sign-in link opens in the sign-in window and is never logged', async () => {
  await using app = await startApp({ person: null });
  await app.tab('quibnet.test/oauth');
  app.launch(['https://quibnet.test/auth/magic-link/verify?token=once-only-7411']);
  await signIn(app, 'Ada', 'magic-link/verify');
  await app.window();
  expect(logs(app)).toContain('/auth/magic-link/verify');
  await app.stop();
  expect(logs(app)).not.toContain('once-only-7411');
});
