/*
 * Runs the browser with several accounts and a private window, and checks that they share neither
 * data nor windows where they should not. Most tests plant a distinctive word in pages or files
 * and later search the folders on disk for it. A search that expects nothing follows one that
 * found the word, or a step that wrote it, since an empty result alone proves little. Many
 * searches are repeated after the browser has stopped, because it may still write while closing.
 * The helpers open addresses, close windows, and read the list of accounts from its file.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { addAccount, signIn } from './harness/accounts.ts';
import { type App, startApp } from './harness/app.ts';
import { type Page, until } from './harness/page.ts';

/**
 * For expect.poll, whose default of one second is too short for windows that open or close and for
 * data that reaches the disk.
 */
const SOON = { timeout: 60_000 };

/** In a new tab. The page that just loaded may take the focus while we type, so we check the field before pressing Enter. */
async function go(frame: Page, address: string): Promise<void> {
  // The text of the start page shows that the new tab is there. Before that, the keys could go to
  // the previous tab.
  await frame.press('Control+t');
  await frame.until("document.body.innerText.includes('quibnet.test/home')");
  await until(async () => {
    await frame.press('Control+l');
    if (!(await frame.until("document.activeElement.matches('input')", 500).catch(() => false))) return false;
    // Selects what an earlier attempt left in the field, so that typing replaces it.
    await frame.press('Control+a');
    await frame.type(address);
    const isThere = `document.activeElement.value === ${JSON.stringify(address)}`; // a busy window shows it a moment later
    // A false result makes the loop start over with the focus, so Enter is pressed only once the
    // field holds exactly this address.
    return frame.until(isThere, 2000).catch(() => false);
  }, `${address} in the address field`);
  await frame.press('Enter');
}

/**
 * With a key, once its page is there: Chromium 156 drops keys while one process takes over a page from another, as after a sign-in, and
 * neither page receives them.
 */
async function closeWindow(app: App, frame: Page): Promise<void> {
  // Counted before the key is pressed, since the window may be gone right after it.
  const left = (await app.windows()).length - 1;
  await frame.until(
    "document.activeElement.localName === 'controlledframe' && !document.querySelector('.hit[aria-label*=\", loading\"]')",
  );
  await frame.press('Control+Shift+W');
  await expect.poll(async () => (await app.windows()).length, SOON).toBe(left);
}

/**
 * Reads the file anew on each call, so it can be polled. Before the file exists, the list is
 * empty.
 */
const accounts = (app: App) =>
  JSON.parse(app.read('browser-accounts.json') ?? '{"accounts":[]}').accounts as {
    name: string;
    localId: string;
    signedOut?: true;
  }[];

/** Files in a folder that contain the text, as UTF-8 or in the engine's UTF-16. */
function filesWith(folder: string, text: string): string[] {
  // Compared as bytes, so databases and other binary files are searched as well.
  const forms = [Buffer.from(text), Buffer.from(text, 'utf16le')];
  return readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) => {
    try {
      const file = join(folder, name);
      return statSync(file).isFile() && forms.some((form) => readFileSync(file).includes(form));
    } catch {
      return false; // deleted in the meantime, or a socket
    }
  });
}

