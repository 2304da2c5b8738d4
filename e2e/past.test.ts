import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { noKeyring, startWithKeyring } from './harness/keyring.ts';
import { noted, openTab, type Page, until } from './harness/page.ts';
import { startWith, testApp } from './harness/session.ts';

const step = async (frame: Page, way: 'Back' | 'Forward', page: Page, until: string) => {
  await frame.click(`[aria-label=${way}]:not(:disabled)`);
  await page.until(`document.readyState === 'complete' && ${until}`);
};

test('sleeping, reopened, and restored tabs keep their history without loading every page in it', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page?title=A'] });
  const frame = await app.window();
  const page = await app.tab('title=A');
  await page.until("document.readyState === 'complete'");
  await page.run("location.href = '/long?sign-out'");
  await page.until("location.search === '?sign-out' && document.readyState === 'complete'");
  await page.run("history.pushState(null, '', '/long?sign-out=no#/one'); location.hash = '/two'; 0");
  await frame.until("document.querySelector('[data-id=address]').ariaLabel.endsWith('/two')");
  await page.run('scrollTo(0, 700)');
  await noted(frame, page);
  const visits = () => app.sites.visitsOf('/long').length;

  await openTab(frame, 'alpha.test/page?title=Other');
  await app.tab('title=Other');
  await frame.press('Control+Shift+H');
  await until(async () => !(await app.tabs()).some((url) => url.includes('/long')), 'sleep');
  expect(visits()).toBe(1);
  await frame.click('text=/long of alpha.test');
  const woken = await app.tab('#/two');
  await woken.until('scrollY === 700');
  await step(frame, 'Back', woken, "location.hash === '#/one'");
  await step(frame, 'Forward', woken, "location.hash === '#/two'");
  expect(visits()).toBe(2);

  await frame.until("document.querySelector('[aria-label=Forward]').disabled");
  await frame.press('Control+w');
  await until(async () => !(await app.tabs()).some((url) => url.includes('/long')), 'the end of the page');
  await frame.press('Control+Shift+T');
  const reopened = await app.tab('#/two');
  expect(visits()).toBe(3);
  await step(frame, 'Back', reopened, "location.hash === '#/one'");
  await frame.until("!document.querySelector('[aria-label=Forward]').disabled");

  await app.stop();
  await app.start();
  const again = await app.window();
  await app.tab('title=A'); // the page from startup comes to the front
  await again.click('text=/long of alpha.test');
  const restored = await app.tab('#/one');
  await restored.until("document.readyState === 'complete'");
  expect(visits()).toBe(4);
  await step(again, 'Forward', restored, "location.hash === '#/two'");
  await step(again, 'Back', restored, "location.hash === '#/one'");
  await restored.run('history.back()'); // the page's own button
  await restored.until("location.search === '?sign-out' && document.readyState === 'complete'");
  await step(again, 'Back', restored, "document.title === 'A'");
  await restored.run('history.forward()');
  await restored.until("location.search === '?sign-out' && document.readyState === 'complete'");
  await restored.run('history.go(-1)');
  await restored.until("document.title === 'A' && document.readyState === 'complete'");
  await again.until("document.querySelector('[aria-label=Back]').disabled");
}, 120_000);

test('a tab that slept is still signed in to a site that stores this for the tab', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/club'], env: { QUIB_MAX_LIVE_TABS: '1' } });
  const frame = await app.window();
  await (await app.tab('/club')).click('#enter');
  const isAsleep = async () => !(await app.tabs()).some((url) => url.includes('/club'));
  const wake = async () => {
    await frame.click('text=/club of alpha.test');
    const page = await app.tab('/club');
    await page.until("document.readyState === 'complete' && who.textContent");
    return page;
  };
  await openTab(frame, 'alpha.test/page?title=Other');
  await until(isAsleep, 'sleep, since there is one tab too many');
  expect(await (await wake()).run('who.textContent')).toBe('Ada');

  await frame.click('text=Other');
  await until(isAsleep, 'sleep again');
  const page = await wake();
  await page.run('sessionStorage.clear(); location.reload()');
  await page.until("document.readyState === 'complete' && who.textContent === 'nobody'"); // signed out for good
});

