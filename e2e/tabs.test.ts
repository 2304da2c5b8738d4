import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { fillAddress, noted, openTab, type Page, until } from './harness/page.ts';
import { startWith } from './harness/session.ts';
import { shareApp } from './harness/shared.ts';

const sharedApp = shareApp();

const page = (title: string) => `https://alpha.test/page?title=${title}`;

/** The title of the page in front. */
const shown = (frame: Page) =>
  frame.run<string>(`(() => {
  const guest = [...document.querySelectorAll('.guest-frame')].find((frame) => frame.style.display !== 'none');
  return guest?.dataset.tabFrame;
})()`);

test('30 tabs can be switched, moved, and split without reloading any page', async () => {
  await using app = await startApp({ start: false, env: { QUIB_MAX_LIVE_TABS: '0' } });
  const tabs = Array.from({ length: 30 }, (_, index) => ({
    url: page(`T${index + 1}`),
    title: `T${index + 1}`,
    app: index < 3 ? `a${index + 1}` : null,
    group: index < 3 ? null : `g${(index % 5) + 1}`,
  }));
  const frame = await startWith(app, tabs, {
    groups: [1, 2, 3, 4, 5].map((number) => ({ id: `g${number}`, title: `Group ${number}`, order: number })),
    apps: [1, 2, 3].map((number) => ({
      id: `a${number}`,
      type: 'pwa',
      title: `App ${number}`,
      startUrl: page(`T${number}`),
      order: number,
      pinned: true,
      selectedTabId: `t${number}`,
    })),
  });
  for (let count = 2; count <= 30; count++) {
    await frame.press('Control+Shift+]');
    await frame.until(`document.querySelectorAll('.guest-frame').length === ${count}`);
  }
  for (const { title } of tabs)
    await app.tab(`title=${title}`).then((tab) => tab.until(`document.title === '${title}'`));
  await frame.run("document.querySelector('.sb-scroll').scrollTop = 0");
  await frame.click('text=T6');
  expect(await shown(frame)).toBe('t6');
  await frame.drag('text=T6', 'text=T16');
  await frame.click('text=App 2');
  await frame.press('Control+d');
  await frame.click('.split-picker button');
  await frame.until("document.querySelectorAll('.pane').length === 2");
  await frame.press('Control+d');
  await frame.until("document.querySelectorAll('.pane').length === 0");
  expect(app.sites.visitsOf('/page')).toHaveLength(30);
});

test("a page's first script already sees its final size, even in a background tab", async () => {
  await using app = await startApp();
  await app.window();
  await app.stop();
  await app.start(['--url=https://alpha.test/room?title=Start']);
  const frame = await app.window();
  const first = await app.tab('title=Start');
  await first.click('#next', { modifiers: 2 });
  const behind = await app.tab('title=Behind');
  await openTab(frame, 'https://alpha.test/room?title=Front');
  const front = await app.tab('title=Front');
  const size = await front.run('`${innerWidth} ${innerHeight}`');
  expect(await Promise.all([first, behind, front].map((one) => one.run('room')))).toEqual([size, size, size]);

  // Afterwards it is resized with the window like any other.
  await frame.click('text=Behind');
  await behind.until("document.visibilityState === 'visible'");
  await frame.press('Control+d');
  await behind.until('`${innerWidth} ${innerHeight}` !== room');
});

