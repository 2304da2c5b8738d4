/*
 * Opens a publishing page on alpha.test that embeds a provider's page from beta.test, and checks
 * what the outer page can do to the inner one through `electronAPI`. `page` is the outer document
 * and holds the embedded element in its global `view`; the provider's document inside is reached
 * as a tab of its own, and `frame` is the window around both. Most tests wait for `ready > 0`
 * before they use the API, and calls that act on the view name it by `view.getWebContentsId()`.
 * The origins set through the environment decide how much access the page has from the start.
 */
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PublishCaptureAction, PublishStepResult } from '../src/shared/publish-steps.ts';
import { signIn } from './harness/accounts.ts';
import { type App, startApp } from './harness/app.ts';
import { openTab, type Page, until } from './harness/page.ts';

/**
 * `more` replaces whole entries and does not merge them. An `env` with only the trusted origins
 * therefore drops the full grant, and `args: []` starts without opening the publisher.
 */
const start = (at: string, more = {}) =>
  startApp({
    args: [`--url=https://alpha.test/publisher?at=${at}`],
    env: { QUIB_TRUSTED_ORIGINS: 'https://alpha.test', QUIB_FULL_GRANT_ORIGINS: 'https://alpha.test' },
    ...more,
  });
/** Calls a member of `electronAPI.publish`, which controls the page embedded in the app's. */
const ask = <Answer>(page: Page, member: string, ...given: unknown[]) =>
  page.run<Answer>(`electronAPI.publish.${member}(${given.map((one) => JSON.stringify(one)).join()})`);
const outcomes = (results: PublishStepResult[]) => results.map(({ outcome }) => outcome);
/**
 * Joins the process output with the contents of every log file, so one search covers all of them.
 * The folder is optional, as it may not have been created.
 */
const logs = (app: App) => {
  const folder = join(app.home, '.quib-vantle/logs');
  const files = existsSync(folder) ? readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8')) : [];
  return [app.output, ...files].join('\n');
};

// This `env` leaves out the full grant, so the user is asked for access first.
test("the user can sign in to a provider inside the app's page, and the app gets the token", async () => {
  await using app = await start('forms', { env: { QUIB_TRUSTED_ORIGINS: 'https://alpha.test' } });
  const frame = await app.window();
  const page = await app.tab('/publisher');
  const box = await app.question();
  expect(await box.text()).toMatch(/alpha\.test wants access.*providers’ pages/s);
  // Access is given by typing a word into the question, not by a single click.
  await box.click('#word');
  await box.type('yes');
  await box.press('Enter');
  await page.until('ready > 0');
  const view = await app.tab('//beta.test/forms');
  await view.click('#with');
  const popup = await app.tab('/forms/with');
  await popup.click('#yes');
  await view.click('#tokens');
  await view.click('[name=token-name]');
  await view.hasKeyboard();
  await view.type('Ada');
  // Text typed next to it goes there, and the view keeps its place in the page.
  await page.click('#beside');
  // The provider's page had the keyboard just before. Typing too early could add 'here' to the
  // token's name instead.
  await page.hasKeyboard();
  await page.type('here');
  expect(await page.run('beside.value')).toBe('here');
  const top = () => frame.run<number>("document.querySelector('.page-over').getBoundingClientRect().top");
  const before = await top();
  await page.run('scrollTo(0, 50)');
  // Scrolling the page by 50 pixels must lift the view by 50 in the window. The difference is
  // rounded because these positions can be fractional, and polled because the view follows the
  // page with a delay.
  await until(async () => Math.round(before - (await top())) === 50, 'the place that the page scrolled to');

  await view.click('#next');
  await view.click('#copy');
  await view.until("copy.textContent === 'Copied'");
  await view.click('#file');
  await until(() => existsSync(join(app.downloads, 'credentials.json')), 'the file');

  // The app's own menu covers the provider's page while it is open.
  const isSeen = () => frame.run<boolean>("document.querySelector('.page-over').getBoundingClientRect().width > 0");
  await page.run(`document.body.insertAdjacentHTML('beforeend',
    '<div id="menu" style="position:fixed;inset:0;background:white"><button id="item">Settings</button></div>')`);
  await until(async () => !(await isSeen()), 'the menu in front');
  // This click reaches the menu only if the provider's page no longer lies over it.
  await page.click('#item');
  await page.run('menu.remove()');
  await until(isSeen, 'the page again');

  // The listener is added before the address changes, so the failure can't be missed. Names under
  // `.invalid` are reserved and never resolve, which makes the load fail on any network.
  await page.run(
    "view.addEventListener('did-fail-load', ({ detail }) => { globalThis.failure = detail; }); view.src = 'https://nowhere.invalid/'",
  );
  await page.until('globalThis.failure');
  view.crash();
  // A crashed view reports a negative id. Setting `src` afterwards must bring it back to life with
  // a new page.
  await page.until('view.getWebContentsId() < 0');
  await page.run("view.src = 'https://beta.test/rows'");
  await app.tab('//beta.test/rows');
  await page.run("location.href = '/page'");
  // When the outer page navigates away, its view has to go too, both as a page and as a layer in
  // the window.
  await until(async () => !(await app.tabs()).some((url) => url.includes('/rows')), 'the end of the view');
  expect(await frame.run("document.querySelector('.layer-over')")).toBeNull();
}, 120_000);

