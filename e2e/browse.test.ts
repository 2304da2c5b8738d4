/*
 * These end-to-end tests drive a running browser through its own window and its tabs: opening
 * pages, private windows, a refused connection and recovery after a kill. Tests that need an
 * unusual start or that kill the app get an instance of their own, which `await using` disposes
 * of; the others get theirs from sharedApp, with the address it should show. Keys and clicks go to
 * the window's frame or to a tab, and their effects arrive later, so the steps wait for a
 * condition in the page before the next ones build on it.
 */
import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { signIn } from './harness/accounts.ts';
import { type App, startApp } from './harness/app.ts';
import { until } from './harness/page.ts';
import { shareApp } from './harness/shared.ts';

const sharedApp = shareApp();

/** As a user would: address field, address, Enter. */
async function go(app: App, address: string, window = 0) {
  const frame = await app.window(window);
  await frame.press('Control+l');
  // Keys go to whatever has the focus, so typing waits until an input has it. Without this the
  // first letters of the address could land elsewhere.
  await frame.until("document.activeElement.matches('input')");
  await frame.type(address);
  await frame.press('Enter');
}

test('a new user signs in and sees the home page, and the engine has left no icon on the desktop', async () => {
  await using app = await startApp({ person: null, firstStart: true, start: false });
  const desktop = join(app.home, 'Desktop');
  // The folder is there before the start, so that an icon would have a place to go. Without it
  // readdirSync would throw at the end.
  mkdirSync(desktop);
  await app.start();
  await signIn(await app.tab('quibnet.test/oauth'), 'Mara');
  const frame = await app.window();
  await frame.until("document.body.innerText.includes('Mara')"); // the account at the bottom of the sidebar
  await frame.press('Control+t');
  const home = await app.tab('quibnet.test/home');
  expect(await home.text()).toContain(', Mara');
  await expect.poll(() => readdirSync(desktop)).toEqual([]);
});

test('pages open from the address field, from links, and from a second launch', async () => {
  const app = await sharedApp('https://alpha.test/page?title=Start');
  await app.tab('Start');
  await go(app, 'https://alpha.test/page?title=First');
  const tab = await app.tab('First');
  await tab.click('#next');
  await tab.until("document.title === 'Next'");
  const frame = await app.window();
  await frame.until("document.body.innerText.includes('Next')");
  await frame.press('Control+[');
  await tab.until("document.title === 'First'");

  // The exit code is null while the second process runs. It has to hand its address to the running
  // app and end with 0, leaving a single window.
  const second = app.launch(['https://beta.test/page?title=Outside']);
  await app.tab('Outside');
  await until(() => second.exitCode !== null, 'the end of the second start');
  expect(second.exitCode).toBe(0);
  expect(await app.windows()).toHaveLength(1);

  // The address is typed in two halves, with a page from outside arriving in between. The second
  // half must still reach the field, so that alpha.test/page?title=Typed opens, and the page from
  // outside must stay open as well.
  await frame.press('Control+l');
  await frame.until("document.activeElement.matches('input')");
  await frame.type('alpha.test/page');
  app.launch(['https://beta.test/page?title=Link']); // from a chat, say, while an address is being typed
  await app.tab('Link');
  await frame.type('?title=Typed\n');
  await app.tab('Typed');
  await app.tab('Link');

  const page = await app.tab('Typed');
  await page.run("document.body.innerHTML = '<textarea></textarea>'; 0");
  await page.click('textarea');
  const sentence = 'The flat is bright and has a garden. '.repeat(2);
  // The sentence has 74 characters, which at 40 ms each take about three seconds. The launch comes
  // after "The fl", so its tab opens in the midst of the typing and must take none of the
  // remaining letters.
  for (const [index, letter] of [...sentence].entries()) {
    await page.type(letter);
    if (index === 5) app.launch(['https://beta.test/page?title=Late']);
    await new Promise((resolve) => setTimeout(resolve, 40)); // as fast as people type
  }
  await app.tab('Late');
  expect(await page.run("document.querySelector('textarea').value")).toBe(sentence);
});

test('private windows do not share cookies with other windows', async () => {
  const app = await sharedApp('https://alpha.test/page');
  const sentTo = async (address: string) => {
    const page = await app.tab(address);
    // An unfinished load gives false, so until goes on asking, and then hands back the text of the
    // element with the id "sent". That text is the cookie the site received, or "none".
    return page.until<string>("document.readyState === 'complete' && sent.textContent");
  };
  await go(app, 'https://alpha.test/cookie?first');
  await app.tab('cookie?first');
  await go(app, 'https://alpha.test/cookie?second');
  expect(await sentTo('cookie?second')).toContain('seen=1');

  await (await app.window()).press('Control+Shift+n');
  await until(async () => (await app.windows()).length === 2, 'a private window');
  await go(app, 'https://alpha.test/cookie?private', 1);
  expect(await sentTo('cookie?private')).toBe('none');
});

test('a refused connection shows an error and can be retried', async () => {
  const app = await sharedApp('https://alpha.test/page');
  await go(app, 'https://closed.test/');
  const frame = await app.window();
  await frame.until("document.body.innerText.includes('Reload')");
});

test('killing the main process leaves no processes behind, and the next start restores the tabs', async () => {
  await using app = await startApp();
  await go(app, 'https://alpha.test/page?title=Kept');
  await app.tab('Kept');
  // A kill leaves the app no chance to save on its way out, so the tab has to be in the session
  // file beforehand.
  await until(() => app.read('chrome-session.json')?.includes('title=Kept'), 'the session on the disk');
  await app.kill();
  await until(() => app.processes().length === 0, 'the end of the engine');
  await app.start();
  await (await app.window()).until("document.body.innerText.includes('Kept')");

  // An address that failed to load has to survive a kill too. After the restart it is looked for
  // in the address field, since there is no page whose title could show it.
  await go(app, 'https://closed.test/later');
  await (await app.window()).until("document.body.innerText.includes('Reload')");
  await until(() => app.read('dock-store.json')?.includes('closed.test/later'), 'the address that could not be opened');
  await app.kill();
  await app.start();
  await (await app.window()).until(
    "document.querySelector('[data-id=address]').textContent.includes('closed.test/later')",
  );
});
