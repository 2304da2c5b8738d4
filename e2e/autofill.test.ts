/*
 * Drives the password features against a set of sign-in pages that are built in different ways,
 * with a keyring behind the vault. The tests type and click as a user would, answer the browser's
 * prompts through `app.answer`, and then compare the fields, the requests that the site received
 * and the usernames in the vault. They cover saving, updating, filling and generating. Each test
 * starts its own browser, so the vault of one does not carry over to the next, but within a test
 * the steps depend on what was saved before.
 */
import { expect, test } from 'vitest';
import { noKeyring, startWithKeyring } from './harness/keyring.ts';
import { openTab, type Page, type Point, until } from './harness/page.ts';

/** Opens a page in the current tab. */
async function go(tab: Page, address: string): Promise<void> {
  // The trailing 0 keeps the assignment from being the script's result.
  await tab.run(`location.href = '${address}'; 0`);
  // Compares just the end, so callers can pass a path or a full address. The ready state alone
  // would not do, as the old document is complete too.
  await tab.until(`location.href.endsWith('${address}') && document.readyState === 'complete'`);
}

/** Chromium 156 drops keys while a new page is taking over. */
async function fill(tab: Page, values: Record<string, string>): Promise<void> {
  // The keys are element ids, filled in the order given. Each try selects what is in the field
  // before typing, so the remains of a failed try are replaced and not added to.
  for (const [id, value] of Object.entries(values))
    await until(async () => {
      await tab.click(`#${id}`);
      await tab.press('Control+a');
      await tab.type(value);
      return (await tab.run(`document.getElementById('${id}').value`)) === value;
    }, `${value} in its field`);
}

/**
 * Sorted, so that the tests can compare lists whatever order the vault returns. Duplicates are
 * kept: a username saved for two sites appears twice.
 */
const saved = (frame: Page) =>
  frame.run<string[]>(
    'vantle.passwords.list().then(({ credentials }) => credentials.map(({ username }) => username).sort())',
  );

/** The page, what is typed into it at each step, and the username it belongs to. */
const SITES: [page: string, steps: Record<string, string>[], username: string][] = [
  ['both', [{ name: 'both', word: 'one' }], 'both'],
  ['home', [{ name: 'home', word: 'ten' }], 'home'],
  ['eager', [{ name: 'eager', word: 'nine' }], 'eager'],
  ['name', [{ name: 'first' }, { word: 'two' }], 'first'],
  ['formless', [{ name: 'formless', word: 'three' }], 'formless'],
  ['shadow', [{ name: 'shadow', word: 'seven' }], 'shadow'],
  ['shown', [{ name: 'shown', word: 'eight' }], 'shown'],
  ['late', [{ name: 'late', word: 'four' }], 'late'],
  ['stays', [{ name: 'stays', word: 'five' }], 'stays'],
  ['routed', [{ name: 'routed', word: 'eleven' }], 'routed'],
  ['code', [{ name: 'code@a.test', code: '123456', word: 'six' }], 'code@a.test'],
];

// The value that decides about skipping also ends the title, so a skipped test shows it.
test.skipIf(noKeyring)(
  `saving a login is offered once, however its site is built, and its form is sent once${noKeyring}`,
  async () => {
    // What is registered on this stack is disposed of in reverse order when the test ends, also
    // when it fails.
    await using cleanup = new AsyncDisposableStack();
    const app = await startWithKeyring(cleanup, { args: ['--url=https://alpha.test/page'] });
    const frame = await app.window();
    const tab = await app.tab('alpha.test');
    await tab.hasKeyboard();
    for (const [page, steps, username] of SITES) {
      await go(tab, `/logins/${page}`);
      // Most sites have a single step. For 'name', the username is sent first and the word second,
      // yet one prompt must put the two together.
      for (const values of steps) {
        await fill(tab, values);
        await tab.click('#send');
      }
      // The page is passed as the message, so a failure tells which kind of site broke.
      expect(await app.answer('Save login'), page).toContain(username);
      expect(await saved(frame)).toContain(username);
      // Waits for the form to go, so that a sign-in still under way does not cut into the next
      // navigation.
      await tab.until("!document.querySelector('#login')");
    }
    // This form leads to another tab. What it sent must arrive there before the prompt is
    // answered, which shows that the prompt does not hold up the sign-in.
    await go(tab, '/logins/window');
    await fill(tab, { name: 'window', word: 'ten' });
    await tab.click('#send');
    await (await app.tab('/logins/in')).until("said.textContent === 'user=window&word=ten'"); // the prompt is still unanswered
    expect(await app.answer('Save login')).toContain('window');
    // The whole list is compared, in order, so a form sent twice would show up as an extra entry.
    // Sites such as 'home' and 'routed' do not submit to this address and have no entry, and
    // 'name' appears with its second step alone.
    expect(app.sites.visitsOf('/logins/in').map(({ body }) => body)).toEqual([
      'user=both&word=one',
      'user=eager&rootpass=nine&go=in',
      'word=two',
      'user=shown&word=eight',
      'user=late&word=four',
      'otp=123456&word=six',
      'user=window&word=ten',
    ]);
  },
);

