/*
 * Starts a real app with three extensions loaded and drives its windows and tabs from outside. The
 * tests before the last one share the app, window and tab set up in beforeAll, and they build on
 * each other's state, so they need to run in the written order: a tab opened early is looked up
 * later by its title, and a stored value is read again after its extension is removed. Page
 * scripts leave their marks in data attributes on the root element, which the tests wait for. The
 * last test runs its own app, because it changes a bundle between two starts.
 */
import { cpSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { idFromBytes } from '../src/main/extensions/registry.ts';
import { addAccount } from './harness/accounts.ts';
import { type App, startApp } from './harness/app.ts';
import { openTab, type Page, until } from './harness/page.ts';

let app: App;
let frame: Page;
let page: Page;
/**
 * The order counts: the removal test takes bundles[1] as Helper's folder and derives its id from
 * that path.
 */
const bundles = ['words', 'helper', 'button'].map((name) => join(import.meta.dirname, 'bundles', name));

beforeAll(async () => {
  app = await startApp({ args: ['--url=https://alpha.test/beside'], env: { QUIB_EXT_LOAD: bundles.join(':') } });
  frame = await app.window();
  page = await app.tab('alpha.test/beside');
}, 90_000);
// If startApp failed, app is still undefined, and the optional call keeps the teardown from adding
// a second error.
afterAll(() => app?.[Symbol.asyncDispose]());

/** Calls an extension API from the helper's content script. */
const ask = (path: string, ...args: unknown[]) => askIn(page, path, ...args);
/**
 * Page code has no extension API, so the call travels as a DOM event and the answer comes back as
 * another. The listener is added before the event is sent, so even an immediate answer is caught.
 * The inner stringify makes the message and the outer one turns it into a string literal for the
 * script. Answers carry no request id, so two overlapping calls in one page would both take the
 * first answer: wait for one before starting the next.
 */
const askIn = (within: Page, path: string, ...args: unknown[]) =>
  within
    .run<string>(`new Promise((resolve) => {
    document.addEventListener('told', ({ detail }) => resolve(detail), { once: true });
    document.dispatchEvent(new CustomEvent('ask', { detail: ${JSON.stringify(JSON.stringify({ path, args }))} }));
  })`)
    .then((answer) => JSON.parse(answer));
/** The same from its background page. */
const askBehind = async (path: string, ...args: unknown[]) => (await ask('runtime.sendMessage', { path, args })).value;

test('content scripts run at the requested time, only in matching frames, and are invisible to pages', async () => {
  const words = 'document.documentElement.dataset.words';
  await page.until(`${words}?.includes('idle')`);
  expect(await page.run(words)).toMatch(/^start:loading:new end:(interactive|complete):ran idle:complete:ran $/);
  // These are the text 'undefined', not missing values, which JSON would have turned into null
  // inside an array.
  expect(await page.run('JSON.parse(document.documentElement.dataset.seen)')).toEqual([
    'start:loading:new ',
    'undefined',
    'undefined',
  ]);
  // The closing $ makes this fail if an end or idle entry was added in the frame too.
  expect(await page.run(`frames[0].${words}`)).toMatch(/^start:\w+:new $/);
  expect(await page.run('document.documentElement.dataset.helper')).toBe('undefined Helper');
  const data = 'document.documentElement.dataset';
  // Waits only until all three are set and compares afterwards, so a wrong value shows up in the
  // failure instead of as a timeout.
  await page.until(`${data}.picture && ${data}.hidden && ${data}.fetched`);
  expect(await page.run(`[${data}.picture, ${data}.hidden, ${data}.fetched]`)).toEqual(['load', 'error', '200']);
  await page.until(`${data}.panels === 'panel panel '`);
  await openTab(frame, 'https://beta.test/page?title=Free');
  const free = await app.tab('title=Free');
  expect(await free.run(words)).toBeUndefined();
  // What it injects runs with the page's permissions, so the user's own apps are left out.
  await openTab(frame, 'https://notes.quibnet.test/');
  const own = await app.tab('notes.quibnet.test');
  await own.until("document.readyState === 'complete'");
  // An absence can't be waited for, so this lets the page go idle and adds half a second, to give
  // even the latest kind of script its chance to run.
  await own.run('new Promise((resolve) => requestIdleCallback(() => setTimeout(resolve, 500)))');
  expect(await own.run(words)).toBeUndefined();
});

test('a background page has more permissions than a content script, and restarts after a crash', async () => {
  // Polled because the background page may not answer yet on the first try.
  await expect
    .poll(() => ask('runtime.sendMessage', 'count'), { timeout: 30_000 })
    .toEqual({
      value: { count: 1, from: 'https://alpha.test/beside' },
    });
  // The content script is refused here, while the same query sent through the background page
  // succeeds on the next line.
  expect(await ask('tabs.query', {})).toHaveProperty('error');
  const { value: tabs } = await askBehind('tabs.query', {});
  const { id } = tabs.find(({ url }: { url: string }) => url.endsWith('title=Free'));
  const target = { tabId: id };
  const css = 'h1 { width: 77px }';
  const free = await app.tab('title=Free');
  // A function rather than a value, so that each poll measures again.
  const width = () => free.run("getComputedStyle(document.querySelector('h1')).width");
  expect(await askBehind('scripting.insertCSS', { target, css })).toEqual({ value: null });
  expect(await width()).toBe('77px');
  // Removal finds the style by its text and target, so both have to be the same as at insertion.
  await askBehind('scripting.removeCSS', { target, css });
  await expect.poll(width).not.toBe('77px');
  expect(await askBehind('tabs.create', { url: 'file:///etc/passwd' })).toEqual({
    error: 'tab urls must be http or https, got file:///etc/passwd',
  });

  await frame.click('text=Free');
  await free.hasKeyboard();
  await frame.click('[aria-label=Helper]'); // which takes the focus from the page that is meant
  // The array must match in length as well, so exactly one tab may count as active.
  expect(await askBehind('tabs.query', { active: true })).toMatchObject({ value: [{ id }] });
  await ask('runtime.sendMessage', 'fault');
  await expect.poll(() => app.output).toContain('[ext] Helper: Error: nobody catches this');

  // 0.01 minutes is 0.6 seconds. The stored 'rang' stays behind for the account and removal tests.
  await ask('alarms.create', 'tea', { delayInMinutes: 0.01 });
  await expect.poll(() => ask('storage.local.get', 'rang')).toEqual({ value: { rang: 'tea' } });

  await page.run("document.dispatchEvent(new Event('talk'))");
  await page.until("document.documentElement.dataset.talk?.endsWith('end end')"); // once right away, and once every listener has run
  expect(await page.run('document.documentElement.dataset.talk')).toBe('line one two end end');

  // Deliberately not awaited: the crash has to happen while this call is still open. It is settled
  // before the next ask, which would otherwise mix up the answers.
  const waiting = ask('runtime.sendMessage', 'never');
  (await app.tab('_background.html')).crash();
  expect((await waiting).error).toMatch(/background stopped before replying$/);
  // The same count as in the first answer above, so the new background page did not carry on from
  // the old one's state.
  expect((await ask('runtime.sendMessage', 'count')).value.count).toBe(1);
});

test("an extension's button opens its popup, and the list explains its permissions and can turn it off", async () => {
  await frame.click('[aria-label="Press me"]');
  const popup = await app.tab('popup.html');
  await popup.click('text=Count: 0');
  // naturalWidth is 0 until an image has loaded, so this also proves that the popup's picture
  // arrived.
  await popup.until("document.body.innerText.includes('Count: 1') && document.images[0].naturalWidth > 0");
  await popup.press('Escape');
  const isClosed = "!document.querySelector('[data-id=extension-popup]')";
  await frame.until(isClosed);
  await frame.click('[aria-label="Press me"]');
  await (await app.tab('popup.html')).click('text=Manual');
  await frame.until(`${isClosed} && document.querySelector('[data-id=address]').innerText.includes('Manual')`);

  await frame.click('[aria-label="Press me"]');
  await (await app.tab('popup.html')).click('text=Settings');
  await frame.until(`${isClosed} && document.body.innerText.includes('How to press')`);
  await frame.until("document.querySelector('[data-id=address]').innerText === 'Extension · Button'");
  const settings = await app.tab('settings.html');
  const isWhole = 'document.images[0]?.naturalWidth > 0';
  await settings.until(isWhole);
  // The body is emptied first so that the old document can't satisfy isWhole: without images the
  // check compares undefined with 0, which is false until the reloaded page shows its picture.
  await settings.run('document.body.replaceChildren(); location.reload()');
  await settings.until(isWhole);

  const openList = async () => {
    await frame.click('.brand');
    await frame.click('[data-id=more-settings]');
    await frame.click('.menu [data-id=extensions]');
  };
  // The name stands unquoted in the selector, so it has to be a plain identifier, like Button or
  // Words.
  const row = (name: string) => `[data-id=extensions-dialog] section[aria-label=${name}]`;
  await openList();
  await frame.click(`${row('Button')} input`);
  await frame.press('Escape');
  await frame.press('F5');
  await frame.until("document.querySelector('.trouble')?.innerText.includes('To see it, turn the extension on.')");
  // This button brings up the extension list itself, which is why the row can be clicked next
  // without openList.
  await frame.click('.trouble button:not(.primary)');
  await frame.click(`${row('Button')} input`);
  await frame.press('Escape');
  // The page comes back without another F5 once the extension is on.
  await (await app.tab('settings.html')).until(isWhole);
  await frame.press('Control+w');

  await openList();
  await frame.until(
    `document.querySelector('${row('Helper')}')?.innerText.includes('Read and change data on beta.test and alpha.test')`,
  );
  await frame.click(`${row('Words')} input`);
  await frame.until(`document.querySelector('${row('Words')}').innerText.includes('Off')`);
  await frame.press('Escape');
  // The mark lives in the old document's global object and vanishes with it. Without it, the next
  // wait could pass at once on the attributes of the page that is being left.
  await page.run('globalThis.isOld = true; location.reload()');
  await page.until("!globalThis.isOld && document.documentElement.dataset.helper === 'undefined Helper'");
  expect(await page.run('document.documentElement.dataset.words')).toBeUndefined();
});

test('an extension must be turned on per account, and never runs in private windows', async () => {
  const helper = 'document.documentElement.dataset.helper';
  // Opens the address in the given window and returns the loaded tab. The tab is found by its
  // title, so each call needs a title of its own.
  const visit = async (window: Page, title: string) => {
    await window.click('[data-id=address]'); // the home page may have the focus
    // The inserted text goes to whatever has the focus, so typing has to wait for the address
    // input.
    await window.until("document.activeElement.matches('.cmdk input')");
    await window.send('Input.insertText', { text: `https://alpha.test/page?title=${title}` });
    await window.press('Alt+Enter');
    const visited = await app.tab(`title=${title}`);
    await visited.until("document.readyState === 'complete'");
    return visited;
  };
  const other = await addAccount(app, 'Bob');
  expect(await (await visit(other, 'Before')).run(helper)).toBeUndefined();
  await other.click('.brand');
  await other.click('[data-id=more-settings]');
  await other.click('.menu [data-id=extensions]');
  await other.click('[data-id=extensions-dialog] section[aria-label=Helper] input');
  await other.until("document.querySelector('section[aria-label=Helper]').innerText.includes('On')");
  await other.press('Escape');
  // A fresh visit, as the tab called Before was loaded while Helper was off.
  const after = await visit(other, 'After');
  await after.until(`${helper} === 'undefined Helper'`);
  expect(await askIn(after, 'runtime.sendMessage', 'count')).toEqual({
    error: 'background pages are unavailable in named profiles',
  });
  // The first account has { rang: 'tea' } under this key, so the empty answer shows that accounts
  // don't share extension storage.
  expect(await askIn(after, 'storage.local.get', 'rang')).toEqual({ value: {} });

  // Windows are indexed from 0, so the count taken beforehand is the index of the next one: with
  // two open, the new window is number 2.
  const count = (await app.windows()).length;
  await frame.press('Control+Shift+N');
  const secret = await app.window(count);
  expect(await (await visit(secret, 'Secret')).run(helper)).toBeUndefined();
  expect(await secret.run("document.querySelectorAll('.extension-action').length")).toBe(0);
});

test('removing an extension removes it from pages but keeps its stored data and its source folder', async () => {
  const id = idFromBytes(`dev:${bundles[1]}`);
  await frame.click('.brand');
  await frame.click('[data-id=more-settings]');
  await frame.click('.menu [data-id=extensions]');
  await frame.click('[aria-label="Remove Helper"]');
  await frame.until("!document.querySelector('[data-id=extensions-dialog] section[aria-label=Helper]')");
  await frame.press('Escape');
  await page.run('globalThis.isOld = true; location.reload()');
  await page.until("!globalThis.isOld && document.readyState === 'complete'");
  expect(await page.run('document.documentElement.dataset.helper')).toBeUndefined();
  // The value comes from the alarm in the background page test.
  expect(JSON.parse(app.read(`extensions/${id}/storage-local.json`)!)).toEqual({ rang: 'tea' });
  expect(existsSync(join(bundles[1]!, 'manifest.json'))).toBe(true);
});

test('extensions that need new permissions or were withdrawn are off after a restart', async () => {
  // The bundles are copied because a manifest is rewritten below. Ids derive from the folder path,
  // so the copies also have other ids than the shared app's bundles.
  const home = mkdtempSync(join(tmpdir(), 'bundles-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const [words, helper] = ['words', 'helper'].map((name) => {
    const folder = join(home, name);
    cpSync(join(import.meta.dirname, 'bundles', name), folder, { recursive: true });
    return folder;
  }) as [string, string];
  // Hides the shared app of the same name within this test.
  await using app = await startApp({ env: { QUIB_EXT_LOAD: `${words}:${helper}` } });
  const states = (window: Page) =>
    window.run<Record<string, boolean>>(
      "vantle.invoke('ext-list').then(({ installed }) => Object.fromEntries(installed.map(({ name, enabled }) => [name, enabled])))",
    );
  const bob = await addAccount(app, 'Bob');
  // Read before the stop, since it is needed to find Bob's window again after the restart.
  const { profileId } = await bob.run<{ profileId: string }>('vantleBoot.identity');
  for (const id of [words, helper].map((folder) => idFromBytes(`dev:${folder}`)))
    await bob.run(`vantle.invoke('ext-set-enabled', { bundleId: '${id}', enabled: true })`);
  expect(await states(bob)).toEqual({ Words: true, Helper: true });
  // The manifest and the deny-list are both changed while the app is down, so the next start meets
  // them already in place.
  await app.stop();

  const file = join(helper, 'manifest.json');
  const manifest = JSON.parse(readFileSync(file, 'utf8'));
  writeFileSync(file, JSON.stringify({ ...manifest, host_permissions: ['<all_urls>'] }));
  const withdrawn = [{ bundleId: idFromBytes(`dev:${words}`), reason: 'it sells data' }];
  app.service.behave('/ext/deny-list.json', { body: JSON.stringify(withdrawn) });
  await app.start();
  const windowOf = (localId: string) =>
    until(async () => {
      // A window showing another account is told to switch, and the search moves on without
      // waiting for that. When no window matches, null makes until try the whole round again.
      for (const index of (await app.windows()).keys()) {
        const window = await app.window(index);
        if (await window.run(`(vantleBoot.identity.profileId ?? 'default') === '${localId}'`)) return window;
        await window.run(`void vantle.invoke('accounts-switch', { localId: '${localId}' })`);
      }
      return null;
    }, `a window of ${localId}`) as Promise<Page>;
  // One after the other, because each search may switch the account of windows the other is
  // looking at.
  const [own, again] = [await windowOf('default'), await windowOf(profileId)];
  await expect.poll(() => states(again)).toEqual({ Words: false, Helper: false });
  // The deny-list turns Words off in both accounts, while the wider permissions leave Helper off
  // only in Bob's.
  await expect.poll(() => states(own)).toEqual({ Words: false, Helper: true });
  expect(app.output).toContain('[ext] Words 1.0 disabled by the deny-list: it sells data');
});
