/*
 * Tests what two devices of one user share: open tabs, sign-ins and passkeys. The apps desk and
 * lap are started once, paired, and used by the tests in turn, so tabs and cookies left by one
 * test are still there in the next. Without a keyring nothing is started and the tests are
 * skipped, with noKeyring adding its text to their titles. Where a step has to reach the service,
 * the test first asks devices.change() for a promise, then acts, then awaits it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { App } from './harness/app.ts';
import { noKeyring, startWithKeyring } from './harness/keyring.ts';
import { openTab, type Page, pickInPalette, until } from './harness/page.ts';

const OPTIONS = {
  args: ['--url=https://beta.test/'],
  env: { QUIB_SYNC_AUTO_APPROVE: '1', QUIB_TRUSTED_ORIGINS: 'https://alpha.test' },
};
/**
 * Both apps are started with this stack, and it disposes of what it holds in reverse order, so lap
 * goes before desk, which it was started beside.
 */
const cleanup = new AsyncDisposableStack();
let desk: App;
let lap: App;

beforeAll(async () => {
  if (noKeyring) return;
  desk = await startWithKeyring(cleanup, OPTIONS);
  // Lap starts only once desk is paired and alone in its list, so it joins devices that already
  // exist and the number goes from one to two.
  await paired(desk, 1);
  lap = await startWithKeyring(cleanup, {
    ...OPTIONS,
    args: ['--url=https://beta.test/page?title=Mine'],
    beside: desk,
  });
  await paired(lap, 2);
}, 240_000);
afterAll(() => cleanup.disposeAsync());

const paired = async (app: App, devices: number) => {
  const frame = await app.window();
  // Counts as 0 while sync is not enabled, so waiting for the number also waits for sync to be on.
  const list = "vantle.invoke('sessions-list').then(({ enabled, sessions }) => enabled ? sessions.length : 0)";
  await until(async () => (await frame.run(list)) === devices, `a list of ${devices}`, 60_000);
};
/** The panel's rows, once it shows this text. */
const panel = async (frame: Page, text: string): Promise<string> => {
  const words = "document.querySelector('[data-id=devices-panel]')?.innerText";
  await frame.until(`${words}?.includes(${JSON.stringify(text)})`);
  return frame.run(words);
};

test.skipIf(noKeyring)(
  `open tabs are listed live on other devices, and can be sent in both directions${noKeyring}`,
  async () => {
    const [here, there] = [await lap.window(), await desk.window()];
    await pickInPalette(here, 'Devices');
    await panel(here, '2 devices');
    // A device marks itself with "(this", so the row without it is the other one. Here it is
    // opened by focus and Enter, further down by a click.
    await here.run("[...document.querySelectorAll('.device')].find((one) => !one.innerText.includes('(this')).focus()");
    await here.press('Enter');
    expect(await panel(here, '/ of beta.test')).toContain('Send current tab to this device');
    await openTab(there, 'alpha.test/page?title=Fresh');
    await panel(here, 'Fresh');

    await here.click('text=Send current tab to this device');
    await there.until("[...document.querySelectorAll('.tab')].some((tab) => tab.innerText.includes('Mine'))");
    // The sent tab is in the strip, but only the two pages that were there are live. It has not
    // been loaded, and Fresh stays in front.
    await until(async () => (await desk.tabs()).length === 2, 'the pages that were there');
    expect(await there.run("document.querySelector('.tab.active').innerText")).toContain('Fresh');

    // Shutting down puts pages to sleep without closing tabs: the live pages go from two to one,
    // while the strip keeps its length.
    const before = await there.run("document.querySelectorAll('.tab').length");
    await here.click('text=Shut down live pages');
    await until(async () => (await desk.tabs()).length === 1, 'the other pages asleep');
    expect(await there.run("document.querySelectorAll('.tab').length")).toBe(before);

    await panel(here, '2 devices');
    await here.run("[...document.querySelectorAll('.device')].find((one) => !one.innerText.includes('(this')).click()");
    await panel(here, 'Fresh');
    await here.click('[aria-label="Open Fresh here"]');
    await here.until("document.querySelector('.tab.active').innerText.includes('Fresh')");
  },
);