test.skipIf(noKeyring)(
  `a changed login is offered as an update, and declined or known ones are not offered again${noKeyring}`,
  async () => {
    await using cleanup = new AsyncDisposableStack();
    const app = await startWithKeyring(cleanup, { args: ['--url=https://alpha.test/logins/stays'] });
    const frame = await app.window();
    const tab = await app.tab('alpha.test');
    // Does not wait for the outcome, because it differs by page: a rejection, a prompt or a plain
    // arrival. Callers wait for the one they expect.
    const signIn = async (page: string, values: Record<string, string>) => {
      await go(tab, `/logins/${page}`);
      await fill(tab, values);
      await tab.click('#send');
    };
    // The site rejects these logins, so there is no prompt.
    for (const page of ['stays', 'refused']) {
      await signIn(page, { name: 'ann', word: 'wrong' });
      await tab.until("said.textContent === 'Wrong password'");
    }
    await signIn('stays', { name: 'ann', word: 'right' });
    expect(await app.answer('Save login')).toContain('ann');
    await signIn('both', { name: 'ann', word: 'right' });
    await tab.until("said.textContent === 'user=ann&word=right'"); // nobody was asked
    // Nobody types a username here, yet the prompt must name ann, the login that is already saved
    // for this site.
    await signIn('change', { word: 'right', next: 'newer', again: 'newer' });
    expect(await app.answer('Update login')).toContain('ann');
    expect(await saved(frame)).toEqual(['ann']);

    // Frames: those from the page's own site are treated like the page; other sites' frames are left alone.
    await go(tab, '/logins/framed');
    await tab.until("frames[0].document.querySelector('#send')");
    // Positions inside a frame count from the frame's own corner, so the frame's offset is added,
    // then half the size to hit the middle. With the frame at x = 10 and a field at 20 that is 100
    // wide, the click goes to 10 + 20 + 50 = 80. The points are used again further down for a
    // frame of another site, whose document the page may not read, so both must have the same
    // layout.
    const places = await tab.run<Record<string, Point>>(`(() => {
      const { x, y } = document.querySelector('iframe').getBoundingClientRect();
      return Object.fromEntries([...frames[0].document.querySelectorAll('#name, #word, #send')].map((element) => {
        const place = element.getBoundingClientRect();
        return [element.id, { x: x + place.x + place.width / 2, y: y + place.y + place.height / 2 }];
      }));
    })()`);
    const typeInFrame = async () => {
      for (const [id, text] of Object.entries({ name: 'dan', word: 'framed' })) {
        await tab.click(places[id]!);
        await tab.press('Control+a');
        await tab.type(text);
      }
    };
    // Does for the frame what fill does for a page, typing again until both fields hold the text.
    await until(async () => {
      await typeInFrame();
      return tab.run(
        "[...frames[0].document.querySelectorAll('input')].map(({ value }) => value).join() === 'dan,framed'",
      );
    }, 'the login in the frame');
    await tab.click(places.send!);
    expect(await app.answer('Save login')).toContain('dan');
    // The fields of another site's frame cannot be read from here, so success is judged by what
    // the server receives. Each try loads the page afresh, and starts to listen for the request
    // before the click so as not to miss it.
    await until(async () => {
      await go(tab, '/logins/framed?site=https://beta.test');
      const arrived = app.sites.next('/logins/in');
      await typeInFrame();
      await tab.click(places.send!);
      return (await arrived).body === 'user=dan&word=framed';
    }, 'the login in the frame of another site');
    // Had the login from the other site's frame been saved as well, dan would be listed twice.
    expect(await saved(frame)).toEqual(['ann', 'dan']);

    // Card details and one-digit boxes are typed into fields with the same ids as a login, but
    // must not end up in the vault.
    await signIn('card', { name: '4111', word: '123', code: '4567' });
    await tab.until("said.textContent.startsWith('cardnumber=')");
    await signIn('boxes', { name: '4', word: '2' });
    await tab.until('globalThis.said');
    expect(await saved(frame)).toEqual(['ann', 'dan']);

    // Maximizing the window gives the width check below its meaning: a prompt that took its size
    // from the window would be far wider.
    const { windowId } = await app.protocol.send('Browser.getWindowForTarget', { targetId: frame.targetId });
    await app.protocol.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'maximized' } });
    // The first round declines the offer, and the second signs in with the same login again.
    for (const isAsked of [true, false]) {
      await signIn('both', { name: 'ben', word: 'secret' });
      await tab.until("said.textContent === 'user=ben&word=secret'");
      if (!isAsked) continue;
      await (await app.question()).until('innerWidth < 600'); // the prompt's window does not fill the screen
      await go(tab, '/logins/both');
      await fill(tab, { name: 'goes on' }); // the prompt blocks nothing
      await app.answer('Cancel');
    }
  },
);

