/*
 * Tests the inspector panel in a single app that is started once, so the tests depend on their
 * order. The first one navigates the page to the title "Second" and replaces the shared page
 * handle; later tests look for that title and for data that earlier ones stored. The first three
 * close the panel when done, the fourth leaves it open, and the last opens it only if needed. Most
 * steps work through the panel as a user would, while the fourth test calls the requests behind it
 * directly.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type App, startApp } from './harness/app.ts';
import { pickInPalette, until } from './harness/page.ts';
import type { Page } from './harness/page.ts';

let app: App;
let frame: Page;
let page: Page;
const PICTURES = process.env.PICTURES;
/**
 * Takes a screenshot only if the PICTURES variable names a folder; otherwise the call does
 * nothing.
 */
const picture = async (name: string) => PICTURES && (await frame.screenshot(`${PICTURES}/${name}.png`));

beforeAll(async () => {
  app = await startApp({ args: ['--url=https://alpha.test/page?title=First'] });
  frame = await app.window();
  page = await app.tab('title=First');
}, 60_000);
// If starting failed, there is no app to dispose of, and the optional chaining keeps a second
// error from covering the first.
afterAll(() => app?.[Symbol.asyncDispose]());

const panel = "document.querySelector('[data-id=panel-inspect]')";
/**
 * JSON.stringify turns the words into a quoted literal, so quotes in them cannot break the
 * expression. While the panel is absent, the condition is simply not met yet.
 */
const shows = (words: string) => frame.until(`${panel}?.innerText.includes(${JSON.stringify(words)})`, 20_000);

async function command(name: string): Promise<void> {
  await pickInPalette(frame, name);
}

test('the inspector shows console output and requests, evaluates code, and throttles only while open', async () => {
  // Both happen before the inspector opens, and both have to show up in it nevertheless.
  await page.run("console.warn('said before'); fetch('/before-it')");
  await command('Inspector');
  await shows('said before');
  await frame.click('[aria-label="Run in the page"]');
  // The line break submits the code. The title is "First", so adding 1 gives "First1", a text that
  // appears nowhere in the input itself.
  await frame.type('document.title + 1\n');
  await shows('First1');
  await picture('console');

  await frame.click('[aria-label=Views] :nth-child(2)');
  await shows('before-it');
  await page.run("location.href = '/page?title=Second'");
  page = await app.tab('title=Second');
  await page.run("fetch('/after-it')");
  // Waiting for the new request first gives the next check its meaning: the list has been filled
  // for the new page, and the old request is really gone rather than everything still missing.
  await shows('after-it');
  expect(await frame.run(`${panel}.innerText.includes('before-it')`)).toBe(false);
  await picture('network');
  // Resolves to true or false and does not reject, so a failed request can be awaited like a
  // successful one.
  const reached = "fetch('/page').then(() => true, () => false)";
  // The value is set with the setter of the prototype because a UI library such as React may watch
  // the one on the element, and would then ignore a change event for a value it already knows.
  await frame.run(`{
    const speed = ${panel}.querySelector('[aria-label=Speed]');
    Object.getOwnPropertyDescriptor(HTMLSelectElement.prototype, 'value').set.call(speed, 'offline');
    speed.dispatchEvent(new Event('change', { bubbles: true }));
  }`);
  await page.until(`${reached}.then((is) => !is)`);
  await frame.click('[data-id=panel-inspect] [aria-label=Close]');
  // Closing the panel has to lift the offline setting, so requests succeed again without any
  // change to the speed.
  await page.until(reached);
}, 120_000);

test('while the inspector is open, endless logging is stopped, but long logs and debugger statements are not', async () => {
  await command('Inspector');
  await frame.click('[aria-label=Views] :nth-child(1)');
  await shows('title=Second');
  // On some machines this counts as endless, too. Scripts that run after it are not ended with it.
  await page.run('setTimeout(() => { for (let line = 0; line < 30_000; line++) console.log(line); }); 0');
  // The assignment comes after the debugger statement, so "done" changes only if the script got
  // past it. Each poll sets another timer, and a later poll sees what an earlier one has done.
  await page.until("(setTimeout(() => { debugger; done = 'log' }), globalThis.done === 'log')");
  // The loop runs in a timer, so that this call returns before it begins. The 0 at the end is a
  // plain result to send back.
  await page.run('setTimeout(() => { for (let line = 0; ; line++) console.log({ line, list: [line] }); }); 0');
  await shows('A script that logged in an endless loop was stopped.');
  // A timer that still runs shows that only the endless script was ended, not the page. The value
  // differs from the one above, which would otherwise satisfy this at once.
  await page.until("(setTimeout(() => { done = 'loop' }), globalThis.done === 'loop')");
  await picture('endless-log');
  await page.run('console.clear()'); // or the next inspection would get it all again
  await frame.click('[data-id=panel-inspect] [aria-label=Close]');
}, 120_000);

test('picking an element in the page reveals it in the tree, and storage can be viewed and edited', async () => {
  await page.run("document.cookie = 'taste=sweet'; localStorage.setItem('colour', 'red')");
  await command('Inspector');
  await frame.click('[aria-label=Views] :nth-child(3)');
  await shows('<h1');
  await picture('document');
  await frame.click('[aria-label="Pick an element in the page"]');
  const { x, y } = await page.find('h1');
  await until(async () => {
    await page.click({ x, y }); // the first click may come before the page listens
    return frame.run(`${panel}.querySelector('[aria-selected=true]')?.innerText.includes('<h1')`);
  }, 'the picked element');
  await shows('font-size');
  await picture('styles');

  await frame.click('[aria-label=Views] :nth-child(4)');
  await shows('taste');
  await picture('storage');
  // Deleting it in the panel has to remove the cookie from the page itself, which the next line
  // asks for.
  await frame.click('[aria-label="Delete taste"]');
  await page.until("!document.cookie.includes('taste')");
  await frame.click('[aria-label=Views] :nth-child(5)');
  await shows('First content');
  await frame.click('[data-id=panel-inspect] [aria-label=Close]');
}, 120_000);