test.each(['middle', 'left'] as const)(
  'a server learns that a link on its own site was followed with the %s mouse button, also after a restart',
  async (button) => {
    await using app = await startApp();
    await openTab(await app.window(), 'https://alpha.test/page');
    const page = await app.tab('/page');
    await page.hasKeyboard(); // clicks in a page that the window does not show yet count as made up
    await page.run(`document.body.innerHTML = '<a style="font-size: 60px" href="/members-only">paper</a>'; 0`);
    await page.click('a', { button });
    const paper = await app.tab('/members-only');
    expect(await paper.run('document.title')).toBe('Welcome');
    await (await app.window()).click('text=Welcome');
    await paper.run('window.isOld = true; 0');
    await paper.press('Control+r');
    expect(await paper.until("!window.isOld && document.readyState === 'complete' && document.title")).toBe('Welcome');

    await app.stop();
    await app.start();
    // The window first shows the page as it was requested ahead of the frame.
    const title = async () => (await app.tab('/members-only')).run('document.title').catch(() => 'gone');
    await expect.poll(title, { timeout: 20_000 }).toBe('Welcome');
    await openTab(await app.window(), 'https://alpha.test/members-only?typed');
    expect(await (await app.tab('?typed')).run('document.title')).toBe('Forbidden');
  },
);

test("choosing Split view or Reader mode from a background tab's menu acts on that tab and focuses it", async () => {
  await using app = await startApp({ start: false });
  const tabs = ['T1', 'T2'].map((title) => ({ url: `https://alpha.test/article?title=${title}`, title }));
  const frame = await startWith(app, tabs);
  await (await app.tab('title=T1')).click('h1');
  for (const row of ['Open in split view', 'Reader mode']) {
    await frame.click('[data-drag-id=t2]', { button: 'right' });
    await frame.click(`text=${row}`);
    await app.tab('title=T2');
  }
  await frame.until("document.activeElement.closest('.reader')");
  expect(await frame.run("document.querySelector('.tab:has([aria-current])').dataset.dragId")).toBe('t2');
});

test('tabs over the limit sleep, and wake with their page, history, scroll position, and form data', async () => {
  await using app = await startApp({ start: false, env: { QUIB_MAX_LIVE_TABS: '2' } });
  const frame = await startWith(app, [
    { url: 'https://alpha.test/', title: 'One' },
    { url: page('Two'), title: 'Two' },
    { url: page('Three'), title: 'Three' },
  ]);
  const first = await app.tab('alpha.test/');
  await first.run("location.href = '/form?long'");
  const form = await app.tab('/form?long');
  await form.until("document.querySelector('[name=story]')");
  await form.run(
    "document.body.style.height = '5000px'; document.querySelector('[name=story]').value = 'Once'; dispatchEvent(new Event('input')); scrollTo(0, 700)",
  );
  await noted(frame, form);

  await frame.click('text=Two');
  await app.tab('title=Two');
  await frame.click('text=Three');
  await frame.until("!document.querySelector('[data-tab-frame=t1]')");

  await frame.press('Control+Shift+]'); // from the last tab to the first
  const woken = await app.tab('/form?long');
  await woken.until("document.querySelector('[name=story]')?.value === 'Once'");
  await frame.click('[aria-label=Back]:enabled');
  await woken.until("location.pathname === '/' && document.readyState === 'complete'");
  const visits = app.sites.visitsOf('/page').length;
  await woken.click('a', { button: 'middle' }); // the new tab starts asleep
  await frame.until(
    "[...document.querySelectorAll('.asleep-tab .row-title')].some((title) => title.innerText === '/page')",
  );
  expect(app.sites.visitsOf('/page')).toHaveLength(visits);

  // The page that the user just left is used more recently than what was opened from it.
  await frame.click('[data-drag-id=t3]', { button: 'middle' });
  await frame.until("!document.querySelector('[data-tab-frame=t3]')");
  await woken.click('a', { button: 'middle' });
  await frame.until("document.querySelectorAll('[data-tab-frame]').length === 2");
  await frame.click('text=Two');
  await frame.until(
    "document.querySelectorAll('[data-tab-frame]').length === 2 && document.querySelector('[data-tab-frame=t2]')",
  );
  expect(await frame.run("document.querySelector('[data-tab-frame=t1]') !== null")).toBe(true);

  // Notifications that the user has allowed would end with the page.
  await frame.run(
    "vantle.invoke('site-permissions-set', { origin: 'https://alpha.test', permission: 'notifications', state: 'allow' })",
  );
  app.launch(['https://beta.test/page?title=Four']);
  await app.tab('title=Four');
  await frame.click('text=Two');
  await until(async () => !(await app.tabs()).some((url) => url.includes('beta.test')), 'the end of the other page');
  expect(await frame.run("document.querySelectorAll('[data-tab-frame=t1], [data-tab-frame=t2]').length")).toBe(2);
});