test.skipIf(noKeyring)(
  `signing in or out on one device applies to the other on the next visit${noKeyring}`,
  async () => {
    const { devices } = desk.service;
    let visits = 0;
    /** Opens the page in a new tab, and returns it once it has settled on this title. */
    const visit = async (app: App, title: string) => {
      // The number gives each visit an address of its own, so looking for the tab cannot find an
      // earlier visit.
      const mark = `members?visit=${++visits}`;
      const frame = await app.window();
      await openTab(frame, `alpha.test/${mark}`);
      await until(async () => (await app.tab(mark)).run(`document.title === '${title}'`), title);
      await frame.until("document.querySelector('[aria-label=Back]').disabled"); // to no sign-in that was shown for a moment
      return app.tab(mark);
    };
    await openTab(await desk.window(), 'alpha.test/members');
    const form = await desk.tab('/members/in');
    // Taken before the form is filled in, since a change that reached the service before anyone
    // waited for it would be missed.
    let sent = devices.change('cookieJar');
    await form.click('#name');
    await form.type('ada\n');
    await form.until("document.title === 'Hello ada'");
    await sent;
    // Lap has not signed in itself, so a cookie deep=ada in its request must have come from desk.
    // The path the cookie belongs to has to come along, or this request would not carry it.
    await (await visit(lap, 'Hello ada')).run("fetch('/members/deep').then(() => 0)");
    expect(lap.sites.visitsOf('/members/deep').at(-1)?.cookie).toContain('deep=ada'); // sent nowhere else

    // Session cookies end with the browser, which does not count as signing out.
    await desk.stop();
    await desk.start();
    await visit(lap, 'Hello ada');
    const own = await visit(desk, 'Hello ada');

    // After signing out and quitting right away, the user stays signed out, too.
    sent = devices.change('cookieJar');
    // The app stops as soon as the page shows the sign-out, perhaps before the change has gone
    // out. That is why sent is awaited only after the restart.
    await own.click('#out');
    await own.until("document.title === 'Members only'");
    await desk.stop();
    await desk.start();
    await sent;
    await openTab(await desk.window(), 'alpha.test/members/in?again');
    const again = await desk.tab('/members/in?again');
    // fetch follows redirects, so the final address tells the state: /members when signed in,
    // /members/in when not. The check named isIn below rests on the same rule.
    expect(await again.run("fetch('/members').then(({ url }) => url)")).toContain('/members/in');
    const there = await lap.window();
    await openTab(there, 'alpha.test/members/in?last');
    const typed = await lap.tab('/members/in?last');
    await typed.until("document.title === 'Members only'");

    // Incoming changes never discard what the user is typing.
    sent = devices.change('cookieJar');
    await again.click('#name');
    await again.type('bob\n');
    await again.until("document.title === 'Hello bob'");
    await sent;
    // The cookies for the site come two seconds late, so the reloaded page is ready and "mine" is
    // typed before they arrive. If their arrival reloaded the page, the field would be empty at
    // the end.
    devices.behave('cookieGetByDomain', { delay: 2000 });
    // Each document has its own time origin. Waiting for a different one makes sure that the
    // typing goes into the new page and not into the one about to be replaced.
    const loaded = await typed.run('performance.timeOrigin');
    await typed.run('location.reload()');
    await typed.until(`performance.timeOrigin !== ${loaded} && document.readyState === 'complete'`);
    await typed.click('#name');
    await typed.type('mine');
    const isIn = "fetch('/members').then(({ url }) => url.endsWith('/members'))";
    await until(() => typed.run(isIn), 'the cookies of the other device');
    devices.behave('cookieGetByDomain');
    expect(await typed.run("document.querySelector('#name').value")).toBe('mine');

    // A link within the site may add something to a cart, and one from an email may work only once. Neither is requested again.
    await openTab(there, 'alpha.test/page?title=Shop');
    const shop = await lap.tab('title=Shop');
    await until(() => shop.run(isIn), 'the sign-in');
    sent = devices.change('cookieJar');
    await again.click('#out');
    await sent;
    await shop.run("location.href = '/add'");
    const added = await lap.tab('/add');
    await until(async () => !(await added.run(isIn)), 'the sign-out');
    sent = devices.change('cookieJar');
    await again.click('#name');
    await again.type('cid\n');
    await sent;
    await openTab(there, 'alpha.test/confirm/7');
    const confirmed = await lap.tab('/confirm/7');
    await until(() => confirmed.run(isIn), 'the new sign-in');
    // The sign-out reached lap while /add was open, and the sign-in while /confirm/7 was. One
    // visit each shows that neither change loaded the page again.
    expect([lap.sites.visitsOf('/add').length, lap.sites.visitsOf('/confirm/7').length]).toEqual([1, 1]);
  },
);