test.skipIf(noKeyring)(
  `a saved login is filled only on request, on its own site, and in visible fields${noKeyring}`,
  async () => {
    await using cleanup = new AsyncDisposableStack();
    const app = await startWithKeyring(cleanup, { args: ['--url=https://alpha.test/logins/late'] });
    const frame = await app.window();
    const tab = await app.tab('alpha.test');
    // Put straight into the vault, so this test does not depend on the offer to save.
    await frame.run("vantle.passwords.save({ origin: 'https://alpha.test', username: 'ann', password: 'secret' })");
    await frame.click('.brand');
    await frame.click('[data-id=quib-menu] [data-id=toggle-passwords]');
    // `where` is an expression that the page evaluates to a document. Two filled fields read
    // 'ann,secret' and two empty ones read ','.
    const typed = (where: string) =>
      tab.run(`[...${where}.querySelectorAll('input')].map(({ value }) => value).join()`);
    await tab.run('location.reload(); 0');
    // Asked for right after the reload, when the form may not exist yet, which is why the wait
    // below allows for a missing field.
    await frame.click('text=Fill');
    expect(await app.answer('Fill login')).toContain('ann');
    await tab.until("document.querySelector('#word')?.value === 'secret'");
    expect(await typed('document')).toBe('ann,secret');

    await go(tab, '/logins/both?floating');
    await frame.click('text=Fill');
    await app.answer('Fill login');
    await tab.until("word.value === 'secret'");
    expect(await typed('document')).toBe('ann,secret');

    await go(tab, '/logins/framed');
    await frame.click('text=Fill');
    await app.answer('Fill login');
    await tab.until("frames[0].document.querySelector('#word').value === 'secret'");

    // Ways to have fields that the user cannot see: moved off the screen, clipped, nearly
    // transparent, filtered, masked or covered. In a query, + stands for a space and %25 for a
    // percent sign, so one filter reads brightness(2) opacity(1%). The cover ignores the pointer,
    // so asking which element lies at a point would not find it. The last entry has visible
    // fields, but in a frame of another site.
    for (const page of [
      '/logins/hidden',
      '/logins/hidden?style=position:fixed;left:5000px',
      '/logins/hidden?style=height:0;overflow:hidden',
      '/logins/hidden?style=opacity:.01',
      '/logins/hidden?style=filter:brightness(2)+opacity(1%25)',
      '/logins/hidden?style=mask:linear-gradient(transparent,transparent)',
      '/logins/hidden?style=&over=position:fixed;inset:0;background:white;pointer-events:none',
      '/logins/framed?site=https://beta.test',
    ]) {
      await go(tab, page);
      await frame.click('text=Fill');
      // The user agrees before the form is looked for, so the refusal shows up afterwards, in the
      // panel.
      await app.answer('Fill login');
      await frame.until("document.querySelector('.panel-status')?.innerText.includes('No eligible login form')");
    }
    // In the popup that the site opened for it, not in the page below.
    await go(tab, '/logins/both');
    // Browsers let a page open a popup after the user has interacted with it, so a corner is
    // clicked first.
    await tab.click({ x: 5, y: 5 });
    await tab.run("open('/logins/both?popup'); 0");
    const popup = await app.tab('/logins/both?popup');
    await frame.click('text=Fill');
    await app.answer('Fill login');
    await popup.until("word.value === 'secret'");
    // The page below has the same form and the same origin, and must stay empty.
    expect(await typed('document')).toBe(',');
    await frame.click('.popup-frame > button');

    // An origin has to match in full. A host that merely begins with alpha.test, a subdomain, and
    // the same host over plain HTTP are each turned down. No prompt is answered here, because the
    // panel reports the problem right away.
    const elsewhere = 'This login belongs to a different HTTPS origin.';
    for (const [address, problem] of [
      ['https://alpha.test.beta.test/logins/both', elsewhere],
      ['https://sub.alpha.test/logins/both', elsewhere],
      ['http://alpha.test/logins/both', 'could not be filled'],
    ] as const) {
      await tab.run(`location.href = '${address}'; 0`);
      await tab.until(`location.href === '${address}' && document.readyState === 'complete'`);
      await frame.click('text=Fill');
      await frame.until(`document.querySelector('.panel-status')?.innerText.includes('${problem}')`);
      expect(await typed('document')).toBe(',');
    }

    // The reverse, for a login that the page never submits.
    await go(tab, 'https://alpha.test/logins/both');
    // Typed but not sent, so the browser has to take the values from the fields when asked to.
    await fill(tab, { name: 'cid', word: 'typed' });
    await frame.click('[data-id=panel-passwords] [aria-label=More]');
    await frame.click('text=Save from page');
    expect(await app.answer('Save login')).toContain('https://alpha.test');
    // Saving goes on after the answer, so the list is polled.
    await until(async () => (await saved(frame)).join() === 'ann,cid', 'the login of the page');
  },
);