test('without a network, more tabs stay awake, since they could not be opened again', async () => {
  await using app = await startApp({ start: false, env: { QUIB_MAX_LIVE_TABS: '1' } });
  const titles = ['One', 'Two', 'Three', 'Four'];
  const frame = await startWith(
    app,
    titles.map((title) => ({ url: page(title), title })),
  );
  const setOffline = async (offline: boolean) => {
    const speed = { latency: 0, downloadThroughput: -1, uploadThroughput: -1 };
    await frame.send('Network.emulateNetworkConditions', { offline, ...speed });
    await frame.until(`navigator.onLine === ${!offline}`);
  };
  const awake = "[...document.querySelectorAll('[data-tab-frame]')].map((one) => one.dataset.tabFrame).sort().join()";
  await setOffline(true);
  for (const title of titles.slice(1)) {
    await frame.click(`text=${title}`);
    await app.tab(`title=${title}`);
  }
  await frame.until("!document.querySelector('[data-tab-frame=t1]')"); // there still is a limit
  expect(await frame.run(awake)).toBe('t2,t3,t4');

  await setOffline(false);
  await frame.click('text=Two');
  await frame.until(`${awake} === 't2'`);
});

test('a reopened tab returns to its old position, with its back and forward history', async () => {
  const app = await sharedApp(page('A'));
  const frame = await app.window();
  const tab = await app.tab('title=A');
  await tab.until("document.readyState === 'complete'");
  for (const address of ['/long?b', '/page?title=C']) {
    await tab.run(`location.href = ${JSON.stringify(address)}`);
    await tab.until(
      `(location.pathname + location.search) === ${JSON.stringify(address)} && document.readyState === 'complete'`,
    );
    await frame.until("!document.querySelector('[aria-label=Back]').disabled");
  }
  await frame.click('[aria-label=Back]');
  await tab.until("location.search === '?b' && document.querySelector('#part-9')");
  await tab.run('scrollTo(0, 700)');
  await noted(frame, tab);
  await frame.press('Control+w');
  await until(async () => !(await app.tabs()).some((url) => url.includes('?b')), 'the end of the page');

  await frame.press('Control+Shift+T');
  const reopened = await app.tab('/long?b');
  await reopened.until('scrollY === 700');
  await frame.click('[aria-label=Forward]');
  await reopened.until("document.title === 'C'");
  await frame.click('[aria-label=Back]');
  await reopened.until("location.search === '?b'");
  await frame.click('[aria-label=Back]');
  await reopened.until("document.title === 'A'");
});