// Each identity visits the same site with its own word in the address. If storage were shared, the
// second one would find the cookie of the first and a count of 2.
test('identities have separate cookies, storage, and tabs, and a private one leaves nothing on disk', async () => {
  await using app = await startApp();
  const own = await app.window();
  const bob = await addAccount(app, 'Bob');
  await own.press('Control+Shift+N');
  const secret = await app.window(2);

  const frames = { own, bob, secret };
  for (const [name, frame] of Object.entries(frames)) {
    await go(frame, `https://alpha.test/storage?zebra-${name}`);
    const tab = await app.tab(`zebra-${name}`);
    await tab.until('!!localStorage.visits');
    // The old values are read before the cookie is set, so this expects no cookie and a first
    // visit.
    expect(
      await tab.run(
        `const before = [document.cookie, localStorage.visits]; document.cookie = 'who=${name}; max-age=9999'; before`,
      ),
    ).toEqual(['', '1']);
    await frame.until(`document.body.innerText.includes('zebra-${name}')`);
  }
  // A loop of its own, since all three tabs have to be open before their absence elsewhere means
  // anything.
  for (const [name, frame] of Object.entries(frames)) {
    const text = await frame.text();
    expect(
      Object.keys(frames).filter((other) => text.includes(`zebra-${other}`)),
      `tabs in the window of ${name}`,
    ).toEqual([name]);
  }

  await go(bob, 'https://notes.quibnet.test/');
  const notes = await app.tab('notes.quibnet.test');
  // Puts another tab in front, so the badge has to show on one in the background.
  await bob.press('Control+t');
  await notes.run('navigator.setAppBadge(7)');
  await bob.until('document.querySelector(\'[aria-label*="7 unread"]\')');

  const tab = await app.tab('zebra-secret');
  await secret.run("vantle.invoke('set-theme', 'dark')"); // only for its own pages
  const isDark = "matchMedia('(prefers-color-scheme: dark)').matches";
  await tab.until(isDark);
  expect(await (await app.tab('zebra-own')).run(isDark)).toBe(false);
  // The word is in the link's address but not in the file's name. The file itself may stay, but a
  // record of where it came from would give the private window away.
  await tab.run('document.body.innerHTML = \'<a href="/download?name=stripes.txt&zebra-secret">stripes</a>\'');
  await tab.click('a');
  await expect.poll(() => readdirSync(app.downloads), SOON).toEqual(['stripes.txt']);

  // The engine's own dialog would open in the same folder for everybody.
  await go(secret, 'https://alpha.test/fields');
  const fields = await app.tab('/fields');
  await fields.click('[type=file]');
  const chooser = await app.question();
  await chooser.click('#name');
  // The line break at the end confirms the name.
  await chooser.type(`${join(app.downloads, 'stripes.txt')}\n`);
  await fields.until("document.querySelector('[type=file]').files[0]?.name === 'stripes.txt'");
  await fields.run("document.querySelector('[type=file]').value = ''"); // or leaving the page needs an answer

  // Shows that the search does find what an ordinary window leaves, so the empty result below
  // means something.
  await expect.poll(() => filesWith(app.home, 'zebra-own').length, SOON).toBeGreaterThan(0);
  expect(filesWith(app.home, 'zebra-secret')).toEqual([]);
  // Now the word is part of the host name, so a setting stored by site, such as the zoom, would
  // carry it to the disk.
  await secret.press('Control+=');
  await go(secret, 'https://zebra-secret.alpha.test/storage');
  await (await app.tab('zebra-secret.alpha.test')).until('devicePixelRatio > 1');
  await closeWindow(app, secret);
  await app.stop();
  // Searched again after the end, for anything written while the window and the browser closed.
  expect(filesWith(app.home, 'zebra-secret')).toEqual([]);
});