test.skipIf(noKeyring)(
  `a strong password is suggested for a new login, and saved before the page gets it${noKeyring}`,
  async () => {
    await using cleanup = new AsyncDisposableStack();
    const app = await startWithKeyring(cleanup, { args: ['--url=https://alpha.test/logins/join'] });
    const frame = await app.window();
    const tab = await app.tab('alpha.test');
    await fill(tab, { name: 'ann@a.test' });
    // Leads on to the new password field, which brings up the offer.
    await tab.click('#next');
    await frame.find('text=Generate & fill');
    // Waits until no toast contains the offer, so that the next find cannot be satisfied by the
    // old one.
    await frame.until("![...document.querySelectorAll('.toast')].some((one) => one.innerText.includes('Generate'))");
    await tab.click('#next'); // the offer timed out, and comes back
    await frame.click('text=Generate & fill');
    await app.answer('Cancel');
    expect(await saved(frame)).toEqual([]);
    // Declining does not take the feature away: the field's context menu leads to the same prompt.
    await tab.click('#next', { button: 'right' });
    await frame.click('text=Generate strong password…');
    await app.answer('Generate, save & fill');
    // Both the new password and its repetition must be filled, with the same 20 characters.
    await tab.until('next.value.length === 20 && next.value === again.value');
    // Checked once, without polling: by the time the page has the password, the vault must have it
    // too. The username is the address typed in the step before.
    expect(await saved(frame)).toEqual(['ann@a.test']);
    await tab.click('#send'); // it is already in the vault
    await tab.until("said.textContent.startsWith('new=')");
    await go(tab, '/logins/join?floating');
    // A loop that holds the page's thread for 500 ms. As a focus handler it delays whatever the
    // browser asks of the page in that time, and `once` keeps it from running again during the
    // fill.
    const isBusy = '() => { for (const start = performance.now(); performance.now() < start + 500; ); }';
    await tab.run(`next.addEventListener('focusin', ${isBusy}, { once: true }); 0`); // the field becomes visible late
    await tab.click('#next');
    await frame.click('text=Generate & fill');
    await app.answer('Generate, save & fill');
    await tab.until('next.value.length === 20 && next.value === again.value');

    await frame.press('Control+Shift+N');
    const secret = await app.window(1);
    // In a private window the sign-in has to go through without a prompt being answered.
    await openTab(secret, 'alpha.test/logins/both?secret');
    const hidden = await app.tab('both?secret');
    await fill(hidden, { name: 'eve', word: 'apple' });
    await hidden.click('#send');
    await hidden.until("said?.textContent === 'user=eve&word=apple'");
  },
);