test('a saved page keeps its saved address after navigation, closing, and a restart', async () => {
  await using app = await startApp({ start: false });
  const saved = { url: page('Soup'), title: 'My soup', savedUrl: page('Soup'), savedTitle: 'My soup', group: 'g1' };
  let frame = await startWith(app, [{ url: page('One'), title: 'One' }, saved, { url: page('Last'), title: 'Last' }], {
    groups: [{ id: 'g1', title: 'Food', order: 0 }],
  });
  const rows = () =>
    frame.run<string>(
      "[...document.querySelectorAll('.section-title, .tab .row-title')].map((row) => row.innerText).join()",
    );
  const front = () => frame.run("document.querySelector('.tab:has([aria-current])')?.dataset.dragId");
  await frame.click('text=My soup');
  const soup = await app.tab('title=Soup');
  await soup.click('text=Next');
  await frame.until("document.querySelector('[data-drag-id=t2] .row-title').innerText === 'Next'");
  await app.stop();
  await app.start();
  frame = await app.window();
  await frame.until("document.querySelector('.tab:has([aria-current])')?.dataset.dragId === 't2'");
  expect(await rows()).toMatch(/Ungrouped,One,Last,Food,Next$/);
  await frame.press('Control+w');
  await frame.until("document.querySelector('[data-drag-id=t2].asleep-tab .row-title')?.innerText === 'My soup'");
  expect(await rows()).toMatch(/Ungrouped,One,Last,Food,My soup$/);
  expect(await front()).toBe('t1');

  await frame.press('Control+d');
  await frame.until("document.activeElement.matches('.split-picker input')");
  await frame.type('soup\n');
  await app.tab('title=Soup'); // not the page that was visited later
  await frame.until("document.querySelectorAll('.pane').length === 2");
  await frame.press('Control+w');
  await frame.until("document.querySelectorAll('.pane').length === 0");
  expect(await front()).toBe('t1');
  await frame.press('Control+d');
  await frame.until("document.activeElement.matches('.split-picker input')");
  await frame.type('alpha.test/page?title=Typed\n');
  await app.tab('title=Typed');
  await frame.click('[data-drag-id=t2]', { button: 'right' });
  await frame.click('text=Remove');
  await frame.until("!document.querySelector('[data-drag-id=t2]')");
});

test("an app's tab stays within the app, and external links open in their own tab", async () => {
  await using app = await startApp({ start: false });
  const frame = await startWith(app, [{ url: 'https://alpha.test/app', app: 'a1' }], {
    apps: [
      {
        id: 'a1',
        type: 'pwa',
        title: 'Test app',
        startUrl: 'https://alpha.test/app',
        scope: 'https://alpha.test/app',
        order: 0,
        pinned: true,
        selectedTabId: 't1',
      },
    ],
    activeAppId: 'a1',
  });
  const inApp = await app.tab('/app');
  await inApp.click('#sign-in');
  await inApp.until("location.pathname === '/oauth/authorize'");
  await inApp.click('#back');
  await inApp.until("location.pathname === '/app'");
  await inApp.click('#out');
  await frame.until("document.querySelectorAll('.guest-frame').length === 2");
  await inApp.until("location.pathname === '/app'");
  await until(async () => (await app.tabs()).some((url) => url.endsWith('/page')), 'the page that left the app');

  await frame.press('Control+d');
  await frame.click('.split-picker button');
  await frame.click('[data-id=focus-other-pane]'); // back from the app
  await frame.press('Control+l');
  await frame.until("document.activeElement.matches('.cmdk input')");
  await frame.type('alpha.test/form\n');
  await app.tab('/form');
  expect(await app.tabs()).toHaveLength(2);
});

test('connection errors, crashes, and hangs each show a message with a way to recover', async () => {
  const app = await sharedApp('https://closed.test/');
  const frame = await app.window();
  await frame.until("document.querySelector('.trouble.failed')?.innerText.includes('closed.test')");
  const router = createServer((_, answer) => answer.end('Router')).listen(0, '127.0.0.1');
  onTestFinished(() => void router.close().closeAllConnections()); // the engine may keep one that it has not used
  await once(router, 'listening');
  const place = `localhost:${(router.address() as AddressInfo).port}`;
  await openTab(frame, `https://${place}/`);
  await frame.click('text=Open with http://');
  await app.tab(`http://${place}/`);
  await openTab(frame, 'ftp://alpha.test/');
  await frame.until("document.querySelector('.trouble.failed')?.innerText.includes('ftp://alpha.test/')");
  await frame.press('Control+l');
  await frame.until("document.activeElement.matches('input')");
  await frame.type('https://alpha.test/hang\n');
  await frame.until("!document.querySelector('.trouble')");

  const tab = await app.tab('/hang');
  await tab.until("document.readyState === 'complete'");
  tab.crash();
  await frame.click('.trouble.crashed button');
  await until(() => app.sites.visitsOf('/hang').length === 2, 'the page loaded anew');
  await frame.until("!document.querySelector('.trouble')");

  const again = await app.tab('/hang');
  await again.until("document.readyState === 'complete'");
  void again.click('#hang').catch(() => {}); // never answered
  await frame.click('.trouble.unresponsive button');
  await until(() => app.sites.visitsOf('/hang').length === 3, 'the page loaded again');
}, 120_000);