// Each secret here, whether typed, read, thrown or received as a token, contains '5ecret', so a
// single search of the logs at the end covers them all.
test('an app automates three providers, gets their tokens, and signs out, without logging any secret', async () => {
  await using app = await start('forms/enter');
  const frame = await app.window();
  const page = await app.tab('/publisher');
  await page.until('ready > 0');
  // Taken once and used until the end, although `view.src` changes twice: the id belongs to the
  // view, not to the page in it.
  const id = await page.run<number>('view.getWebContentsId()');
  const steps = (...actions: PublishCaptureAction[]) => ask<PublishStepResult[]>(page, 'runClickSequence', id, actions);
  const token = (selectors: string[], pattern = '^tok_') =>
    ask<string>(page, 'waitForSelector', id, selectors, 10_000, pattern);

  // Not awaited yet, so that the tab switch below can happen during the sequence. The sleep of one
  // second leaves time for it.
  const made = steps(
    { kind: 'click-optional', selectors: ['button:has-text("Accept cookies")'], timeoutMs: 500 },
    { kind: 'click', selectors: ['[[', 'a:has-text("api tokens")'], label: 'tokens' },
    { kind: 'type', selectors: ['#no', '[name=token-name]'], value: 'typed-5ecret' },
    { kind: 'sleep', ms: 1000 },
    { kind: 'click', selectors: ['#next'] },
  );
  // Meanwhile, the user switches to another tab.
  await openTab(frame, 'alpha.test/page');
  await app.tab('alpha.test/page');
  const results = await made;
  // The optional click finds no cookie banner within its 500 ms, counts as 'skipped' and does not
  // stop the steps after it.
  expect(outcomes(results)).toEqual(['skipped', 'ok', 'ok', 'ok', 'ok']);
  // '[[' is not a valid selector, and the step moves on to the next candidate instead of failing.
  // The index is 1 because the skipped step still counts as 0.
  expect(results[1]).toMatchObject({
    index: 1,
    kind: 'click',
    label: 'tokens',
    matchedSelector: 'a:has-text("api tokens")',
  });
  // The other tab is still in front here, so the token is read from a page in the background.
  expect(await token(['#token'])).toBe('tok_forms_5ecret');
  await frame.click('text=/publisher of alpha.test');
  const view = await app.tab('//beta.test/forms/token');
  await view.until("document.visibilityState === 'visible'");
  expect(await ask(page, 'readCookie', 'provider')).toBe('in');
  expect(outcomes(await steps({ kind: 'click', selectors: ['#out'] }))).toEqual(['ok']);
  // The click step can finish before the provider has removed its cookie, so the end of the
  // sign-in is polled.
  await until(async () => (await ask(page, 'readCookie', 'provider')) === '', 'the end of the sign-in');

  await page.run("view.src = 'https://beta.test/rows'");
  // Picks the button by the row around it, as other rows may have a 'Connect' too. The token
  // 'tok_staging_5ecret' confirms that it was the right row.
  const connect = 'tr:has-text("staging") button[aria-label="Connect"]';
  expect(outcomes(await steps({ kind: 'click', selectors: [connect] }))).toEqual(['ok']);
  expect(await token(['#token'])).toBe('tok_staging_5ecret');

  await page.run("view.src = 'https://beta.test/twice'");
  const sure = await steps(
    { kind: 'type', selectors: ['#word'], value: 'typed-5ecret' },
    { kind: 'click', selectors: ['#help'] },
    { kind: 'exec', code: "await 0; return 'read-5ecret'" },
    { kind: 'exec', code: "throw new Error('thrown-5ecret')" },
    { kind: 'click', selectors: ['#nothing'], timeoutMs: 0 },
    { kind: 'native-click', selector: '#go' },
  );
  // Neither the thrown error nor the timeout ends the sequence: the last click still runs and
  // leads to the token. With `timeoutMs: 0`, the missing element is reported without a wait.
  expect(outcomes(sure)).toEqual(['ok', 'ok', 'ok', 'error', 'timeout', 'ok']);
  expect(sure[4]!.diagnostic).toMatchObject({ triedSelectors: ['#nothing'], clickable: expect.any(Array) });
  await app.tab('/page?title=Help');
  expect(await ask(page, 'waitForSelector', id, ['.api-key'], 10_000)).toBe('tok_twice_5ecret');
  // The promise is resolved before its value is returned, and the path confirms that the view
  // itself is on the token page although the help opened a tab of its own.
  expect(await ask(page, 'executeJs', id, 'Promise.resolve(location.pathname)')).toBe('/twice/token');
  await ask(page, 'clearSession');
  // Proves that the logs were found and written to, without which the missing secret below would
  // mean nothing.
  expect(logs(app)).toContain('[publish-recipe] done');
  expect(logs(app)).not.toContain('5ecret');
}, 120_000);