// Ada leaves traces in site data, app files, permissions and tool settings. Signing out must keep
// them, while deleting must remove them and leave Bob and Cid in place.
test('signing out affects only one account, and the next user can delete its data', async () => {
  // Passed on while still empty, because the hosts come from the app that receives it. It has to
  // be filled before app.start().
  const env: Record<string, string> = {};
  await using app = await startApp({ person: null, start: false, env });
  env.QUIB_LOCAL_HOSTS = JSON.stringify(app.sites.hosts); // so the browser starts its own service, which keeps notes
  const grants = join(app.home, '.quib-browser/grants.json');
  mkdirSync(dirname(grants));
  writeFileSync(
    grants,
    JSON.stringify({ origins: { 'https://notes.quibnet.test': { fs: 'full', process: ['bash'] } } }),
  );
  const note = join(app.home, '.quib-browser/apps/notes.quibnet.test/diary');
  mkdirSync(dirname(note), { recursive: true });
  // The word "dear" marks what belongs to her outside the browser's own folder: this note, a
  // header and a token.
  writeFileSync(note, 'dear');
  const tools = join(app.home, '.quib-vantle/mcp');
  mkdirSync(join(tools, 'oauth/calendar'), { recursive: true });
  const calendar = { name: 'calendar', transport: 'http', url: 'https://beta.test', headers: { 'x-key': 'dear' } };
  writeFileSync(join(tools, 'servers.json'), JSON.stringify({ servers: [calendar] }));
  writeFileSync(join(tools, 'oauth/calendar/tokens.json'), 'dear');
  await app.start();
  await signIn(await app.tab('/oauth'), 'Ada');
  await (await app.window()).until("document.body.innerText.includes('Ada')");
  await go(await app.window(), 'https://alpha.test/storage?zebra-ada');
  await (await app.tab('zebra-ada')).until('!!localStorage.visits');
  await go(await app.window(), 'https://notes.quibnet.test');
  const notes = await app.tab('notes.quibnet.test');
  await notes.click('text=+ New note');
  await notes.hasKeyboard();
  await notes.type('zebra-ada');
  // Waits until the note is in the app's database, so there is something to delete later.
  await expect.poll(() => filesWith(app.userData, 'zebra-ada').join(), SOON).toContain('items.sqlite');
  // Leaves a question open, as does the request for the app permissions below. Signing out has to
  // close both.
  await notes.run("QuibNative.invoke('terminal.open')");
  const bob = await addAccount(app, 'Bob');
  await (await app.window()).run("vantle.invoke('app-grants')");
  await expect.poll(() => app.questions()).toBe(2); // the terminal, and what Ada's apps may do
  await bob.run("void vantle.invoke('accounts-sign-out', { localId: 'default' })"); // from another account's window
  // Bob's window alone is left, and no question of Ada's remains open.
  await expect.poll(async () => [(await app.windows()).length, await app.questions()], SOON).toEqual([1, 0]);
  expect(
    accounts(app)
      .filter(({ signedOut }) => signedOut)
      .map(({ name }) => name),
  ).toEqual(['Ada']);

  // The second process ends by itself with code 0 and no signal, while the first goes on running.
  expect(await once(app.launch(), 'exit')).toEqual([0, null]); // as if from the desktop's menu
  await (await app.window()).run("void vantle.invoke('accounts-sign-out')");
  // Fetched before the windows are counted, since this page is still in use when none of them is
  // left.
  const page = await app.tab('/oauth');
  await expect.poll(async () => (await app.windows()).length, SOON).toBe(0);
  // Another user signs in there and gets a window without Ada's data.
  await signIn(page, 'Cid');
  // The new account gets an id of its own. "default" still stands for Ada, whose data is deleted
  // under that id below.
  await expect.poll(() => accounts(app).find(({ name }) => name === 'Cid')?.localId, SOON).toMatch(/^a-/);
  // Null until there is exactly one window, so the poll goes on while windows come and go.
  const identity = async () =>
    (await app.windows()).length === 1 ? await (await app.window()).run('vantleBoot.identity') : null;
  await expect.poll(identity, SOON).toEqual({ profileId: accounts(app).find(({ name }) => name === 'Cid')!.localId });
  const own = await app.window();
  await own.until("document.body.innerText.includes('Cid')");
  // Signing out alone has deleted nothing, and the data survives another user's sign-in.
  await expect.poll(() => filesWith(app.userData, 'zebra-ada').length, SOON).toBeGreaterThan(0);

  // The deletion waits for a dialog, so the promise is stored and the script returns 0 at once.
  // Awaiting it here would block the test before it could answer.
  await own.run("globalThis.gone = vantle.invoke('accounts-delete-data', { id: 'default' }); 0");
  expect(await app.answer('Delete')).toContain('Ada');
  expect(await own.run('gone')).toEqual({ ok: true });
  expect(filesWith(app.userData, 'zebra-ada')).toEqual([]);
  // Her permissions go too, or the next user's apps would inherit them.
  expect(readFileSync(grants, 'utf8')).not.toContain('notes');
  expect(existsSync(note)).toBe(false);
  await expect.poll(() => filesWith(join(app.home, '.quib-browser'), 'dear')).toEqual([]);
  expect(filesWith(tools, 'dear')).toEqual([]); // the keys for her tool servers
  await app.stop();
  expect(filesWith(app.userData, 'zebra-ada')).toEqual([]);
  // A new start shows that the deletion lasts: Ada is not in the list again.
  await app.start();
  await (await app.window()).until("document.body.innerText.includes('Cid')");
  expect(accounts(app).map(({ name }) => name)).toEqual(['Bob', 'Cid']);
});

test('a name typed before the sign-in page of a new account has loaded goes into that page', async () => {
  await using app = await startApp();
  // Holds the page back for two seconds, so the name is typed before there is a field for it.
  app.service.behave('/oauth', { delay: 2000 });
  await (await app.window()).run("void vantle.invoke('accounts-add')");
  // The line break has to arrive as well, since nothing else submits the name.
  await (await app.window(1)).type('Bob\n');
  await (await app.window(1)).until("document.body.innerText.includes('Profile · Bob')");
});

// With Bob's window closed, each of the three calls finds none and could open one. They are sent
// together, so the later ones arrive while the first is still at work.
test('switching to an account repeatedly while its window opens creates only one window', async () => {
  await using app = await startApp();
  const bob = await addAccount(app, 'Bob');
  const { localId } = accounts(app).find(({ name }) => name === 'Bob')!;
  await closeWindow(app, bob);
  const own = await app.window();
  const answers = await own.run(
    `Promise.all([1, 2, 3].map(() => vantle.invoke('accounts-switch', { localId: '${localId}' })))`,
  );
  expect(answers).toEqual([{ ok: true }, { ok: true }, { ok: true }]);
  const again = await app.window(1);
  await again.until("document.body.innerText.includes('Bob')");
  // One window for each account.
  expect(await app.windows()).toHaveLength(2);
});