test('a tab shows the address it is loading, even if the page never responds', async () => {
  const app = await sharedApp(page('Before'));
  const frame = await app.window();
  await (await app.tab('Before')).until("document.readyState === 'complete'");
  const go = async (address: string) => {
    await frame.press('Control+l');
    await frame.until("document.activeElement.matches('.cmdk input')");
    await fillAddress(frame, address);
    await frame.press('Enter');
  };
  for (const address of ['alpha.test/never', 'beta.test/never', 'refused.test/x']) {
    await go(address);
    const shown =
      "['[data-id=address]', '.tab .row-title'].map((name) => document.querySelector(name).innerText.replace('\\n', ''))";
    await frame.until(`${shown}.every((name) => name === '${address}')`);
  }
  await frame.until("document.body.innerText.includes('Reload')");
  await go('alpha.test/page?title=After');
  await frame.until("document.querySelector('.tab .row-title').innerText === 'After'");
});

test('a page stopped before it loaded says so, and Reload loads it', async () => {
  const app = await sharedApp('https://alpha.test/page'); // from the same site, so that they share a process
  const frame = await app.window();
  await (await app.tab('/page')).until("document.readyState === 'complete'");
  await openTab(frame, 'https://alpha.test/slow?ms=5000');
  await frame.until("document.querySelector('.tab.active [aria-label=Loading]')");
  await frame.press('Escape');
  await frame.until("document.querySelector('.trouble.stopped')?.textContent.includes('alpha.test/slow')");
  await frame.click('.tools [aria-label=Reload]');
  await frame.until("document.querySelector('.tab.active').innerText.startsWith('Slow')");
});

test('reload and other common shortcuts act on the page, even when it has focus', async () => {
  const app = await sharedApp(page('One'));
  const frame = await app.window();
  const tab = await app.tab('title=One');
  await tab.until("document.readyState === 'complete'");
  await frame.run('window.isSame = true');
  await tab.run('window.isOld = true');
  await tab.press('F5');
  await tab.until("!window.isOld && document.readyState === 'complete'");
  expect(app.sites.visitsOf('/page')).toHaveLength(2);
  await tab.click('#next');
  await tab.until("document.title === 'Next'");
  await tab.press('Alt+ArrowLeft');
  await tab.until("document.title === 'One'");
  expect(await frame.run('window.isSame')).toBe(true);
});

test('a hard reload has everything from the servers, past the cache and the service worker; the next reload has not', async () => {
  const app = await sharedApp('https://alpha.test/measured?count=1');
  const tab = await app.tab('alpha.test/measured');
  await tab.run(
    "navigator.serviceWorker.register('/worker.js').then(() => navigator.serviceWorker.ready).then(() => 0)",
  );
  for (const [key, asks] of [
    ['F5', false],
    ['Control+Shift+R', true],
    ['Control+F5', true],
    ['F5', false],
  ] as const) {
    const before = app.sites.visitsOf('/dot.png').length;
    await tab.run('window.isOld = true');
    await tab.press(key);
    await tab.until("!window.isOld && document.readyState === 'complete'");
    expect(await tab.run('navigator.serviceWorker.controller === null'), key).toBe(asks);
    expect(app.sites.visitsOf('/dot.png').length > before, key).toBe(asks);
  }
});