test('an app can control only visible provider pages, and only with permission', async () => {
  await using app = await start('forms');
  const frame = await app.window();
  const page = await app.tab('/publisher');
  await page.until('ready > 0');
  // The id of the app's own tab, not of a provider's view. The page must not be able to run code
  // there by passing that number, so the call is answered as if no such view existed.
  const own = await frame.run<number>(
    "Number(document.querySelector('.guest-frame > controlledframe').dataset.webContentsId)",
  );
  // Gives 'done' or the message of the error, so allowed and refused calls can be compared in the
  // same way.
  const refusal = (call: string) => page.run(`${call}.then(() => 'done', ({ message }) => message)`);
  expect(await refusal(`electronAPI.publish.executeJs(${own}, '1')`)).toBe(`publish:execute-js: webview ${own} gone`);
  expect(await refusal('electronAPI.publish.executeJs(view.getWebContentsId())')).toBe(
    'publish:execute-js: empty code',
  );
  expect(await refusal("electronAPI.publish.secretGet('a')")).toContain('NativeUnavailable');
  expect(await refusal("electronAPI.github.openLoginWindow('https://sub.code.quibnet.test/')")).toContain(
    'refusing non-',
  );
  const view = await app.tab('//beta.test/forms');
  // The interface is for the outer page; the provider's page inside it must not see it.
  expect(await view.run('typeof electronAPI')).toBe('undefined');
  // A page that the user can't see can't be automated.
  const hide = (height: string) =>
    page.run(`new Promise((resolve) => { view.style.height = '${height}'; setTimeout(resolve, 1000); })`);
  // A strip of 4 pixels counts as not visible. The helper's pause of a second gives the app time
  // to notice the new size.
  await hide('4px');
  const unseen = 'the provider’s page is not visible';
  expect(await refusal("electronAPI.publish.executeJs(view.getWebContentsId(), '1')")).toContain(unseen);
  expect(await refusal("electronAPI.publish.readCookie('a')")).toContain(unseen);
  await hide('380px');
  expect(await refusal("electronAPI.publish.executeJs(view.getWebContentsId(), '1')")).toBe('done');
  await page.run(
    "document.body.insertAdjacentHTML('beforeend', '<div id=menu style=position:fixed;inset:0;background:white>'); new Promise((covered) => setTimeout(covered, 1000))",
  );
  expect(await refusal("electronAPI.publish.executeJs(view.getWebContentsId(), '1')")).toContain(unseen);
  // Started while the page is covered and not awaited. A call is not refused at once, so one that
  // is still waiting goes through when the menu disappears in time.
  const waiting = refusal("electronAPI.publish.executeJs(view.getWebContentsId(), '1')");
  await page.run('menu.remove()');
  expect(await waiting).toBe('done');

  await frame.run("vantle.invoke('open-private-window')");
  const other = await app.window(1);
  await openTab(other, 'alpha.test/publisher?at=rows');
  // The page may exist before its `electronAPI` does. Until then the callback gives `false` and is
  // tried again; afterwards it gives the page itself.
  const hidden = await until(async () => {
    const found = await app.tab('/publisher?at=rows');
    return (await found.run('typeof electronAPI')) === 'object' && found;
  }, 'the app in the private window');
  // Even with the interface present, the private window gets a refusal with the code 'identity',
  // and the provider's page is not loaded either.
  expect(await (hidden as Page).run("electronAPI.publish.readCookie('a').catch(({ code }) => code)")).toBe('identity');
  expect((await app.tabs()).some((url) => url === 'https://beta.test/rows')).toBe(false);
}, 120_000);