test('a double-click on an account in the menu presses nothing in a page, neither below the menu nor in the chosen window', async () => {
  await using app = await startApp();
  const own = await app.window();
  const bob = await addAccount(app, 'Bob');
  // Opens a page that counts mouse presses. In the window around it, timers of 500 ms are
  // stretched to 1,000,000 ms, so that the time for a second press does not run out.
  const open = async (frame: Page, title: string) => {
    await go(frame, `https://alpha.test/page?title=${title}`);
    const page = await app.tab(title);
    await page.run('window.presses = 0; onmousedown = () => void presses++');
    // However slow this machine is, the second press comes in time.
    await frame.run(
      '{ const later = setTimeout; window.setTimeout = (run, ms, ...rest) => later(run, ms === 500 ? 1e6 : ms, ...rest); }',
    );
    return page;
  };
  const [below, chosen] = [await open(own, 'Below'), await open(bob, 'Chosen')];
  const presses = () => Promise.all([below, chosen].map((page) => page.run<number>('presses')));

  await own.click('.account');
  // Looked up while the menu is open. The result is used again below in both windows, after the
  // menu has closed.
  const bobs = await own.find('[data-id=account-switcher] [data-id^=account-switch-]:not([aria-checked=true])');
  await own.click(bobs);
  // The chosen window has to be ready to catch the second press before that press is made.
  await bob.until("document.querySelector('.second-press')");
  // One press in each window stands for the second half of the double-click, wherever it lands. It
  // is swallowed once, so the presses after it reach the pages.
  for (const frame of [own, bob]) await frame.click(bobs);
  expect(await presses()).toEqual([0, 0]);
  for (const frame of [own, bob]) await frame.click(bobs); // these are meant
  await expect.poll(presses).toEqual([1, 1]);
});

// The new window shows the same tab as the first, which stays open. So the tab still exists when
// the window is reopened, and none is missing.
test('a closed window reopens with its tab, and reports a tab that no longer exists', async () => {
  await using app = await startApp();
  const first = await app.window();
  await go(first, 'https://alpha.test/page?title=Kept');
  await app.tab('Kept');
  await first.press('Control+N');
  const second = await app.window(1);
  await second.until("document.body.innerText.includes('Kept')");
  await closeWindow(app, second);
  // The closed window may be listed a moment after it has gone, and reopening before that would
  // find nothing.
  await expect
    .poll(async () => ((await first.run("vantle.invoke('recently-closed-windows-list')")) as unknown[]).length, SOON)
    .toBe(1);
  expect(await first.run("vantle.invoke('reopen-closed-window')")).toMatchObject({ ok: true, missingTabs: 0 });
  const back = await app.window(1);
  await back.until("document.body.innerText.includes('Kept')");
  // Reopening takes the window off the list, so a second attempt has nothing left.
  expect(await first.run("vantle.invoke('reopen-closed-window')")).toEqual({ ok: false, reason: 'empty' });
});

// The word is stored in a page of Bob's and must be on disk before the deletion.
test('deleting an account needs a dialog that pages cannot answer, and removes all its data', async () => {
  await using app = await startApp();
  const bob = await addAccount(app, 'Bob');
  const home = await app.tab('quibnet.test/home');
  await home.run("localStorage.secret = 'walrus-4711'");
  // His window is closed first, so the deletion starts from Ada's window with none of his open.
  await closeWindow(app, bob);
  await expect.poll(() => filesWith(app.home, 'walrus-4711').length, SOON).toBeGreaterThan(0);
  const own = await app.window();
  // What the browser's own pages remember about profiles lies in Ada's window, outside Bob's data,
  // and has to be cleared separately.
  const kept = () => own.run<string[]>("Object.keys(localStorage).filter((key) => key.startsWith('profile:'))");
  expect(await kept()).not.toEqual([]);

  const { localId } = accounts(app).find(({ name }) => name === 'Bob')!;
  await own.click('.brand');
  await own.click('[data-id=quib-menu] [data-id=accounts]');
  await own.click('[aria-label="Delete the data of Bob on this device"]');
  expect(await app.answer('Delete')).toContain('Account: Bob');
  // The entry disappears from the open list without a reload.
  await own.until(`!document.querySelector('[data-id=account-open-${localId}]')`);
  expect(accounts(app).map(({ name }) => name)).toEqual(['Ada']);
  await expect.poll(kept).toEqual([]);
  await app.stop();
  // Searches the whole home folder, after the browser has written its last files.
  expect(filesWith(app.home, 'walrus-4711')).toEqual([]);
});