test('fullscreen ends when the page navigates or crashes, or when its tab is closed or left', async () => {
  await using app = await startApp({ start: false });
  // Two sites: pages of the same one may share a process and crash together.
  const frame = await startWith(app, [
    { url: 'https://alpha.test/media' },
    { url: 'https://beta.test/page?title=Two' },
  ]);
  const fill = async () => {
    const film = await app.tab('/media');
    // A page that was just restored may still be leaving full screen.
    const width = () =>
      frame.run(
        "!document.querySelector('.content-card.full') && !document.fullscreenElement && document.querySelector('.guest-frame[data-tab-frame=t1]')?.clientWidth",
      );
    await until(
      async () =>
        (await film.run("document.readyState === 'complete' && !document.fullscreenElement && innerWidth")) ===
        (await width()),
      'the page in its place',
    );
    // Chromium 156 drops such a request while it is still leaving full screen, so we click again, as a user would.
    const isFull = () => frame.until("document.querySelector('.content-card.full')", 5000);
    await film.click('#full');
    await isFull().catch(() => film.click('#full').then(isFull));
    return film;
  };
  const isBack = () => frame.until("!document.querySelector('.content-card.full')");
  await (await fill()).run("location.href = '/media?next'");
  await isBack();
  await app.tab('?next');
  await fill();
  await frame.press('Control+Shift+]');
  await isBack();

  await frame.press('Control+Shift+[');
  (await fill()).crash();
  await isBack();
  await frame.until("document.querySelector('.trouble.crashed')");
  await frame.press('Control+r');
  await fill();
  await frame.press('Control+w');
  await isBack();
  await frame.until("document.querySelector('.toast') && !document.fullscreenElement"); // its page is still there, out of sight

  await frame.press('Control+Shift+T');
  await fill();
  await app.stop();
  expect(JSON.parse(app.read('chrome-window-state.json')!).windows[0].view.fullscreen).toBe(false);
});

test('closed tabs are stored without passwords or tokens', async () => {
  await using app = await startApp({
    args: ['--url=https://alpha.test/login?access_token=hidden-token#id_token=hidden-part'],
  });
  const frame = await app.window();
  const login = await app.tab('/login');
  await login.run(
    "for (const field of document.querySelectorAll('input')) { field.dataset.quibRestore = 'safe'; field.value = 'hidden-word'; field.dispatchEvent(new Event('input', { bubbles: true })); } 0",
  );
  await noted(frame, login);
  await login.click('button');
  await login.until("location.pathname === '/welcome'");
  await login.run("location.href = '/form?city=Rome&session=hidden-session'");
  await login.until("location.pathname === '/form' && document.querySelector('[name=story]')");
  await login.run("document.querySelector('[name=story]').value = 'A story'; dispatchEvent(new Event('input')); 0");
  await noted(frame, login);
  await frame.press('Control+w');
  const kept = await until(() => {
    const history = app.read('history/quib-browser-history-v1') ?? '';
    return history.includes('A story') && history;
  }, 'the closed tab');
  expect(kept).toContain('city=Rome');
  expect(kept).not.toContain('hidden');
  await until(() => !(app.read('dock-store.json') ?? 'hidden').includes('hidden'), 'the dock without the tab');
  await app.stop();
  for (const file of ['chrome-session.json', 'dock-store.json']) expect(app.read(file)).not.toContain('hidden');
  expect(app.output).not.toContain('hidden');
});

test('a private window adds nothing to the history', async () => {
  const app = await sharedApp(page('Common'));
  const first = await app.window();
  await app.tab('title=Common');
  const known = (text: string) => (app.read('history/quib-browser-history-v1') ?? '').includes(text);
  await until(() => known('title=Common'), 'the first visit');

  await first.press('Control+Shift+n');
  const hidden = await app.window(1);
  await hidden.press('Control+l');
  await hidden.until("document.activeElement.matches('input')");
  await hidden.type(`${page('Secret')}\n`);
  await app.tab('title=Secret');
  app.launch([page('Later')]);
  await until(() => known('title=Later'), 'the next visit');
  expect(known('Secret')).toBe(false);
  expect(await first.run<string>('JSON.stringify({ ...localStorage })')).not.toContain('Secret');
});