test("the code host's sign-in window closes when the sign-in completes, or when the user closes it", async () => {
  await using app = await start('forms');
  const page = await app.tab('/publisher');
  await page.until('ready > 0');
  const open = async () => {
    await page.run("electronAPI.github.openLoginWindow('https://code.quibnet.test/login/oauth/authorize?state=a')");
    return app.tab('/login/oauth/authorize');
  };
  // Looks at the addresses of all open pages, since the sign-in page itself can't report that it
  // is gone.
  const isGone = () => until(async () => !(await app.tabs()).some((url) => url.includes('code.quibnet')), 'its end');
  await open();
  const small = await app.page('/blank.html');
  expect(await small.run('document.title')).toBe('Sign in to GitHub');
  // First way out: the user closes the window from its header, without having signed in.
  await small.click('header button');
  await isGone();
  await (await open()).click('button');
  await until(async () => (await app.questions()) === 0, 'the end of the window');
  // Second way out: after the completed sign-in, the session cookie can be read by the publishing
  // page.
  expect(await ask<string>(page, 'readCookie', 'user_session')).toMatch(/^\w+$/);
}, 120_000);

test("deleting one user's data also signs them out of providers", async () => {
  await using app = await start('', { person: null, args: [] });
  // Signs a user in to the app, opens the publisher and returns the provider's page inside it. It
  // serves for both users, so the two visits differ only in who is signed in.
  const provider = async (name: string) => {
    await signIn(await app.tab('/oauth'), name);
    await openTab(await app.window(), 'alpha.test/publisher?at=forms');
    return app.tab('//beta.test/forms');
  };
  const theirs = await provider('Ada');
  // `max-age` makes the cookie outlast a restart. A session cookie could disappear by itself and
  // the test would pass without any deletion.
  await theirs.run("document.cookie = 'provider=Ada; max-age=9999; secure'");
  const frame = await app.window();
  await frame.click('[data-id=sidebar-account]');
  await frame.click('text=Sign out and delete my data…');
  // Listens before the click, because an exit that came first would be missed and the wait would
  // not end.
  const exited = once(app.main, 'exit');
  await (await app.question()).click('text=Delete');
  await exited;
  await app.stop();
  await app.start();
  // The second user opens the same provider after the restart and must not find the first user's
  // cookie.
  expect(await (await provider('Bob')).run('document.cookie')).not.toContain('Ada');
});