test('every inspector request gets a response', async () => {
  // An undefined answer becomes null, the value that the table below uses for requests that return
  // nothing. Rejections pass through to the caller.
  const ask = (request: string, given = {}) =>
    frame.run<Record<string, unknown> | null>(
      `vantle.inspect.invoke('inspect.${request}', ${JSON.stringify(given)}).then((answer) => answer ?? null)`,
    );
  await command('Inspector'); // it receives the list of tabs right away
  await shows('First content');
  const { targets } = (await ask('listTargets')) as { targets: { id: string; url: string; open: boolean }[] };
  const { id: targetId } = targets.find(({ open, url }) => open && url.includes('title=Second'))!;
  expect(targets.some(({ open }) => !open)).toBe(true);
  // Order matters here: the session value is set, then listed, then removed. The colour comes from
  // the previous test. A null stands for no answer at all, and other answers need only contain
  // what is given.
  const answers: [request: string, given: object, answer: unknown][] = [
    ['openTarget', {}, { ok: true }],
    ['storage.set', { area: 'session', key: 'a', value: 'b' }, { ok: true }],
    ['storage', {}, { session: [['a', 'b']], local: [['colour', 'red']], cookies: expect.any(Array) }],
    ['storage.remove', { area: 'session', key: 'a' }, { ok: true }],
    ['network.setCacheDisabled', { disabled: true }, null],
    ['setThrottle', { profile: 'no such speed' }, null],
    ['screenshot', { selector: 'h1' }, { format: 'png', base64: expect.stringMatching(/^iVBOR/) }],
    ['eval', { expression: '({ a: 1 })' }, { threw: false, value: { type: 'object', text: '{a: 1}' } }],
    ['console.buffer', {}, { entries: expect.arrayContaining([expect.objectContaining({ level: 'page' })]) }],
    ['network.buffer', {}, { entries: expect.arrayContaining([expect.objectContaining({ type: 'Document' })]) }],
    ['dom.capture', { maxDepth: 2 }, { kind: 'document' }],
    ['element', { selector: 'h1' }, { name: 'h1', rules: expect.any(Array) }],
    ['dom.highlight', {}, null],
    ['picker.set', { enabled: false }, null],
    ['vitals', {}, { domNodeCount: expect.any(Number), ttfbMs: expect.any(Number) }],
    ['profile', { durationMs: 100 }, { functions: expect.any(Array) }],
    ['perfVitals', {}, { pendingAnomalies: expect.any(Array) }],
    ['perfUnload', {}, { trigger: 'unload', source: 'vantle-webview' }],
    ['perfSnapshot', {}, null],
  ];
  for (const [request, given, answer] of answers) {
    const told = await ask(request, { targetId, ...given });
    if (answer === null) expect(told, request).toBeNull();
    else expect(told, request).toMatchObject(answer as object);
  }
  // An array is returned by reference, with an id. Expanding that id lists its elements, here the
  // 7 under the name "0".
  const { value } = (await ask('eval', { targetId, expression: '[7]' })) as { value: { id: string } };
  expect(await ask('expand', { targetId, objectId: value.id })).toContainEqual({
    name: '0',
    value: { type: 'number', text: '7' },
  });
  // Begins listening before the reload is requested, since the page could otherwise be fetched
  // before anyone waits for it.
  const again = app.sites.next('/page');
  await ask('network.reload', { targetId, ignoreCache: true });
  await again;
  await expect(ask('eval', { targetId: 'none' })).rejects.toThrow('inspect: no live target none');
}, 120_000);

test('every inspector view is accessible in both themes', async () => {
  await frame.run(`${readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')}; 0`);
  // Gives the console view an error, a warning and an object to show, so that their styles are
  // checked as well.
  await page.run("console.error(new Error('Broken')); console.warn({ a: 1 }, 2, null)");
  if (!(await frame.run(`!!${panel}`))) await command('Inspector');
  const faults: string[] = [];
  for (const view of [1, 2, 3, 4, 5]) {
    await frame.click(`[aria-label=Views] :nth-child(${view})`);
    // One selector for the contents of each view; an empty view would pass the check without
    // having been tested.
    await frame.until(
      `${panel}.querySelector('.inspect-line.error, .inspect-request:not(.head), .inspect-node, .inspect-entry, .inspect-detail dl')`,
    );
    if (view === 2 || view === 3) await frame.click('.inspect-request:not(.head), .inspect-node');
    for (const theme of ['light', 'dark']) {
      // Colours in the middle of a transition would distort the contrast check, so finite
      // animations are awaited first. Infinite ones are left out because they do not finish, and
      // canceled ones reject, which is ignored.
      await frame.run(
        `document.documentElement.dataset.theme = '${theme}'; Promise.all(document.getAnimations().filter(({ effect }) => effect.getComputedTiming().endTime !== Infinity).map(({ finished }) => finished.catch(() => {}))).then(() => 0)`,
      );
      const found = await frame.run<
        string[]
      >(`axe.run('[data-id=panel-inspect]', { resultTypes: ['violations'] }).then(({ violations }) =>
        violations.filter(({ impact }) => impact === 'serious' || impact === 'critical').map(({ id, nodes }) => id + ': ' + nodes[0].html))`);
      faults.push(...found.map((fault) => `view ${view}, ${theme}: ${fault}`));
    }
  }
  expect(faults).toEqual([]);
}, 120_000);