test.skipIf(noKeyring)(`deleting a site's data signs out only this device${noKeyring}`, async () => {
  const { devices } = desk.service;
  const open = async (app: App, path: string) => {
    await openTab(await app.window(), `beta.test${path}`);
    return app.tab(`beta.test${path}`);
  };
  const signIn = async (app: App, name: string) => {
    const form = await open(app, `/members/in?${name}`);
    // Asked for before the form is sent and awaited last, so the other device is visited only
    // after the cookies have reached the service.
    const sent = devices.change('cookieJar');
    await form.click('#name');
    await form.type(name);
    await form.click('#word');
    await form.type('secret\n');
    await form.until(`document.title === 'Hello ${name}'`);
    await app.answer('Cancel'); // no need to save the password
    await sent;
  };
  await signIn(desk, 'cid');
  await (await open(lap, '/members?1')).until("document.title === 'Hello cid'");

  const frame = await lap.window();
  const asked = "{ domain: 'beta.test', subdomains: true, types: ['cookies'], origins: [] }";
  // The call settles only after the question has been answered, so its promise is kept in the
  // window and the script ends with 0. Waiting for it here would block the answer on the next
  // line.
  await frame.run(`globalThis.cleared = vantle.invoke('clear-site-data', ${asked}); 0`);
  await lap.answer('Clear');
  expect(await frame.run('cleared')).toMatchObject({ ok: true });
  await openTab(frame, 'beta.test/members?2');
  await (await lap.tab('beta.test/members/in')).until("document.title === 'Members only'");
  // The cookies are gone on lap, but desk must still be signed in: clearing is not passed on as a
  // sign-out. A new sign-in on lap then has to reach desk as before.
  await (await open(desk, '/members?3')).until("document.title === 'Hello cid'");

  await signIn(lap, 'dan');
  await (await open(desk, '/members?4')).until("document.title === 'Hello dan'");
});

test.skipIf(noKeyring)(
  `a passkey created on one device works on the other, and a deleted one does not return${noKeyring}`,
  async () => {
    const site = async (app: App) => {
      await openTab(await app.window(), 'alpha.test/passkeys');
      return app.tab('alpha.test/passkeys');
    };
    const withPin = async (app: App, tab: Page, call: string) => {
      // The promise is kept in the page, because it settles only after the PIN has been typed. A
      // refused call gives the name of its error, so it fails the comparison and not the script.
      await tab.run(`globalThis.outcome = ${call}.catch((error) => error.name); 0`);
      const box = await app.question();
      // The PIN is entered twice, once as the new one and once to confirm it. Both devices go
      // through this, as each is asked to set its own.
      for (const _ of ['new', 'again']) await box.type('4711\n');
      return tab.run('outcome');
    };
    const passkeys = async (app: App): Promise<string[]> =>
      (await app.window()).run(
        "vantle.invoke('passkey-list').then(({ passkeys }) => passkeys.map(({ credentialId }) => credentialId))",
      );
    expect(await withPin(desk, await site(desk), "make('ann')")).toMatchObject({ verified: true });
    await until(async () => (await passkeys(lap)).length === 1, 'the passkey');
    const [id] = await passkeys(lap);
    const tab = await site(lap);
    expect(await withPin(lap, tab, "use('ann')")).toEqual({ verified: true, user: 'ann' });

    // The deletion reaches the service before desk creates a passkey for ben. Lap must then list
    // one passkey with another id, so desk has not brought the deleted one back.
    const gone = lap.service.devices.change('passkey');
    await tab.run(`QuibNative.invoke('webauthn.delete', { credentialId: '${id}' })`);
    await gone;
    expect(await (await site(desk)).run("make('ben')")).toMatchObject({ verified: true }); // no PIN needed for a while
    await until(async () => (await passkeys(lap)).length === 1, 'the next passkey');
    expect(await passkeys(lap)).not.toContain(id);
  },
);

test.skipIf(noKeyring)(
  `the user's apps reach the service through the browser, but only the service's own can decrypt its data${noKeyring}`,
  async () => {
    const call = async (address: string, name: string, payload: object): Promise<object | string> => {
      await openTab(await desk.window(), address);
      const tab = await desk.tab(address);
      return tab.run(
        `QuibNative.invoke('${name}', ${JSON.stringify(payload)}).catch(({ code, message }) => code + ': ' + message)`,
      );
    };
    const asked = await call('alpha.test/page?app', 'quibnet.request', { op: 'voiceList' });
    expect(asked).toMatchObject({ voices: expect.arrayContaining([expect.objectContaining({ name: 'Ashley' })]) });
    expect(await call('alpha.test/page?seal', 'sync.sealDoc', { context: 'a', json: '1' })).toContain('not-granted');
    // Sealed at one address of the notes site and opened at another with the same context, which
    // must give back the same JSON. The page on alpha.test was refused the same sealing call.
    const doc = await call('notes.quibnet.test/?seal', 'sync.sealDoc', { context: 'a', json: '{"own":1}' });
    expect(await call('notes.quibnet.test/?open', 'sync.openDoc', { context: 'a', ...(doc as object) })).toEqual({
      json: '{"own":1}',
    });
  },
);