test('an app keeps its page and history when external links open in another tab or next to it', async () => {
  await using app = await startApp({ start: false });
  const frame = await startWith(app, [{ url: 'https://alpha.test/app?one', app: 'a1' }], {
    apps: [testApp('t1')],
    activeAppId: 'a1',
  });
  const page = await app.tab('/app');
  await page.until("document.readyState === 'complete'");
  await page.run("location.href = '/app?two'");
  await page.until("location.search === '?two' && document.readyState === 'complete'");
  await page.click('#out');
  await app.tab('/page');
  await frame.until("document.querySelectorAll('.guest-frame').length === 2");
  await frame.click('[data-drag-id=a1]');
  await page.until("location.search === '?two' && document.readyState === 'complete'");
  await page.run("document.querySelector('#out').href = '/app?three'; 0");
  await page.click('#out', { button: 'middle' });
  await (await app.tab('/app?three')).until("document.readyState === 'complete'");
  expect(await page.run('location.search')).toBe('?two');
  await step(frame, 'Back', page, "location.search === '?one'");
  expect(await app.tabs()).toHaveLength(3);
}, 120_000);

test('the response to a form is not loaded as an ordinary page after a restart, when the form would look unsent', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page?title=Shop'] });
  const page = await app.tab('title=Shop');
  await page.until("document.readyState === 'complete'");
  await page.run("location.href = '/ways'");
  await page.until("location.pathname === '/ways' && document.readyState === 'complete'");
  await page.click('#send');
  await page.until("document.getElementById('sent')?.textContent === 'POST a=1'");
  await (await app.window()).until("document.querySelector('[data-id=address]').ariaLabel.endsWith('/echo')");
  await noted(await app.window(), page);

  await app.stop();
  await app.start();
  const frame = await app.window();
  await app.tab('title=Shop'); // the page from startup comes to the front
  await frame.click('text=/echo of alpha.test');
  await frame.until("document.querySelector('.trouble.answered')");
  expect(app.sites.visitsOf('/echo')).toHaveLength(1);
  await frame.click('[aria-label=Back]:not(:disabled)');
  await (await app.tab('/ways')).until("document.readyState === 'complete'");
  await frame.until("!document.querySelector('.trouble') && document.querySelector('[aria-label=Forward]').disabled");
  await (await app.tab('/ways')).click('#send');
  await (await app.tab('/echo')).until("document.getElementById('sent')?.textContent === 'POST a=1'");
  await noted(frame, await app.tab('/echo'));

  await app.killEngine();
  await (await app.window()).click('.trouble.answered button');
  await (await app.tab('/echo')).until("document.getElementById('sent')?.textContent === 'GET '");
}, 120_000);

test.skipIf(noKeyring)(
  `what sites store for their tab survives a restart and a crash, until the user clears it${noKeyring}`,
  async () => {
    await using cleanup = new AsyncDisposableStack();
    const app = await startWithKeyring(cleanup, { start: false });
    await app.start(['--url=https://alpha.test/club']);
    const who = async (site: string, name: string) =>
      (await app.tab(`${site}.test/club`)).until(`document.readyState === 'complete' && who.textContent === '${name}'`);
    await (await app.window()).until("document.querySelector('[data-tab-id]')");
    await (await app.tab('/club')).click('#enter');
    await app.stop();
    const files = () => readdirSync(join(app.userData, 'tab-storage')).map((name) => app.read(`tab-storage/${name}`));
    expect(files().join()).toMatch(/^{"sealed":"[^"]+"}\s$/);
    await app.start();
    await who('alpha', 'Ada');

    // A purchase leads to another site and back.
    const before = files().join();
    await (await app.tab('/club')).run("location.href = 'https://beta.test/club'");
    await (await app.tab('beta.test/club')).click('#enter');
    await until(() => files().join() !== before, 'what the other site has stored');
    await (await app.window()).until("document.querySelector('[data-id=address]').ariaLabel.includes('beta.test')");
    await noted(await app.window(), await app.tab('beta.test/club'));
    await until(() => app.read('dock-store.json')?.includes('beta.test'), 'the tab on the disk');
    app.killAll();
    await app.kill();
    await app.start();
    await who('beta', 'Ada');
    await (await app.tab('/club')).run("location.href = 'https://alpha.test/club'");
    await who('alpha', 'Ada');
    await (await app.tab('/club')).run('sessionStorage.clear(); location.reload()');
    await who('alpha', 'nobody');

    const asked = "{ domain: 'beta.test', subdomains: true, types: ['localStorage'], origins: [] }";
    await (await app.window()).run(`void vantle.invoke('clear-site-data', ${asked})`);
    await app.answer('Clear');
    await (await app.tab('/club')).run("location.href = 'https://beta.test/club'");
    await who('beta', 'nobody');
    await app.stop();
    await app.start();
    await who('beta', 'nobody');
    await (await app.tab('/club')).run("location.href = 'https://alpha.test/club'");
    await who('alpha', 'nobody');
  },
  180_000,
);
